"""Stands in for the package of this name. FAKE_FREE_GB is the memory that is free."""

import os
from types import SimpleNamespace


def virtual_memory():
    return SimpleNamespace(available=float(os.environ.get('FAKE_FREE_GB') or 16) * 1024**3)
