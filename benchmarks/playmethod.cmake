benchmark(playmethod DEPENDS playmethod)
benchmark(playdecoded DEPENDS playmethod video_decode testkit)
target_sources(bench_playdecoded PRIVATE ${PROJECT_SOURCE_DIR}/qzplay/Src/VideoDecode/tests/CodedClip.cpp)
