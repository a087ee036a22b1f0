"""What is to be spoken, and how."""

import re
from dataclasses import dataclass
from pathlib import Path
from typing import Any

from loopback import Refused

MODES = ('custom_voice', 'voice_design', 'voice_clone')
SPEAKERS = ('Vivian', 'Serena', 'Uncle_Fu', 'Dylan', 'Eric', 'Ryan', 'Aiden', 'Ono_Anna', 'Sohee')
LANGUAGES = (
    'Auto',
    'Chinese',
    'English',
    'Japanese',
    'Korean',
    'German',
    'French',
    'Russian',
    'Portuguese',
    'Spanish',
    'Italian',
)


@dataclass(frozen=True)
class Request:
    mode: str
    text: str
    language: str
    speaker: str
    instruct: str | None
    seed: int | None
    recording: Path | None
    recorded_text: str


def read_request(body: dict[str, Any]) -> Request:
    mode = one_of(body, 'mode', MODES)
    text = _text(body, 'text').strip()
    if not re.search(r'\w', text):
        raise Refused('No text to speak.', code='speech/no-text')
    instruct = _text(body, 'instruct') or None
    if mode == 'voice_design' and not instruct:
        raise Refused('A voice needs a description.')
    return Request(
        mode=mode,
        text=text,
        language=one_of(body, 'language', LANGUAGES),
        speaker=one_of(body, 'speaker', SPEAKERS) if mode == 'custom_voice' else _text(body, 'speaker'),
        instruct=instruct,
        seed=_seed(body.get('seed')),
        recording=_recording(_text(body, 'refAudioPath')) if mode == 'voice_clone' else None,
        recorded_text=_text(body, 'refText'),
    )


def one_of(body: dict[str, Any], name: str, known: tuple[str, ...]) -> str:
    value = body.get(name) or known[0]
    if value not in known:
        raise Refused(f'There is no {name} "{value}". There are: {", ".join(known)}')
    return str(value)


def _text(body: dict[str, Any], name: str) -> str:
    value = body.get(name) or ''
    if not isinstance(value, str):
        raise Refused(f'"{name}" must be a text')
    return value


def _seed(value: object) -> int | None:
    if value is None:
        return None
    if not isinstance(value, int) or isinstance(value, bool) or not 0 <= value < 2**31:
        raise Refused('The seed must be a whole number from 0 to 2147483647')
    return value


def _recording(path: str) -> Path:
    """A network path would send this computer's credentials to whoever is named in it."""
    recording = Path(path)
    is_local = recording.is_absolute() and not path.startswith(('//', '\\\\'))
    if not is_local or not recording.is_file():
        message = "The recording of this voice isn't there any more. Save the voice again to make a new one."
        raise Refused(message, code='speech/no-recording')
    return recording
