"""How long a text takes to speak, and where it can be cut: the models get worse with every half minute."""

import re

SECONDS_A_PIECE = 30
_LETTERS_A_SECOND = 13
# Chinese, Japanese and Korean, where one character is a syllable or a word.
_SYLLABLES = r'[\u3040-\u30ff\u3400-\u9fff\uac00-\ud7af]'
# What is read as more than it is written: 777 is "seven hundred and seventy-seven", % is "percent", and USB is spelled.
_SECONDS = [
    (re.compile(_SYLLABLES), 0.25),
    (re.compile(r'\d'), 0.6),
    (re.compile(r'[%‰°€$£¥₩₽&@#+=<>×÷§]'), 0.6),
    (re.compile(r'(?<=[A-Z])[A-Z]|[A-Z](?=[A-Z])'), 0.3),
]
_SENTENCE_ENDS = re.compile(r'(?<=[.!?…])\s+|(?<=[。！？])')
_PAUSES = re.compile(r'(?<=[,;:–—])\s+|(?<=[，、；：])')
_ENDS_IN_PAUSE = re.compile(r'[.!?…,;:–—。！？，、；：]["\'”’»)\]]*$')
_WRAPPED_LINE = 50


def speaking_seconds(text: str) -> float:
    slow = [(len(kind.findall(text)), seconds) for kind, seconds in _SECONDS]
    letters = len(text) - sum(count for count, _ in slow)
    return letters / _LETTERS_A_SECOND + sum(count * seconds for count, seconds in slow)


def with_pauses(text: str) -> str:
    """The engine doesn't hear the end of a line, as in a list, unless a sentence ends there."""
    lines = [line.strip() for line in text.splitlines() if re.search(r'\w', line)]
    return ' '.join(
        line if _ENDS_IN_PAUSE.search(line) or not following or _goes_on(line, following) else line + _full_stop(line)
        for line, following in zip(lines, [*lines[1:], ''], strict=True)
    )


def _goes_on(line: str, following: str) -> bool:
    """Mail and old text files break their lines within a sentence."""
    return len(line) > _WRAPPED_LINE and following[0].islower()


def _full_stop(line: str) -> str:
    return '。' if re.match(_SYLLABLES, line[-1]) else '.'


def cut(text: str) -> list[str]:
    pieces: list[str] = []
    for part in _parts(text, [_SENTENCE_ENDS, _PAUSES, re.compile(r'\s+')]):
        # Marks without a word have no sound, and a piece without sound fails the whole text.
        if pieces and (not re.search(r'\w', part) or speaking_seconds(f'{pieces[-1]} {part}') <= SECONDS_A_PIECE):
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
