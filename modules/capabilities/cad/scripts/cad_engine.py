"""Draws, edits, inspects and verifies DXF drawings for the Agent Host.

    cad_engine.py --health            reports whether the libraries are installed
    cad_engine.py --request <file>    does the work of one request file

Standard output contains exactly one JSON value. A run without a result ends with exit code 1 and writes one sentence
for the user to standard error, which is why the libraries' own messages are silenced.
"""

import errno
import gc
import json
import logging
import os
import sys
import threading
import time
import traceback
import warnings

# Enough for the largest drawing that is accepted, but a limit for one that keeps expanding itself.
MEMORY_LIMIT = 6 * 1024**3


def main(arguments):
    answer = take_standard_output()
    # The host starts this program in the user's folder, where a library might read settings that came with somebody's
    # files.
    os.chdir(os.path.dirname(os.path.abspath(__file__)))
    # The arrays here are small, so a thread for every core would only cost time and address space.
    os.environ.setdefault("OPENBLAS_NUM_THREADS", "1")
    logging.disable(logging.CRITICAL)
    warnings.simplefilter("ignore")
    if arguments == ["--health"]:
        result = health()
    elif len(arguments) == 2 and arguments[0] == "--request":
        end_with_host()
        limit_memory()
        # A run creates hundreds of thousands of objects and keeps them. Garbage collection would take half of its time.
        gc.disable()
        result = run(arguments[1])
    else:
        raise SystemExit("Usage: cad_engine.py --health | --request <file>")
    answer.write(json.dumps(result, ensure_ascii=False, allow_nan=False, separators=(",", ":")))
    answer.close()


def end_with_host():
    """If the host is gone, nobody would read the answer, and the conversation can't be opened until this run ends."""
    host = os.getppid()

    def watch():
        while os.getppid() == host:
            time.sleep(0.5)
        os._exit(1)

    threading.Thread(target=watch, daemon=True).start()


def take_standard_output():
    """Reserves standard output for the answer. Whatever else is printed goes to standard error."""
    answer = os.fdopen(os.dup(1), "w", encoding="utf-8", errors="replace")
    os.dup2(2, 1)
    sys.stdout = sys.stderr
    return answer


def health():
    try:
        import ezdxf
        import matplotlib.backends.backend_agg
        import pyproj
        import shapely
    except Exception as problem:
        return {"ok": False, "reason": f"The drawing libraries can't be loaded: {problem}"}
    return {"ok": True, "ezdxf": ezdxf.__version__}


def limit_memory():
    try:
        import resource

        resource.setrlimit(resource.RLIMIT_AS, (MEMORY_LIMIT, resource.getrlimit(resource.RLIMIT_AS)[1]))
    except (ImportError, ValueError, OSError):
        pass  # Not every system can limit a process.


def run(request_file):
    from drafting.failure import CadFailure
    from drafting.job import read_job

    try:
        job = read_job(request_file)
        if job.action == "inspect":
            from drafting.inspection import inspect as work
        elif job.action == "verify":
            from drafting.verification import verify as work
        elif job.action == "draw":
            from drafting.draw import draw as work
        else:
            raise CadFailure(f'The CAD engine knows no action "{job.action}".')
        return work(job)
    except CadFailure as failure:
        raise SystemExit(str(failure)) from None
    except MemoryError:
        raise SystemExit("The drawing needs more memory than one drawing may take.") from None
    except Exception as problem:
        if getattr(problem, "errno", None) == errno.ENOSPC:
            raise SystemExit("There is no room left on the disk for the drawing.") from None
        place = traceback.extract_tb(problem.__traceback__)[-1]
        where = f"{os.path.basename(place.filename)}:{place.lineno}"
        raise SystemExit(f"The CAD engine failed: {type(problem).__name__}: {problem} ({where})") from None


if __name__ == "__main__":
    main(sys.argv[1:])
