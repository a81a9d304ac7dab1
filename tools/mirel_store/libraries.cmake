target_sources(${name} PRIVATE ${CMAKE_SOURCE_DIR}/core/process.cpp)
target_link_libraries(${name} PRIVATE Threads::Threads)
