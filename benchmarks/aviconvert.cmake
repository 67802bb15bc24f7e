benchmark(aviconvert DEPENDS qzplay testkit)
target_compile_definitions(bench_aviconvert PRIVATE MUXTOOL="$<TARGET_FILE:muxtool>")
add_dependencies(bench_aviconvert muxtool)
