# 32-bit x86. Where the kernel can't run such programs (or EMULATE is set in the environment), each
# gets a script in its place that runs it in the emulator. So tests, and the programs that they start
# themselves, run the same way everywhere.
set( CMAKE_SYSTEM_NAME Linux )
set( CMAKE_SYSTEM_PROCESSOR i686 )
set( flags "-m32 -msse2 -mfpmath=sse -D_FILE_OFFSET_BITS=64" )
set( CMAKE_C_FLAGS_INIT ${flags} )
set( CMAKE_CXX_FLAGS_INIT ${flags} )

# The loader is itself a 32-bit program.
execute_process( COMMAND /lib/ld-linux.so.2 --version RESULT_VARIABLE failed OUTPUT_QUIET ERROR_QUIET )
get_property( probing GLOBAL PROPERTY IN_TRY_COMPILE ) # CMake then reads the program's bytes
if( ( failed OR DEFINED ENV{EMULATE} ) AND NOT probing )
   set( CMAKE_CXX_LINK_EXECUTABLE
      "<CMAKE_CXX_COMPILER> <FLAGS> <CMAKE_CXX_LINK_FLAGS> <LINK_FLAGS> <OBJECTS> -o <TARGET> <LINK_LIBRARIES>"
      "${CMAKE_CURRENT_LIST_DIR}/emulate <TARGET>" )
endif()
