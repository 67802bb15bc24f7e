benchmark(mp4 DEPENDS streamparser testkit)
target_compile_definitions(bench_mp4 PRIVATE MUXTOOL="$<TARGET_FILE:muxtool>")
add_dependencies(bench_mp4 muxtool)
