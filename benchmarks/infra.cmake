find_package(ZLIB REQUIRED)
benchmark(infra DEPENDS infra ZLIB::ZLIB)
