# The three libraries below the product, each a dynamic library of its own.

# Gives a dynamic library its final form: no file name prefix on Windows, a versioned soname elsewhere, and no
# exported name but those that match.
function(mat_product target names)
  if(WIN32)
    set_target_properties(${target} PROPERTIES PREFIX "")
    target_link_options(${target} PRIVATE -static -Wl,--exclude-all-symbols)
  else()
    set_target_properties(${target} PROPERTIES VERSION ${PROJECT_VERSION} SOVERSION ${PROJECT_VERSION_MAJOR})
    set(script ${CMAKE_CURRENT_BINARY_DIR}/${target}.map)
    file(WRITE ${script} "{ global: ${names}; local: *; };\n")
    target_link_options(${target} PRIVATE -Wl,--version-script=${script})
  endif()
endfunction()

function(mat_platform target folder define names)
  file(GLOB sources CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/platform/${folder}/*.cpp)
  add_library(${target} SHARED ${sources})
  target_compile_definitions(${target} PRIVATE ${define})
  target_include_directories(${target} PUBLIC $<BUILD_INTERFACE:${PROJECT_SOURCE_DIR}/platform/${folder}>
                                              $<INSTALL_INTERFACE:${CMAKE_INSTALL_INCLUDEDIR}>)
  target_link_libraries(${target} PUBLIC ${ARGN})
  mat_product(${target} ${names})
endfunction()

mat_platform(vezlowlevel lowlevel VEZ_LOWLEVEL_BUILD vez__*)
mat_platform(vezmidlevel midlevel VEZ_MIDLEVEL_BUILD vez__* vezlowlevel)
mat_platform(quelm quelm QUELM_BUILD quelm__* vezlowlevel)
