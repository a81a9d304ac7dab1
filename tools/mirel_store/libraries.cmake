target_sources(${name} PRIVATE ${CMAKE_SOURCE_DIR}/core/process.cpp ${CMAKE_SOURCE_DIR}/core/asker.cpp)
target_link_libraries(${name} PRIVATE Threads::Threads)
