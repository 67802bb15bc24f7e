pkg_check_modules(LIBAV REQUIRED IMPORTED_TARGET libavcodec libavutil)
pkg_check_modules(JPEG REQUIRED IMPORTED_TARGET libjpeg)
benchmark(jpeg DEPENDS codecs_image testkit PkgConfig::LIBAV PkgConfig::JPEG)
target_sources(bench_jpeg PRIVATE ${PROJECT_SOURCE_DIR}/codecs/image/tests/JpegPeer.cpp)
