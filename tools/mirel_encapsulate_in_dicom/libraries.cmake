foreach(source asker process dicom_uid environment identifiers log paths)
  target_sources(${name} PRIVATE ${CMAKE_SOURCE_DIR}/core/${source}.cpp)
endforeach()
target_link_libraries(${name} PRIVATE Threads::Threads)
