find_package(EXPAT REQUIRED)
target_link_libraries(${target} PRIVATE EXPAT::EXPAT)
