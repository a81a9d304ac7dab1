find_package(DCMTK REQUIRED CONFIG)
# The library's own description asks for programs that its package does not bring.
find_path(OPENJPEG_INCLUDE openjpeg.h PATH_SUFFIXES openjpeg-2.5 REQUIRED)
target_include_directories(${name} SYSTEM PRIVATE ${DCMTK_INCLUDE_DIRS} ${OPENJPEG_INCLUDE})
target_link_libraries(${name} PRIVATE dcmjpeg dcmjpls dcmimage dcmimgle dcmdata oflog ofstd openjp2)
