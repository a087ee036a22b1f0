"""
Stands in for torch, as far as the speech services use it:

    FAKE_GPUS            the names of the graphics cards, split by commas
    FAKE_IMPORT_SECONDS  how long its import takes
    FAKE_IMPORT_ERROR    why it can't be imported
    FAKE_CARD_ERROR      what the graphics card answers when its memory is to be freed
"""

import os
import time
from contextlib import nullcontext

time.sleep(float(os.environ.get('FAKE_IMPORT_SECONDS') or 0))
if reason := os.environ.get('FAKE_IMPORT_ERROR'):
    raise OSError(reason)

float32, float16, bfloat16 = 'float32', 'float16', 'bfloat16'
seed = 0


def manual_seed(value: int) -> None:
    global seed
    seed = value


_threads = 8


def get_num_threads() -> int:
    return _threads


def set_num_threads(count: int) -> None:
    global _threads
    _threads = count


def from_numpy(array):
    return array


def tensor(rows, device):
    return rows


no_grad = nullcontext


class cpu:
    _is_avx512_bf16_supported = staticmethod(lambda: False)


def _empty_cache() -> None:
    if reason := os.environ.get('FAKE_CARD_ERROR'):
        raise RuntimeError(reason)


class cuda:
    _names = [name for name in os.environ.get('FAKE_GPUS', '').split(',') if name]
    is_available = staticmethod(lambda: bool(cuda._names))
    device_count = staticmethod(lambda: len(cuda._names))
    get_device_name = staticmethod(lambda index: cuda._names[index])
    get_device_capability = staticmethod(lambda device: (8, 9))
    empty_cache = staticmethod(_empty_cache)


class version:
    cuda = '12.8'
    xpu = '20250302'
