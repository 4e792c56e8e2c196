# Found by way of PYTHONPATH by every Python that a check starts: its test runners report as those of Node.js do.
# Pytest finds its plugin by the folder that describes it as a package.

import importlib.machinery
import importlib.util
import os
import sys

HERE = os.path.dirname(os.path.abspath(__file__))


def load_hidden():
    """There may be another of this name, which this one hides."""
    others = [path for path in sys.path if os.path.abspath(path or '.') != HERE]
    spec = importlib.machinery.PathFinder.find_spec('sitecustomize', others)
    if spec and spec.loader:
        spec.loader.exec_module(importlib.util.module_from_spec(spec))


try:
    load_hidden()
except Exception:
    pass

if os.environ.get('PLOVIN_REPORTS'):
    import plovin_unittest
