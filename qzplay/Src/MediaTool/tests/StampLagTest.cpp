/*
 * Plays ten simulated minutes through CStampLag, once for each pattern of stamps. Each round tells
 * Next the stamp and how far it runs ahead, and adds up what Next returns. At the end the sum, the
 * greatest lead and the number of late pieces are checked.
 */
#include "qzplay/Src/MediaTool/StampLag.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>

using qzplay::CStampLag;

// Pieces of 40 ms for ten minutes. The stamps tell when each is due; what is added before it makes it later.
TEST(StampLag, AddsWhatIsMissingAndNoMore) {
    constexpr int kPiece = 40, kPieces = 15'000;
    struct Case {
        const char* name;
        std::function<double(int)> stamp;  // ms
        double added;                      // in the end
        double mostAhead;
    };
    // The slow clock gains 0.08 ms a piece, which makes 1200 ms over 15,000 pieces. The jitter
    // starts at its lowest value, so later stamps lie up to 40 ms ahead of the even pace.
    for (const Case& c :
         {Case{"as told", [](int n) { return n * 40.0; }, 0, 0},
          Case{"a slow clock", [](int n) { return n * 40.08; }, 1200, 25},
          Case{"a fast one", [](int n) { return n * 39.92; }, 0, 0},
          Case{"a hole", [](int n) { return n < 5000 ? n * 40.0 : n * 40.0 + 100; }, 100, 100},
          Case{"four at once", [](int n) { return n / 4 * 160.0; }, 0, 0},
          Case{"four at once, stamped when they come", [](int n) { return n / 4 * 160.0 + 120; }, 0, 120},
          Case{"jitter", [](int n) { return n * 40.0 + n * 7919 % 41 - 20; }, 0, 40}}) {
        SCOPED_TRACE(c.name);
        CStampLag lag;
        double added = 0, mostAhead = 0;
        const double first = c.stamp(0);
        int late = 0;
        for (int n = 0; n < kPieces; ++n) {
            // Below zero when more has been played than the stamps ask for.
            const double due = c.stamp(n), ahead = due - first - n * kPiece - added;
            added += static_cast<double>(lag.Next(static_cast<std::int64_t>(due * 1000),
                                                  static_cast<std::int64_t>(ahead * 1000))) /
                     1000;
            const double left = due - first - n * kPiece - added;
            mostAhead = std::max(mostAhead, left);
            late += left > 40;
        }
        EXPECT_NEAR(added, c.added, 25);
        EXPECT_LE(mostAhead, c.mostAhead + 1);
        EXPECT_LE(late, 2) << "three in a row tell it";
    }
}
