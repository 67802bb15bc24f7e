pkg_check_modules(LIBAV REQUIRED IMPORTED_TARGET libavcodec libavutil)
pkg_check_modules(SPANDSP REQUIRED IMPORTED_TARGET spandsp)
benchmark(sound DEPENDS codecs_audio PkgConfig::LIBAV PkgConfig::SPANDSP)
