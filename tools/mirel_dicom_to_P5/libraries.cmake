find_package(DCMTK REQUIRED CONFIG)
find_package(OpenJPEG REQUIRED CONFIG)
target_include_directories(${name} SYSTEM PRIVATE ${DCMTK_INCLUDE_DIRS} ${OPENJPEG_INCLUDE_DIRS})
target_link_libraries(${name} PRIVATE dcmjpeg dcmjpls dcmimage dcmimgle dcmdata oflog ofstd openjp2)
