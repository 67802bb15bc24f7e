pkg_check_modules(AVCODEC REQUIRED IMPORTED_TARGET libavcodec libavutil)
benchmark(rawstream DEPENDS streamparser_stream testkit PkgConfig::AVCODEC)
