"""
Stands in for the transcription engine, which hears the same in every sound:

    FAKE_TRANSCRIPT   what it hears
    FAKE_LIKELY       how likely it finds each language, as JSON
    FAKE_RUN_SECONDS  how long that takes it; after every word it asks whether to go on
    FAKE_LOAD_ERROR   why its models can't be loaded
"""

import json
import os
import time
from pathlib import Path
from types import SimpleNamespace

from engine_calls import note


class _Tensor:
    def __init__(self, content):
        self.content = content

    def to(self, *_):
        return self


class WhisperProcessor:
    @classmethod
    def from_pretrained(cls, folder):
        if not Path(folder).is_dir():
            raise OSError(f'{folder} is not a local folder')
        return cls()

    def __call__(self, audio, *, sampling_rate, return_tensors, return_attention_mask):
        note(heard=[round(len(piece) / sampling_rate, 1) for piece in audio], rate=sampling_rate)
        return SimpleNamespace(input_features=_Tensor(audio), attention_mask=_Tensor(audio))

    def batch_decode(self, texts, *, skip_special_tokens):
        return [' ' + ' '.join(words) for words in texts]


class _Likelihoods:
    """Of every language, the same for each sound."""

    def __init__(self, count, rows):
        self._count = count
        self._rows = rows

    def __getitem__(self, _):
        return self

    def softmax(self, _):
        return self

    def tolist(self):
        return [self._rows] * self._count


class WhisperForConditionalGeneration:
    config = SimpleNamespace(decoder_start_token_id=0)

    def __init__(self):
        self._likely = json.loads(os.environ.get('FAKE_LIKELY') or '{}')
        self.generation_config = SimpleNamespace(
            lang_to_id={f'<|{name}|>': index for index, name in enumerate(self._likely)}
        )

    def __call__(self, features, *, decoder_input_ids):
        return SimpleNamespace(logits=_Likelihoods(len(decoder_input_ids), list(self._likely.values())))

    @classmethod
    def from_pretrained(cls, folder, *, dtype, attn_implementation):
        if reason := os.environ.get('FAKE_LOAD_ERROR'):
            raise RuntimeError(reason)
        note(load=Path(folder).name, dtype=dtype)
        return cls()

    def to(self, device):
        return self

    def get_encoder(self):
        return SimpleNamespace(forward=None, layers=[])

    def generate(self, features, *, attention_mask, return_timestamps, language, stopping_criteria=(), **settings):
        if language:
            note(language=language)
        words = (os.environ.get('FAKE_TRANSCRIPT') or 'What can you see from the lighthouse?').split()
        for word in words:
            time.sleep(float(os.environ.get('FAKE_RUN_SECONDS') or 0) / len(words))
            for criterion in stopping_criteria:
                criterion([word], None)
        return [words for _ in features.content]
