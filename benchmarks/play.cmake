# The whole player, as callers use it.
foreach(name IN ITEMS playseek playspeed)
  benchmark(${name} DEPENDS qzplay testkit)
  target_compile_definitions(bench_${name} PRIVATE MUXTOOL="$<TARGET_FILE:muxtool>")
  add_dependencies(bench_${name} muxtool)
endforeach()
