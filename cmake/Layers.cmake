# Each folder of src/ is a layer: an object library that may use the layers declared before it.

function(nimbrel_folder_sources result)
    file(GLOB_RECURSE sources CONFIGURE_DEPENDS *.cpp)
    set(${result} ${sources} PARENT_SCOPE)
endfunction()

# nimbrel_layer(<name> [PACKAGES <pkg-config module>...])
# Builds the sources of the current folder as nimbrel_<name>. Linking nimbrel_upto_<name> gives a program that
# layer and all those below it.
function(nimbrel_layer name)
    cmake_parse_arguments(PARSE_ARGV 1 arg "" "" PACKAGES)
    nimbrel_folder_sources(sources)
    set(layer nimbrel_${name})
    set(stack nimbrel_upto_${name})
    get_property(below GLOBAL PROPERTY NIMBREL_TOP_LAYER)

    add_library(${stack} INTERFACE)
    target_link_libraries(${stack} INTERFACE nimbrel_headers ${below})
    set_property(GLOBAL PROPERTY NIMBREL_TOP_LAYER ${stack})

    add_library(${layer} OBJECT ${sources})
    target_link_libraries(${layer} PRIVATE nimbrel_headers)
    target_sources(${stack} INTERFACE $<TARGET_OBJECTS:${layer}>)
    if(arg_PACKAGES)
        pkg_check_modules(${layer}_packages REQUIRED QUIET IMPORTED_TARGET GLOBAL ${arg_PACKAGES})
        target_link_libraries(${layer} PRIVATE PkgConfig::${layer}_packages)
        target_link_libraries(${stack} INTERFACE $<LINK_ONLY:PkgConfig::${layer}_packages>)
        set_property(GLOBAL APPEND PROPERTY NIMBREL_PACKAGES PkgConfig::${layer}_packages)
    endif()
endfunction()
