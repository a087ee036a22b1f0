"""What is said in a recording. The models hear "Thank you." in silence, clicks and music, so they don't get to hear any."""

from collections.abc import Callable
from functools import cache
from typing import Any

import numpy
import torch

# Its import leaves everything that torch computes to one thread, which is right for the detector alone.
_threads = torch.get_num_threads()
from silero_vad import get_speech_timestamps, load_silero_vad

torch.set_num_threads(_threads)
_detector = cache(load_silero_vad)

Sound = Any
"""An array of numpy's: mono, floats from -1 to 1."""

RATE = 16_000
"""Samples a second, as the models want them."""
LONGEST_PIECE = 28 * RATE
"""The models hear 30 seconds at once."""
LONGEST_PAUSE = RATE // 2


def spoken_pieces(sound: Sound, tell: Callable[[float], None]) -> list[Sound]:
    """Cut at pauses, of which little is left."""
    pieces: list[list[Sound]] = []
    length = end = 0
    # It works in tiny steps: several threads would wait for each other ten times as long.
    torch.set_num_threads(1)
    try:
        parts = get_speech_timestamps(
            torch.from_numpy(sound),
            _detector(),
            min_silence_duration_ms=300,
            speech_pad_ms=200,
            max_speech_duration_s=LONGEST_PIECE / RATE,
            progress_tracking_callback=lambda percent: tell(percent / 100),
        )
    finally:
        torch.set_num_threads(_threads)
    for part in parts:
        spoken = sound[part['start'] : part['end']]
        pause = min(LONGEST_PAUSE, part['start'] - end)
        if not pieces or length + pause + len(spoken) > LONGEST_PIECE:
            pieces.append([])
            length = pause = 0
        pieces[-1] += [numpy.zeros(pause, 'float32'), spoken]
        length += pause + len(spoken)
        end = part['end']
    return [numpy.concatenate(piece) for piece in pieces]
