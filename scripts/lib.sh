# For the scripts beside it: install what a preset needs, and build it. Works in the repo's top folder.
cd "$(dirname "${BASH_SOURCE[0]}")/.."

packages() { # PRESET
   echo cmake ninja-build g++ googletest
   case $1 in
      release) echo libbenchmark-dev ;;
      clang) echo clang ;;
      x86) echo g++-multilib qemu-user ;;
   esac
}

installMissing() { # PACKAGE...
   dpkg -s "$@" > /dev/null 2>&1 && return
   local apt=(env DEBIAN_FRONTEND=noninteractive apt-get -qy)
   [ "$(id -u)" = 0 ] || apt=(sudo "${apt[@]}")
   "${apt[@]}" install --no-install-recommends "$@" ||
      { "${apt[@]}" update && "${apt[@]}" install --no-install-recommends "$@"; }
}

build() { # PRESET [TARGET]
   installMissing $(packages "$1") &&
      cmake --preset "$1" &&
      cmake --build "build/$1" --target "${2:-all}"
}
