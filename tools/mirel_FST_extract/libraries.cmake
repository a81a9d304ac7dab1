target_sources(${name} PRIVATE ${CMAKE_SOURCE_DIR}/volume/formats/fst.cpp)
