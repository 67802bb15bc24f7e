benchmark(decrypt DEPENDS security)
