# The front door: CMake does the work (see CMakePresets.json).
.PHONY: run test bench setup build
.NOTPARALLEL:

# An ARMv7 machine runs the programs directly.
EMULATOR = $(if $(filter armv7%,$(shell uname -m)),,qemu-arm)

run: setup
	cmake --preset armv7
	cmake --build --preset armv7 --target host
	@mkdir -p out
	BOARD_SCENE=host/visitor.scene $(EMULATOR) build/armv7/host/host 10 out > out/console.txt

test: build
	ctest --preset armv7
	cmake --preset armv7-sanitized
	cmake --build --preset armv7-sanitized
	ctest --preset armv7-sanitized

bench: build
	$(EMULATOR) build/armv7/bench/bench

build: setup
	cmake --preset armv7
	cmake --build --preset armv7

setup:
	@scripts/setup
