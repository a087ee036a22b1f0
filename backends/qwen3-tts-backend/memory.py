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
        raise Refused(
            f'This voice needs {needed / GB:.1f} GB of memory, and {free / GB:.1f} GB are free. '
            'Close other programs, then try again.',
            507,
        )
