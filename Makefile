# make test:  installs missing packages, builds the system, and runs all tests, optimised and with the sanitizers
# make run:   builds the agent, and runs it in a test network with two VRFs and their hosts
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
	ninja -C build/optimised neighbour-agent
	standalone/lab build/optimised/neighbour-agent

bench: namespaces packages
	cmake -S . -B build/optimised -G Ninja
	ninja -C build/optimised bench
	for program in build/optimised/bench_*; do .ci/sandbox build/optimised "$$PWD/$$program" || exit; done

# Tests, test network and benchmarks run in namespaces of their own. If the user isn't allowed to create namespaces,
# this fails before the long build.
namespaces:
	@unshare $$([ $$(id -u) = 0 ] || echo --user --map-root-user) --net --mount --ipc --pid --fork --mount-proc true || \
	  { echo "Cannot create namespaces. Start the container with --privileged, or run make as root."; exit 1; }

# Installs missing packages. The package manager is called only if there are any.
packages:
	@missing=$$(for package in $(packages); do \
	  dpkg-query -W -f='$${Status}' $$package 2>/dev/null | grep -q 'ok installed' || echo $$package; done); \
	if [ -n "$$missing" ]; then \
	  root=$$([ $$(id -u) = 0 ] || echo sudo); \
	  $$root apt-get update && $$root env DEBIAN_FRONTEND=noninteractive apt-get install -y --no-install-recommends $$missing; \
	fi
