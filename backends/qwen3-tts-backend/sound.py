"""Sound as the engine takes and gives it: mono, as floats from -1 to 1."""

from io import BytesIO
from pathlib import Path
from typing import Any

import numpy
import soundfile

Wave = Any
"""An array of numpy's, which says no more about its content."""

_AUDIBLE = 0.005


def to_wav(wave: Wave, rate: int) -> bytes:
    file = BytesIO()
    soundfile.write(file, numpy.clip(wave, -1, 1), rate, format='WAV', subtype='PCM_16')
    return file.getvalue()


def read_wav(path: Path) -> tuple[Wave, int]:
    samples, rate = soundfile.read(path, dtype='float32', always_2d=True)
    return samples.mean(axis=1), rate


def silence(seconds: float, rate: int) -> Wave:
    return numpy.zeros(round(seconds * rate), dtype='float32')


def trim(wave: Wave, rate: int) -> Wave:
    """Without the silence at both ends, but for a breath. Nothing is left of a wave that is silent or broken."""
    audible = numpy.flatnonzero(numpy.abs(wave) > _AUDIBLE)
    if not audible.size or not numpy.isfinite(wave).all():
        return wave[:0]
    breath = round(0.15 * rate)
    return wave[max(0, audible[0] - breath) : audible[-1] + breath]


def join(waves: list[Wave]) -> Wave:
    return numpy.concatenate(waves)
