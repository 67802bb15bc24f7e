"""Reads a recorder disk by the layout's own words, sharing no code with the program, and compares.

second_reader.py QZFS-IMAGE: makes an image with that tool, parses it here, and wants the same from both.
"""
import os
import subprocess
import sys
import tempfile
from struct import unpack_from

SECTOR = 512


def crc32_mpeg2(data):
    crc = 0xFFFFFFFF
    for byte in data:
        crc ^= byte << 24
        for _ in range(8):
            crc = (crc << 1 ^ (0x04C11DB7 if crc >> 31 else 0)) & 0xFFFFFFFF
    return crc


def u32(data, at):
    return unpack_from("<I", data, at)[0]


class Disk:
    def __init__(self, path):
        self.file = open(path, "rb")

    def read(self, lba, count=1):
        self.file.seek(lba * SECTOR)
        return self.file.read(count * SECTOR)

    def sealed(self, lba):
        sector = self.read(lba)
        assert u32(sector, 508) == crc32_mpeg2(sector[:508]), f"checksum of sector {lba}"
        return sector

    def partitions(self):
        assert self.read(0)[:8] == b"QZFS4.1\0"
        table = self.sealed(30)
        assert self.read(62) == table and table[320:332] == b"QZFS_DPT:3.0" and u32(table, 308) == 0x55AA55AA
        entries = [unpack_from("<QQ", table, 64 + 64 * i + 36) for i in range(3)]  # the fourth ends in the mark
        found = [(start, size) for start, size in entries if size]
        for start, _ in found:
            assert self.read(start)[:8] == b"QZFS4.1\0" and self.read(start + 30) == table
        return found

    def records(self, start, size):
        """Yields (first cluster, channel, type, start, end, KiB, bytes)."""
        block = self.sealed(start + 34)
        assert self.read(start + 66) == block and u32(block, 328) == 0x55AA55AA and u32(block, 12) == 85
        assert unpack_from("<Q", block, 224)[0] == start
        cluster, entries, data, clusters = (u32(block, at) for at in (48, 68, 72, 76))
        assert data + clusters * cluster <= size
        assert self.sealed(start + u32(block, 268))[:8] == b"VAULTINE"

        def entry(number):
            return unpack_from("<7I4B", self.read(start + entries + number // 16), number % 16 * 32)

        for number in range(u32(block, 100), u32(block, 104)):
            slot = self.read(start + u32(block, 88) + number // 32)
            begin, end, first, channel, kind, _, valid = unpack_from("<3I4B", slot, number % 32 * 16)
            assert valid == 0x55 and entry(first)[5:7] == (entry(first)[5], number)
            content, at = b"", first
            while at != 0xFFFFFFFF:
                following, owner, _, _, used = entry(at)[:5]
                assert owner == first
                content += self.read(start + data + at * cluster, cluster)[:used]
                at = following
            yield first, channel, kind, begin, end, entry(first)[5], content


def text(packed):
    year, month, day = (packed >> 26) + 2000, packed >> 22 & 15, packed >> 17 & 31
    return f"{year}-{month:02}-{day:02}T{packed >> 12 & 31:02}:{packed >> 6 & 63:02}:{packed & 63:02}"


def main(tool):
    def run(*arguments, want=0):
        done = subprocess.run([tool, *arguments], capture_output=True)
        assert done.returncode == want, (arguments, done.returncode, done.stderr)
        return done.stdout

    with tempfile.TemporaryDirectory() as folder:
        os.chdir(folder)
        run("format", "disk", "--size", "8G", "--partitions", "30,30,40")
        sources = {}
        for number, size in enumerate([0, 1, 32768, 32769, 3000000, 511]):
            content = os.urandom(size)
            open("source", "wb").write(content)
            part = number % 3
            name = run("add", "disk", "source", "--channel", str(number + 1), "--type", str(number % 2 * 5), "--partition",
                       str(part), "--start", f"2024-03-15T09:07:{59 - number}", "--end", "2024-12-31T23:59:59")
            sources[name.decode().strip()] = content

        disk = Disk("disk")
        found = {}
        for part, place in enumerate(disk.partitions()):
            for first, channel, kind, start, end, kib, content in disk.records(*place):
                name = f"{part}/{first}"
                assert content == sources[name], name
                found[text(start)] = f"{name}\t{channel + 1}\t{kind}\t{text(start)}\t{text(end)}\t{kib}"
        assert len(found) == len(sources)

        os.chmod("disk", 0o444)
        before = os.stat("disk").st_mtime_ns
        listed = run("list", "disk").decode().splitlines()[1:]
        assert listed == [found[start] for start in sorted(found)], listed
        for name, content in sources.items():
            assert run("cat", "disk", name) == content, name
        run("info", "disk")
        with open("/dev/full", "w") as full:
            assert subprocess.run([tool, "list", "disk"], stdout=full, stderr=subprocess.DEVNULL).returncode == 1
        assert os.stat("disk").st_mtime_ns == before, "looking at the disk has written to it"

        # Nothing tells any more where the last record of the second partition ends in its KiB.
        start, _ = disk.partitions()[1]
        name, content = next((name, content) for name, content in sources.items() if len(content) == 3000000)
        last = int(name.split("/")[1]) + (len(content) - 1) // 32768
        subprocess.run(["cp", "--sparse=always", "disk", "spoilt"], check=True)
        os.chmod("spoilt", 0o644)
        with open("spoilt", "r+b") as spoilt:
            spoilt.seek((start + u32(disk.read(start + 34), 68) + last // 16) * SECTOR)
            spoilt.write(bytes(SECTOR))
        assert run("cat", "spoilt", name, want=1)[:len(content)] == content
        # A copy that was broken off.
        os.truncate("spoilt", 7 << 30)
        for command in "list", "info":
            done = subprocess.run([tool, command, "spoilt"], capture_output=True, text=True)
            assert done.returncode == 1 and "missing" in done.stderr, done

        os.chmod("disk", 0o644)
        run("format", "source", "--size", "3G", want=1)  # holds something else
        time = "2024-03-15T09:07:05"
        for wrong in ["noon", time], [time, "2024-02-30T00:00:00"], [time, "2024-03-15T09:07:04"]:
            run("add", "disk", "source", "--channel", "1", "--type", "0", "--start", wrong[0], "--end", wrong[1], want=2)
        done = subprocess.run([tool, "add", "disk", "source", "--channel", "1", "--type", "0", "--start", time, "--end", time,
                               "--partition", "3"], capture_output=True, text=True)
        assert done.returncode == 1 and "the disk has 3, counted from 0" in done.stderr, done
        # What is refused leaves everything as it was.
        run("format", "disk", "--size", "1G", want=1)
        run("format", "disk", "--size", "8G", "--partitions", "50,51", want=1)
        run("format", "disk", "--size", "7000000T", want=1)
        run("format", "disk", "--size", "8G", "--partition", "2", want=2)
        run("format", "new", "--size", "1G", want=1)
        assert not os.path.exists("new")
        assert run("list", "disk").decode().splitlines()[1:] == listed
        run("format", "disk", "--size", "6G", want=1)  # holds records
        assert run("list", "disk").decode().splitlines()[1:] == listed
        run("clean", "disk")
        for size in "7G", "2.1G", "6G":
            run("format", "disk", "--size", size)
            assert run("list", "disk").decode().splitlines()[1:] == []
        run("clean", "disk")
        assert disk.read(1).startswith(b"WINDOWS CLEAN QZFS4.1 KEY WORDS - 20")
        run("list", "disk", want=1)


main(os.path.abspath(sys.argv[1]))
