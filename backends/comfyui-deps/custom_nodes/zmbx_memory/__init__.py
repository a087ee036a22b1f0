"""Gives the memory of unloaded models back to the system.

Linux's allocator keeps most of it for later, so chat models would lack it. ComfyUI tidies up when it has unloaded models;
this only adds the last step.
"""

import ctypes
from contextlib import suppress

from comfy import model_management

NODE_CLASS_MAPPINGS = {}

tidy_up = model_management.soft_empty_cache


def tidy_up_and_give_back(*args, **kwargs):
    tidy_up(*args, **kwargs)
    with suppress(AttributeError, OSError, TypeError):  # Other systems give it back by themselves.
        ctypes.CDLL(None).malloc_trim(0)


model_management.soft_empty_cache = tidy_up_and_give_back
