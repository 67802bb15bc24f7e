benchmark(records DEPENDS desktop_records)
