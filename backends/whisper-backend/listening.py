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
from loopback import Refused
from model_room import demand_kind
from progress import Tell
from spoken import RATE, Sound, spoken_pieces
from transformers import WhisperForConditionalGeneration, WhisperProcessor

AT_ONCE = 4
"""Pieces that are written down together, which takes hardly longer than one."""
LIKELY = 0.5
SURE = 0.8
"""How likely another language of the user must be than his first, and how likely one that he isn't known to speak. In a few
words the models hear any."""


def read_sound(file: bytes) -> Sound:
    try:
        samples, rate = soundfile.read(BytesIO(_with_size(file)), dtype='float32', always_2d=True)
    except (RuntimeError, ValueError) as error:
        raise Refused(f"This audio can't be read: {error}", code='speech/unreadable') from error
    mono = samples.mean(axis=1)
    return mono if rate == RATE or not mono.size else soxr.resample(mono, rate, RATE)


def _with_size(file: bytes) -> bytes:
    """A recorder that lost its power hasn't written how much sound there is, and the library would find none."""
    size_at = file.find(b'data\0\0\0\0', 0, 4096) + 4
    if size_at < 4 or not file.startswith(b'RIFF'):
        return file
    size = min(len(file) - size_at - 4, 2**32 - 1)
    return b''.join((file[:size_at], size.to_bytes(4, 'little'), file[size_at + 4 :]))


class Listener:
    def __init__(self, folder: str) -> None:
        self._device = chosen_device('WHISPER_DEVICE')
        self._precision = halves_or_floats(self._device, torch.float16)
        logging.info('Loading %s on %s', Path(folder).name, self._device)
        demand_kind(folder, 'model_type', 'whisper')
        self._processor = WhisperProcessor.from_pretrained(folder)
        self._model = WhisperForConditionalGeneration.from_pretrained(
            folder, dtype=self._precision, attn_implementation='sdpa'
        ).to(self._device)
        encoder = self._model.get_encoder()
        _encode_once(encoder)
        # Large models take half a minute for it where there is no graphics card.
        self._go_on: Callable[[], None] = lambda: None
        for layer in encoder.layers:
            layer.register_forward_pre_hook(lambda *_: self._go_on())

    def write_down(self, sound: Sound, spoken: list[str], tell: Tell) -> str:
        """`spoken` are the languages of the user, such as "es", his first one first."""
        pieces = spoken_pieces(sound, lambda _: tell(0))
        texts: list[str] = []
        try:
            while len(texts) < len(pieces):
                some = pieces[len(texts) : len(texts) + AT_ONCE]
                self._go_on = lambda: tell(len(texts) / len(pieces))
                texts += self._write_pieces(some, spoken)
        finally:
            # Else the sound would stay in memory as long as the model.
            self._go_on = lambda: None
        return ' '.join(filter(None, texts))

    def _write_pieces(self, pieces: list[Sound], spoken: list[str]) -> list[str]:
        """Each in its own language."""

        def after_word(*_: object, **__: object) -> bool:
            self._go_on()
            return False

        heard = self._processor(pieces, sampling_rate=RATE, return_tensors='pt', return_attention_mask=True)
        features = heard.input_features.to(self._device, self._precision)
        words = self._model.generate(
            features,
            language=self._languages(features, len(pieces), spoken),
            attention_mask=heard.attention_mask.to(self._device),
            return_timestamps=True,
            temperature=(0.0, 0.4, 0.8),
            logprob_threshold=-1.0,
            no_speech_threshold=0.6,
            # People end several sentences alike, which comes to 1.4. Who has got lost says one thing again and again.
            compression_ratio_threshold=2.0,
            condition_on_prev_tokens=False,
            stopping_criteria=[after_word],
        )
        return [text.strip() for text in self._processor.batch_decode(words, skip_special_tokens=True)]

    def _languages(self, features: Any, count: int, spoken: list[str]) -> list[str] | None:
        """Of each piece. None: the model knows only one, or finds them by itself."""
        known = getattr(self._model.generation_config, 'lang_to_id', {})
        own = [name for name in (f'<|{language}|>' for language in spoken) if name in known]
        if not own:
            return None
        begin = torch.tensor([[self._model.config.decoder_start_token_id]] * count, device=self._device)
        with torch.no_grad():
            last = self._model(features, decoder_input_ids=begin).logits[:, -1]
        chosen = []
        for likelihoods in last[:, list(known.values())].softmax(-1).tolist():
            likely = dict(zip(known, likelihoods, strict=True))
            best = max(known, key=likely.__getitem__)
            chosen.append(best if likely[best] >= (LIKELY if best in own else SURE) else own[0])
        return chosen


def _encode_once(encoder: Any) -> None:
    """The library encodes the same sound for its language, for its silence, and for each try."""
    encode = encoder.forward
    last: list[Any] = [None, None]

    def forward(input_features: Any, **how: Any) -> Any:
        if last[0] is None or not torch.equal(last[0], input_features):
            last[:] = [input_features, encode(input_features, **how)]
        return last[1]

    encoder.forward = forward
