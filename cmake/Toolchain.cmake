# Language levels, warnings, sanitizers, and the tools that speed a build up where they are installed.
set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_C_STANDARD 11)
set(CMAKE_POSITION_INDEPENDENT_CODE ON)
set(CMAKE_CXX_VISIBILITY_PRESET hidden)
set(CMAKE_VISIBILITY_INLINES_HIDDEN ON)
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)
set(CMAKE_RUNTIME_OUTPUT_DIRECTORY ${PROJECT_BINARY_DIR}/bin)
set(CMAKE_LIBRARY_OUTPUT_DIRECTORY ${PROJECT_BINARY_DIR}/lib)

add_compile_options(-Wall -Wextra -Wno-missing-field-initializers -fno-semantic-interposition -fno-math-errno)
# Fused multiply-add would make the pixels depend on the processor.
add_compile_options(-ffp-contract=off)
if(CMAKE_CXX_COMPILER_ID STREQUAL "GNU")
    # GCC 12 raises these three falsely inside std::string, std::vector and std::optional.
    add_compile_options(-Wno-restrict -Wno-stringop-overflow -Wno-maybe-uninitialized)
    # At -O2 it would otherwise leave the pixel loops scalar.
    add_compile_options(-fvect-cost-model=cheap)
endif()
if(NIMBREL_WERROR)
    add_compile_options(-Werror)
endif()

if(NOT NIMBREL_SANITIZE)
    # A stack that overflows must meet its guard page, however large a frame is.
    add_compile_options(-fstack-clash-protection)
    # The hardening that Debian builds its packages with.
    add_compile_options(-fstack-protector-strong -Wformat -Werror=format-security)
    add_compile_options($<$<CONFIG:Release,RelWithDebInfo,MinSizeRel>:-U_FORTIFY_SOURCE$<SEMICOLON>-D_FORTIFY_SOURCE=2>)
    add_link_options(-Wl,-z,relro)
endif()

if(NIMBREL_SANITIZE)
    add_compile_options(-fsanitize=${NIMBREL_SANITIZE} -fno-sanitize-recover=all -fno-omit-frame-pointer)
    add_link_options(-fsanitize=${NIMBREL_SANITIZE})
endif()
if(NIMBREL_FUZZ)
    add_compile_options(-fsanitize=fuzzer-no-link)
    # A span or a vector that is indexed past its end may still be inside its allocation.
    add_compile_definitions(_GLIBCXX_ASSERTIONS)
    # Clang finds fault with std::stable_sort of libstdc++ 12.
    add_compile_options(-Wno-deprecated-declarations)
endif()

find_program(CCACHE ccache)
if(CCACHE)
    set(CMAKE_C_COMPILER_LAUNCHER ${CCACHE})
    set(CMAKE_CXX_COMPILER_LAUNCHER ${CCACHE})
endif()
find_program(MOLD mold)
if(MOLD)
    add_link_options(-fuse-ld=mold)
endif()
