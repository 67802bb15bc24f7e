pkg_check_modules(XCB REQUIRED IMPORTED_TARGET xcb)
benchmark(start DEPENDS testkit PkgConfig::XCB)
target_compile_definitions(bench_start PRIVATE PROGRAM="$<TARGET_FILE:Vaultine>")
add_dependencies(bench_start Vaultine)
