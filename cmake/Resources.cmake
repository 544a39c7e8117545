# The resource folder is generated into the build tree at the place where it is installed, beside bin/.
set(NIMBREL_RESOURCE_DIR ${PROJECT_BINARY_DIR}/share/nimbrel)
file(MAKE_DIRECTORY ${NIMBREL_RESOURCE_DIR}/table ${NIMBREL_RESOURCE_DIR}/fonts ${NIMBREL_RESOURCE_DIR}/codemap)
add_custom_target(resources ALL)

# nimbrel_resource(<file in the resource folder> COMMAND <command>... [DEPENDS <file or target>...])
function(nimbrel_resource file)
    cmake_parse_arguments(PARSE_ARGV 1 arg "" "" "COMMAND;DEPENDS")
    add_custom_command(OUTPUT ${NIMBREL_RESOURCE_DIR}/${file} COMMAND ${arg_COMMAND} DEPENDS ${arg_DEPENDS}
                       COMMENT "Generating ${file}" VERBATIM)
    string(MAKE_C_IDENTIFIER resource_${file} target)
    add_custom_target(${target} DEPENDS ${NIMBREL_RESOURCE_DIR}/${file})
    add_dependencies(resources ${target})
endfunction()
