"""One model of the engine, and the runs it needs for a text."""

import itertools
import logging
import os
import secrets
import sys
from collections.abc import Callable
from contextlib import suppress
from pathlib import Path
from types import ModuleType
from typing import Any

import torch
from devices import chosen_device, halves_or_floats
from loopback import Refused
from memory import demand_memory
from model_room import demand_kind
from pieces import cut, speaking_seconds, with_pauses
from progress import Tell
from request import Request
from sound import Wave, join, read_wav, silence, to_wav, trim

# The engine asks for it, but only for models of another kind.
sys.modules.setdefault('sox', ModuleType('sox'))
from qwen_tts import Qwen3TTSModel

FRAMES_A_SECOND = 12.5
LONGEST_RUN = 8192
TRIES = 3


class Speaker:
    def __init__(self, folder: str, kind: str) -> None:
        demand_kind(folder, 'tts_model_type', kind)
        device = chosen_device('QWEN3_TTS_DEVICE')
        precision = halves_or_floats(device, torch.bfloat16)
        if device == 'cpu':
            demand_memory(folder, 4 if precision == torch.float32 else 2)
        logging.info('Loading %s on %s', Path(folder).name, device)
        self._model = Qwen3TTSModel.from_pretrained(
            folder,
            device_map=device,
            dtype=precision,
            attn_implementation=os.environ.get('QWEN3_TTS_ATTN') or 'sdpa',
        )
        # Some have run on the processor in silence.
        logging.info('Loaded %s on %s', Path(folder).name, getattr(self._model, 'device', device))
        self._voice: tuple[object, Any] = (None, None)
        self._after_frame: Callable[[], None] = lambda: None
        # The engine offers no way to stop it. What this raises comes out of its run, and the next run is sound.
        self._model.model.talker.register_forward_pre_hook(lambda *_: self._after_frame())

    def speak(self, request: Request, tell: Tell) -> tuple[bytes, int]:
        text = with_pauses(request.text)
        # Every piece of a designed voice would be another speaker.
        pieces = [text] if request.mode == 'voice_design' else cut(text)
        whole = speaking_seconds(text)
        spoken = 0.0
        seed = secrets.randbelow(2**31) if request.seed is None else request.seed
        waves, rate = [], 0
        for piece in pieces:
            seconds = speaking_seconds(piece)

            def follow(frames: int, seconds: float = seconds, before: float = spoken) -> None:
                tell(min(0.99, (before + min(seconds, frames / FRAMES_A_SECOND)) / whole))

            wave, rate = self._speak_piece(request, piece, seed, follow)
            waves.append(wave)
            spoken += seconds
        return to_wav(join(waves), rate), rate

    def _speak_piece(self, request: Request, text: str, seed: int, follow: Callable[[int], None]) -> tuple[Wave, int]:
        """About one run in 200 never ends. It is cut off soon after the text should be over, and made again."""
        frames = min(LONGEST_RUN, round(40 + 27.5 * max(2, speaking_seconds(text))))
        for attempt in range(TRIES):
            torch.manual_seed((seed + attempt) % 2**31)
            count = itertools.count()
            self._after_frame = lambda count=count: follow(next(count))
            waves, rate = self._run(request, text, frames)
            wave = trim(waves[0], rate)
            if len(waves[0]) / rate * FRAMES_A_SECOND >= frames - 2:
                logging.warning('A run did not come to its end and is made again')
            elif wave.size:
                return wave, rate
            else:
                logging.warning('A run gave no sound and is made again')
                # Half precision can fail in the part that makes the sound.
                with suppress(AttributeError):
                    self._model.model.speech_tokenizer.model.float()
        message = 'The voice got lost in this text. Try again, or with other words.'
        raise Refused(message, 500, 'speech/lost')

    def _run(self, request: Request, text: str, frames: int) -> tuple[list[Wave], int]:
        common = {'language': request.language, 'max_new_tokens': frames}
        if request.mode == 'custom_voice':
            return self._model.generate_custom_voice(text, speaker=request.speaker, instruct=request.instruct, **common)
        if request.mode == 'voice_design':
            return self._model.generate_voice_design(text, instruct=request.instruct, **common)
        return self._model.generate_voice_clone(text, voice_clone_prompt=self._voice_of(request), **common)

    def _voice_of(self, request: Request) -> Any:
        """The same voice usually speaks again."""
        recording = request.recording
        assert recording
        key = (recording, recording.stat().st_mtime_ns, request.recorded_text)
        if self._voice[0] != key:
            wave, rate = read_wav(recording)
            # Without it the recording's last words get into the answer.
            sound = (join([wave, silence(0.5, rate)]), rate)
            if request.recorded_text:
                voice = self._model.create_voice_clone_prompt(sound, request.recorded_text)
            else:
                voice = self._model.create_voice_clone_prompt(sound, x_vector_only_mode=True)
            self._voice = (key, voice)
        return self._voice[1]

