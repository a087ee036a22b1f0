"""What a channel can't hand over. The application says it in the user's language, by its code."""

from typing import Any


def _refusal(code: str, english: str, **values: str) -> dict[str, Any]:
    return {'refused': english.format(**values), 'coded': {'code': f'channel/{code}', 'values': values}}


def too_large(size: str) -> dict[str, Any]:
    return _refusal('file-too-large', 'That file is too large: I can read up to {size}.', size=size)


NOT_READ = _refusal('file-not-read', 'That file could not be read. Send it again.')
UNREADABLE = _refusal(
    'kind-not-read', "I can't read that kind of message. Send text, an image, a voice message or a document."
)
