"""How long a text takes to speak, and where it can be cut: the models get worse with every half minute."""

import re

SECONDS_A_PIECE = 30
_LETTERS_A_SECOND = 13
# Chinese, Japanese and Korean, where one character is a syllable or a word; and digits, which are read as words.
_SLOW = re.compile(r'[\d\u3040-\u30ff\u3400-\u9fff\uac00-\ud7af]')
_SENTENCE_ENDS = re.compile(r'(?<=[.!?…])\s+|(?<=[。！？])|\n+')
_PAUSES = re.compile(r'(?<=[,;:–—])\s+|(?<=[，、；：])')


def speaking_seconds(text: str) -> float:
    slow = len(_SLOW.findall(text))
    return slow / 4 + (len(text) - slow) / _LETTERS_A_SECOND


def cut(text: str) -> list[str]:
    pieces: list[str] = []
    for part in _parts(text, [_SENTENCE_ENDS, _PAUSES, re.compile(r'\s+')]):
        if pieces and speaking_seconds(f'{pieces[-1]} {part}') <= SECONDS_A_PIECE:
            pieces[-1] += f' {part}'
        else:
            pieces.append(part)
    return pieces


def _parts(text: str, cuts: list[re.Pattern[str]]) -> list[str]:
    """Sentences; one that is too long itself is cut at its pauses, then between words."""
    text = text.strip()
    if not text:
        return []
    if not cuts or (speaking_seconds(text) <= SECONDS_A_PIECE and cuts[0] is not _SENTENCE_ENDS):
        return [text]
    return [part for piece in cuts[0].split(text) for part in _parts(piece, cuts[1:])]
