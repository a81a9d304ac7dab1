target_sources(${name} PRIVATE ${CMAKE_SOURCE_DIR}/files/fst.cpp)
