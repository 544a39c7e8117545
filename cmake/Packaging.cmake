# What `cmake --install` lays down: library, headers, resources, example host, pkg-config file and CMake package.
include(CMakePackageConfigHelpers)
set(package_dir ${CMAKE_INSTALL_LIBDIR}/cmake/Nimbrel)

install(TARGETS nimbrel EXPORT NimbrelTargets)
install(TARGETS host)
install(DIRECTORY include/nimbrel TYPE INCLUDE)
install(DIRECTORY ${NIMBREL_RESOURCE_DIR} TYPE DATA)

install(EXPORT NimbrelTargets NAMESPACE Nimbrel:: DESTINATION ${package_dir})
set(resource_dir ${CMAKE_INSTALL_DATADIR}/nimbrel)
configure_package_config_file(cmake/NimbrelConfig.cmake.in NimbrelConfig.cmake INSTALL_DESTINATION ${package_dir}
                              PATH_VARS resource_dir)
write_basic_package_version_file(NimbrelConfigVersion.cmake COMPATIBILITY SameMajorVersion)
install(FILES ${PROJECT_BINARY_DIR}/NimbrelConfig.cmake ${PROJECT_BINARY_DIR}/NimbrelConfigVersion.cmake
        DESTINATION ${package_dir})

# The pkg-config file finds the prefix from its own place, so that an installed copy can be moved.
file(RELATIVE_PATH pkgconfig_to_prefix ${CMAKE_INSTALL_FULL_LIBDIR}/pkgconfig ${CMAKE_INSTALL_PREFIX})
configure_file(cmake/nimbrel.pc.in nimbrel.pc @ONLY)
install(FILES ${PROJECT_BINARY_DIR}/nimbrel.pc DESTINATION ${CMAKE_INSTALL_LIBDIR}/pkgconfig)
