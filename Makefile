# make test: installs what is missing, builds and runs every test, optimised and under the sanitizers
# make run:  builds the system and runs it between two VRFs and their hosts
# make bench: prints the benchmarks' ratios
packages := g++ cmake ninja-build ccache lld libboost-dev libfmt-dev nlohmann-json3-dev libmnl-dev libxxhash-dev \
            libgtest-dev iproute2 util-linux
jobs := $(shell nproc)

.PHONY: test run bench namespaces packages
test: namespaces packages
	cmake -S . -B build/optimised -G Ninja
	cmake -S . -B build/sanitized -G Ninja -DSANITIZE=ON
	ninja -C build/optimised
	ctest --test-dir build/optimised -j$(jobs) --output-on-failure
	ninja -C build/sanitized
	ctest --test-dir build/sanitized -j$(jobs) --output-on-failure

run: namespaces packages
	cmake -S . -B build/optimised -G Ninja
	ninja -C build/optimised host
	host/lab build/optimised/host

bench: namespaces packages
	cmake -S . -B build/optimised -G Ninja
	ninja -C build/optimised bench
	for program in build/optimised/bench_*; do .ci/sandbox build/optimised "$$PWD/$$program" || exit; done

# All of them run in namespaces of their own. Who may not make any is told so before the minutes of a build.
namespaces:
	@unshare $$([ $$(id -u) = 0 ] || echo --user --map-root-user) --net --mount --ipc --pid --fork --mount-proc true || \
	  { echo "No namespaces can be made here: a container needs --privileged, another machine root."; exit 1; }

# Asks the package manager only when something is missing.
packages:
	@missing=$$(for package in $(packages); do \
	  dpkg-query -W -f='$${Status}' $$package 2>/dev/null | grep -q 'ok installed' || echo $$package; done); \
	if [ -n "$$missing" ]; then \
	  root=$$([ $$(id -u) = 0 ] || echo sudo); \
	  $$root apt-get update && $$root env DEBIAN_FRONTEND=noninteractive apt-get install -y --no-install-recommends $$missing; \
	fi
