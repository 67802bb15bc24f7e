benchmark(qzfs DEPENDS qzfs testkit)
