"""play_test.py PLAY-RECORD QZFS-IMAGE RECORD: plays a disk with two records and pictures on a screen of its own."""

import os
import subprocess
import sys
import tempfile

program, image_tool, record = sys.argv[1:]


def start_screen():
    read, write = os.pipe()
    server = subprocess.Popen(["Xvfb", "-displayfd", str(write), "-screen", "0", "1280x720x24", "-nolisten", "tcp"],
                              pass_fds=[write], stderr=subprocess.DEVNULL)
    os.close(write)
    os.environ["DISPLAY"] = ":" + os.fdopen(read).readline().strip()
    return server


def make_disk(image):
    subprocess.run([image_tool, "format", image, "--size", "3G"], check=True)
    pictures = "5"  # nothing to play
    for channel, hour, kind in ("1", "08", pictures), ("1", "09", "0"), ("2", "10", "0"):
        subprocess.run([image_tool, "add", image, record, "--channel", channel, "--type", kind,
                        "--start", f"2024-03-15T{hour}:00:00", "--end", f"2024-03-15T{hour}:00:04"],
                       check=True, stdout=subprocess.DEVNULL)
    os.environ["VAULTINE_DISKS"] = image


def explains_what_has_no_records(folder, image):
    """Each disk that was named, with its own cause; the other disks' records all the same."""
    film, empty = os.path.join(folder, "12:30.mp4"), os.path.join(folder, "empty")
    open(film, "wb").write(bytes(4096))
    subprocess.run([image_tool, "format", empty, "--size", "3G"], check=True)
    named = [image, film, folder, empty]
    disks = ":".join(name.replace(":", "\\:") for name in named)
    said = subprocess.run([program, "9"], env={**os.environ, "VAULTINE_DISKS": disks}, stdout=subprocess.PIPE,
                          text=True).stdout
    for line in (f"{film}: not a recorder's disk", f"{folder}: neither a disk nor the image of one",
                 f"{empty}: a recorder's disk without any video", "There is no record 9."):
        if line not in said.splitlines():
            sys.exit(f"{line!r} is not in:\n{said}")


def expect(player, *texts):
    """Reads what the program prints until lines have ended so, in any order."""
    missing = set(texts)
    for line in player.stdout:
        print(line, end="")
        missing = {text for text in missing if not line.rstrip().endswith(text)}
        if not missing:
            return
        if "not possible" in line:
            break
    sys.exit(f"never printed: {missing}")


def play():
    player = subprocess.Popen([program, "2"], stdout=subprocess.PIPE, text=True)
    expect(player, "10:00:00 to 10:00:04   channel 2")
    window = subprocess.run(["xdotool", "search", "--sync", "--name", "^play-record$"], check=True,
                            capture_output=True, text=True).stdout.split()[0]

    def press(key, *answers):
        # It complains when the window is gone before the key is released.
        subprocess.run(["xdotool", "key", "--window", window, key], stderr=subprocess.DEVNULL)
        if answers:
            expect(player, *answers)

    # Each key does its work however late it comes, also when the record has ended before.
    expect(player, "the end")
    press("space", "pause")
    press("5", "jump")
    press("period", "one picture on")
    press("comma", "one picture back")
    press("space", "go on")
    press("r", "turn round")
    press("Up", "faster")
    press("n", "09:00:00 to 09:00:04   channel 1")
    press("Up", "faster", "the end")
    press("q")
    print(player.stdout.read())
    if player.wait(60) != 0:
        sys.exit(f"exit code {player.returncode}")


screen = start_screen()
try:
    with tempfile.TemporaryDirectory() as folder:
        disk = os.path.join(folder, "disk")
        make_disk(disk)
        explains_what_has_no_records(folder, disk)
        play()
finally:
    screen.terminate()
    screen.wait()
