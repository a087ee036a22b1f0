"""Tells before a model is loaded that the computer has too little memory for it: it would come to a standstill."""

from pathlib import Path

import psutil
from loopback import Refused

GB = 1024**3
BESIDE_THE_MODEL = GB


def demand_memory(folder: str, bytes_a_weight: int) -> None:
    """Weights are stored with two bytes each."""
    stored = sum(file.stat().st_size for file in Path(folder).rglob('*.safetensors'))
    needed = stored * bytes_a_weight / 2 + BESIDE_THE_MODEL
    free = psutil.virtual_memory().available
    if needed > free:
        sizes = {'needed': f'{needed / GB:.1f}', 'free': f'{free / GB:.1f}'}
        message = 'This voice needs {needed} GB of memory, and {free} GB are free. Close other programs, then try again.'
        raise Refused(message.format(**sizes), 507, 'speech/memory-for-voice', **sizes)
