include(GNUInstallDirs)
include(CMakePackageConfigHelpers)

set(package_dir ${CMAKE_INSTALL_LIBDIR}/cmake/QelBlend)
set_target_properties(QelBase QelORVO QelBlend PROPERTIES INSTALL_RPATH "$ORIGIN")

install(TARGETS QelBase QelORVO QelBlend EXPORT QelBlendTargets)
install(DIRECTORY kernel blnd tvx DESTINATION include/qel FILES_MATCHING PATTERN "*.hpp" PATTERN src EXCLUDE)
install(EXPORT QelBlendTargets NAMESPACE Qel:: FILE QelBlendConfig.cmake DESTINATION ${package_dir})

write_basic_package_version_file(QelBlendConfigVersion.cmake COMPATIBILITY SameMinorVersion)
install(FILES ${PROJECT_BINARY_DIR}/QelBlendConfigVersion.cmake DESTINATION ${package_dir})
