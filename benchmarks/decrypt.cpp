// A protected frame on its way to the decoder, against what OpenSSL itself reaches on this machine.
#include <vector>

#include "benchmarks/Bench.h"
#include "security/SecurityKey.h"

namespace {

constexpr std::size_t kRegion = 65536;

// Bytes a second that `openssl speed` tells in its last line, "+F:number:name:value".
double opensslSpeed() {
    const std::string command = "openssl speed -mr -elapsed -decrypt -seconds 1 -bytes " +
                                std::to_string(kRegion) + " -evp aes-256-ecb 2>/dev/null";
    // Lines that don't match leave the speed as it was, so the last result wins:
    // "+F:22:AES-256-ECB:1500000.00" gives 1500000. Without a match it stays 0, which counts as a
    // failure below.
    FILE* const output = popen(command.c_str(), "r");
    double speed = 0;
    char line[256];
    while (output && std::fgets(line, sizeof(line), output)) std::sscanf(line, "+F:%*d:%*[^:]:%lf", &speed);
    if (!output || pclose(output) != 0 || speed <= 0) {
        std::fprintf(stderr, "failed: %s\n", command.c_str());
        std::exit(1);
    }
    return speed;
}

double ourSpeed(qzplay::SecurityKey& key, SP_FRAME_INFO& frame) {
    constexpr int kFrames = 50000;
    const double taken = bench::seconds([&] {
        for (int i = 0; i < kFrames; ++i) {
            // The same frame goes in each time, so the mark of a finished decryption has to be
            // taken back first.
            frame.encryption.decrypted = false;
            if (key.Decrypt(frame) != 1) std::exit(1);
        }
    });
    // 65536 * 50000 are about 3.28 GB; if they take 2 s, the result is about 1.64e9 bytes a
    // second.
    return static_cast<double>(kRegion) * kFrames / taken;
}

}  // namespace

int main() {
    std::vector<std::uint8_t> payload(kRegion);
    SP_FRAME_INFO frame;
    frame.payload = payload.data();
    frame.payloadLength = static_cast<int>(payload.size());
    frame.encryption.method = 1;
    frame.encryption.length = kRegion;
    qzplay::SecurityKey key;
    // AES-256 takes a key of 32 bytes, one for each character here.
    key.Set("0123456789abcdef0123456789abcdef", 32);

    std::vector<double> ours, peer;
    // The sides alternate, one measurement each a round. Dividing by 1e6 turns bytes into the MB
    // of the report.
    for (int i = 0; i < 5; ++i) {
        ours.push_back(ourSpeed(key, frame) / 1e6);
        peer.push_back(opensslSpeed() / 1e6);
    }
    bench::report("decrypting 64 KiB regions, AES-256", "MB/s", bench::median(ours), "openssl speed",
                  bench::median(peer));
}
