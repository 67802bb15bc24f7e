benchmark(demux DEPENDS streamparser)
target_compile_definitions(bench_demux PRIVATE MUXTOOL="$<TARGET_FILE:muxtool>")
add_dependencies(bench_demux muxtool)
