"""
Stands in for the speech engine: it hums, for as long as the text takes to speak. The pitch tells the voice. As with the
engine, each kind of voice needs a model of its own, a run ends early only by what its hook raises, and some never end:

    "endless" in a text  the run with an even seed goes on until it is cut off
    "mute" in a text     the run with an even seed gives broken sound
    FAKE_RUN_SECONDS     how long a run takes
"""

import os
import time
from pathlib import Path
from types import SimpleNamespace
from zlib import crc32

import numpy
import torch
from engine_calls import note

print('Welcome! This engine prints when it is imported.')
RATE = 24_000


class Qwen3TTSModel:
    def __init__(self, folder: str, device: str) -> None:
        self.kind = next(kind for kind in ('CustomVoice', 'VoiceDesign', 'Base') if kind in Path(folder).name)
        self.device = device
        self._hook = lambda *_: None
        self.model = SimpleNamespace(talker=SimpleNamespace(register_forward_pre_hook=self._register))

    def _register(self, hook) -> None:
        self._hook = hook

    @classmethod
    def from_pretrained(cls, folder, *, device_map, dtype, attn_implementation):
        if not Path(folder).is_dir():
            raise OSError(f'{folder} is not a local folder')
        note(load=Path(folder).name, device=device_map, dtype=dtype, attention=attn_implementation)
        return cls(folder, device_map)

    def generate_custom_voice(self, text, speaker, language=None, instruct=None, **settings):
        return self._run('CustomVoice', text, speaker, language, **settings)

    def generate_voice_design(self, text, instruct, language=None, **settings):
        return self._run('VoiceDesign', text, f'{instruct} {torch.seed}', language, **settings)

    def create_voice_clone_prompt(self, sound, ref_text=None, x_vector_only_mode=False):
        samples, rate = sound
        if not ref_text and not x_vector_only_mode:
            raise ValueError('ref_text is required')
        note(clone=round(len(samples) / rate, 1), words=ref_text)
        return f'clone of {numpy.abs(samples).sum():.0f}'

    def generate_voice_clone(self, text, language=None, voice_clone_prompt=None, **settings):
        return self._run('Base', text, voice_clone_prompt, language, **settings)

    def _run(self, kind, text, voice, language, max_new_tokens=8192):
        if kind != self.kind:
            raise ValueError(f'{self.kind} does not support this')
        note(say=text, voice=voice, language=language, seed=torch.seed, frames=max_new_tokens)
        for _ in range(10):
            self._hook(None, ())
            time.sleep(float(os.environ.get('FAKE_RUN_SECONDS') or 0) / 10)
        is_unlucky = torch.seed % 2 == 0
        seconds = max_new_tokens / 12.5 if 'endless' in text and is_unlucky else max(0.8, len(text) / 13)
        moments = numpy.arange(round(seconds * RATE), dtype='float32') / RATE
        pitch = 150 + crc32(str(voice).encode()) % 250
        wave = (0.3 * numpy.sin(2 * numpy.pi * pitch * moments)).astype('float32')
        return [wave * numpy.float32('nan') if 'mute' in text and is_unlucky else wave], RATE
