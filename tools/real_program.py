"""For tools that try the real program from inside, with a plug-in that a document loads: every-message and comes-back."""
import contextlib
import itertools
import os
import pathlib
import re
import subprocess
import time


def source_of(build):
    """The source folder of a build folder, also when both were moved together."""
    cache = dict(re.findall(r"^(CMAKE_\w+):\w+=(.*)$", (build / "CMakeCache.txt").read_text(), re.M))
    return (build / os.path.relpath(cache["CMAKE_HOME_DIRECTORY"], cache["CMAKE_CACHEFILE_DIR"])).resolve()


def build_plugin(code, source, folder):
    """Compiles a file. Documents in the folder find its boxes."""
    subprocess.run([os.environ.get("CXX", "g++"), "-std=c++20", "-O1", "-shared", "-fPIC", "-fvisibility=hidden", "-fwrapv",
                    "-fno-lifetime-dse", "-I", source / "include", code, "-o", folder / f"{code.stem}.kve"], check=True)


def environment(home, display=""):
    """Of a program that has a home of its own, and reaches no sound card and nothing on the search path."""
    (home / "run").mkdir(mode=0o700, exist_ok=True)
    return {"HOME": home, "XDG_RUNTIME_DIR": home / "run", "TMPDIR": home / "run", "PATH": home / "nothing", "TZ": "UTC", "LANG": "C.UTF-8",
            "ALSA_CONFIG_PATH": "/dev/null", "JACK_NO_START_SERVER": "1", **({"DISPLAY": display} if display else {})}


@contextlib.contextmanager
def display():
    """An X server without a screen. Yields its name."""
    for number in itertools.count(100):
        lock, socket = pathlib.Path(f"/tmp/.X{number}-lock"), pathlib.Path(f"/tmp/.X11-unix/X{number}")
        if lock.exists() or socket.exists():
            continue
        server = subprocess.Popen(["Xvfb", f":{number}", "-screen", "0", "1400x1000x24", "-nolisten", "tcp", "-noreset"],
                                  stdout=subprocess.DEVNULL, stderr=subprocess.DEVNULL)
        while server.poll() is None and not (socket.exists() and lock.exists() and lock.read_text().strip() == str(server.pid)):
            time.sleep(0.05)
        if server.poll() is None:      # else another was quicker
            break
    try:
        yield f":{number}"
    finally:
        server.terminate()
        server.wait()
