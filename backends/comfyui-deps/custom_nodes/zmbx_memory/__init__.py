"""Gives the memory of unloaded models back to the system.

Linux's allocator keeps most of it for later, so chat models would lack it. ComfyUI tidies up when it has unloaded models;
this only adds the last step.
"""

import ctypes

from comfy import model_management

NODE_CLASS_MAPPINGS = {}

tidy_up = model_management.soft_empty_cache
try:
    trim = ctypes.CDLL(None).malloc_trim
except (AttributeError, OSError, TypeError):
    trim = None  # Other systems give it back by themselves.


def tidy_up_and_give_back(*args, **kwargs):
    tidy_up(*args, **kwargs)
    trim(0)


if trim:
    model_management.soft_empty_cache = tidy_up_and_give_back
