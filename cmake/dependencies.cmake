# Libraries from outside. Those that the distribution lacks in the needed form come from a folder
# outside the repository, which tools/dependencies fills. That script finds the folder by the same
# rule.
if(DEFINED ENV{DEPS_PREFIX})
  set(default_prefix $ENV{DEPS_PREFIX})
elseif(DEFINED ENV{XDG_CACHE_HOME})
  set(default_prefix $ENV{XDG_CACHE_HOME}/korvane-deps)
else()
  set(default_prefix $ENV{HOME}/.cache/korvane-deps)
endif()
set(KORVANE_DEPENDENCIES ${default_prefix} CACHE PATH "libraries built by tools/dependencies")
list(PREPEND CMAKE_PREFIX_PATH ${KORVANE_DEPENDENCIES})

set(OPENSSL_USE_STATIC_LIBS ON)
find_package(OpenSSL 3.5 REQUIRED)
find_package(blake3 1.8 REQUIRED)
find_library(RANDOMX_LIBRARY librandomx.a REQUIRED)
# tools/dependencies has built the library with this salt.
file(STRINGS ${CMAKE_SOURCE_DIR}/cmake/randomx_salt.txt randomx_salt)
set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS cmake/randomx_salt.txt)
add_library(randomx STATIC IMPORTED GLOBAL)
set_target_properties(randomx PROPERTIES
  IMPORTED_LOCATION ${RANDOMX_LIBRARY}
  INTERFACE_INCLUDE_DIRECTORIES ${KORVANE_DEPENDENCIES}/include
  INTERFACE_COMPILE_DEFINITIONS KORVANE_RANDOMX_SALT="${randomx_salt}")

find_package(Threads REQUIRED)
find_package(fmt REQUIRED)
find_package(TBB REQUIRED)
find_package(nlohmann_json REQUIRED)
find_package(Boost REQUIRED)
find_package(GTest REQUIRED)
find_package(benchmark REQUIRED)
find_package(PkgConfig REQUIRED)
pkg_check_modules(sodium REQUIRED IMPORTED_TARGET libsodium)
pkg_check_modules(lmdb REQUIRED IMPORTED_TARGET lmdb)
pkg_check_modules(icu REQUIRED IMPORTED_TARGET icu-uc)
pkg_check_modules(icu_formats REQUIRED IMPORTED_TARGET icu-i18n)
pkg_check_modules(gtk REQUIRED IMPORTED_TARGET gtk+-3.0 gio-unix-2.0)
pkg_check_modules(webkit REQUIRED IMPORTED_TARGET webkit2gtk-4.1)
# The options of GTK and WebKit would export all our symbols, and would not fit the precompiled
# header.
set_property(TARGET PkgConfig::gtk PkgConfig::webkit PROPERTY INTERFACE_LINK_OPTIONS)
set_property(TARGET PkgConfig::gtk PkgConfig::webkit PROPERTY INTERFACE_COMPILE_OPTIONS)
pkg_check_modules(xcb REQUIRED IMPORTED_TARGET xcb x11)
pkg_check_modules(xcb_test REQUIRED IMPORTED_TARGET xcb-xtest)
pkg_check_modules(brotli REQUIRED IMPORTED_TARGET libbrotlidec libbrotlienc)
pkg_check_modules(curl REQUIRED IMPORTED_TARGET libcurl)
pkg_check_modules(expat REQUIRED IMPORTED_TARGET expat)
pkg_check_modules(secret REQUIRED IMPORTED_TARGET libsecret-1)
# The -pthread of libsecret would not fit the precompiled header, either.
set_property(TARGET PkgConfig::secret PROPERTY INTERFACE_COMPILE_OPTIONS)
find_library(ZXCVBN_LIBRARY zxcvbn REQUIRED)
add_library(zxcvbn UNKNOWN IMPORTED GLOBAL)
set_target_properties(zxcvbn PROPERTIES IMPORTED_LOCATION ${ZXCVBN_LIBRARY})
