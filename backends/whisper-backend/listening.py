"""Reads sound and writes down what is said in it."""

import logging
from collections.abc import Callable
from io import BytesIO
from pathlib import Path
from typing import Any

import soundfile
import soxr
import torch
from devices import chosen_device, halves_or_floats
from loopback import Abandoned, Refused
from transformers import WhisperForConditionalGeneration, WhisperProcessor

RATE = 16_000
"""Samples a second, as the models want them."""
ONE_LOOK = 30 * RATE
"""What a model hears at once."""
QUIETEST_SPEECH = 0.003

Sound = Any
"""An array of numpy's: mono, floats from -1 to 1."""


def read_sound(file: bytes) -> Sound:
    try:
        samples, rate = soundfile.read(BytesIO(file), dtype='float32', always_2d=True)
    except (RuntimeError, ValueError) as error:
        raise Refused(f"This audio can't be read: {error}") from error
    mono = samples.mean(axis=1)
    return mono if rate == RATE or not mono.size else soxr.resample(mono, rate, RATE)


def is_silent(sound: Sound) -> bool:
    """The models hear "Thank you." in silence, so they don't get to hear any."""
    window = RATE // 10
    whole = sound[: len(sound) // window * window].reshape(-1, window)
    return not whole.size or float((whole**2).mean(axis=1).max()) ** 0.5 < QUIETEST_SPEECH


class Listener:
    def __init__(self, folder: str) -> None:
        self._device = chosen_device('WHISPER_DEVICE')
        self._precision = halves_or_floats(self._device, torch.float16)
        logging.info('Loading %s on %s', Path(folder).name, self._device)
        self._processor = WhisperProcessor.from_pretrained(folder)
        self._model = WhisperForConditionalGeneration.from_pretrained(
            folder, dtype=self._precision, attn_implementation='sdpa'
        ).to(self._device)

    def write_down(self, sound: Sound, is_abandoned: Callable[[], bool]) -> str:
        def go_on(*_: object, **__: object) -> bool:
            """Asked after every word."""
            if is_abandoned():
                raise Abandoned
            return False

        how = {'truncation': False, 'padding': 'longest'} if len(sound) > ONE_LOOK else {}
        heard = self._processor(
            sound, sampling_rate=RATE, return_tensors='pt', return_attention_mask=True, **how
        )
        words = self._model.generate(
            heard.input_features.to(self._device, self._precision),
            attention_mask=heard.attention_mask.to(self._device),
            return_timestamps=True,
            temperature=(0.0, 0.2, 0.4, 0.6, 0.8, 1.0),
            logprob_threshold=-1.0,
            no_speech_threshold=0.6,
            compression_ratio_threshold=1.35,
            condition_on_prev_tokens=False,
            stopping_criteria=[go_on],
        )
        return str(self._processor.batch_decode(words, skip_special_tokens=True)[0]).strip()

