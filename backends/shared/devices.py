"""What torch can compute on, and how precisely."""

import json
import os
from typing import Any


def list_devices() -> list[dict[str, str]]:
    """Graphics cards first, the processor last."""
    import torch

    found = []
    for kind in ('cuda', 'xpu'):
        accelerator = getattr(torch, kind, None)
        if accelerator and accelerator.is_available():
            found += [
                {'id': f'{kind}:{index}', 'name': accelerator.get_device_name(index)}
                for index in range(accelerator.device_count())
            ]
    return [*found, {'id': 'cpu', 'name': 'CPU'}]


def print_devices() -> None:
    print(json.dumps(list_devices()))


def chosen_device(variable: str) -> str:
    """Without a choice the best there is."""
    return os.environ.get(variable) or list_devices()[0]['id']


def halves_or_floats(device: str, halves: Any) -> Any:
    """Older cards and processors are slow or wrong with half precision."""
    import torch

    if device == 'cpu':
        # Half the memory, and up to twice as fast.
        has_halves = getattr(torch.cpu, '_is_avx512_bf16_supported', lambda: False)
        return torch.bfloat16 if has_halves() else torch.float32
    is_new = device.startswith('xpu') or torch.cuda.get_device_capability(device)[0] >= 8
    return halves if is_new else torch.float32
