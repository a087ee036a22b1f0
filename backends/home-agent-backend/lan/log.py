"""What the page shows, so that a phone that was away, or comes for the first time, sees what it missed."""

from collections.abc import Iterator
from os.path import commonprefix
from secrets import token_hex
from threading import Condition
from typing import Any

from markup import units

Event = dict[str, Any]

LONGEST = 500
MEDIA_BYTES = 128_000_000


class Log:
    def __init__(self) -> None:
        # Another run of the service counts from the start again.
        self.run = token_hex(4)
        self._events: list[tuple[int, Event]] = []
        # The first number is for what was said before this run.
        self._count = 1
        self._changed = Condition()
        self._is_typing = False
        self._media: dict[str, tuple[str, bytes]] = {}
        self._is_over = False

    def add(self, event: Event) -> None:
        with self._changed:
            self._count += 1
            kept = [entry for entry in self._events if not _replaces(event, entry[1])]
            self._events = [*kept, (self._count, event)][-LONGEST:]
            self._changed.notify_all()

    def begin_with(self, event: Event) -> None:
        """For pages that open now: those that were open in an earlier run show it already."""
        with self._changed:
            self._events = [(1, event), *self._events]
            self._changed.notify_all()

    def grow(self, text: str) -> None:
        """The application says four times a second what it has, also while nothing comes; phones sleep then."""
        newest = self._events[-1][1] if self._events else {}
        if newest != (event := {'type': 'update', 'text': text}):
            self.add(event)

    def set_typing(self, is_typing: bool) -> None:
        with self._changed:
            self._is_typing = is_typing
            self._changed.notify_all()

    def keep_media(self, mime: str, content: bytes) -> str:
        """Where the page finds it. The oldest go when there is too much."""
        with self._changed:
            name = token_hex(12)
            self._media[name] = mime, content
            while len(self._media) > 1 and sum(len(kept) for _, kept in self._media.values()) > MEDIA_BYTES:
                del self._media[next(iter(self._media))]
        return f'/media/{name}'

    def media(self, name: str) -> tuple[str, bytes] | None:
        return self._media.get(name)

    def end(self) -> None:
        with self._changed:
            self._is_over = True
            self._changed.notify_all()

    def follow(self, last_id: str, every: float) -> Iterator[tuple[str, Event] | None]:
        """From behind `last_id` on, with None as a sign of life. Who reads slowly gets fewer steps of a growing text."""
        run, _, number = last_id.partition('-')
        seen = int(number) if run == self.run and number.isdigit() else int(last_id != '')
        is_typing, live = False, ''
        while True:
            with self._changed:
                is_news = lambda: self._is_over or self._newest() > seen or self._is_typing != is_typing
                came = self._changed.wait_for(is_news, every)
                if self._is_over:
                    return
                events = [entry for entry in self._events if entry[0] > seen]
                seen, typing = max(seen, self._newest()), self._is_typing
            if not came:
                yield None
            for number, event in events:
                if event['type'] == 'update':
                    text = event['text']
                    same = commonprefix([live, text])
                    event, live = {'type': 'update', 'keep': units(same), 'text': text[len(same) :]}, text
                elif event['type'] in ('reply', 'history'):
                    live = ''
                yield f'{self.run}-{number}', event
            if typing != is_typing:
                is_typing = typing
                yield '', {'type': 'typing', 'on': typing}

    def _newest(self) -> int:
        return self._events[-1][0] if self._events else 0


def _replaces(new: Event, old: Event) -> bool:
    match new['type']:
        case 'history':
            return True
        case 'update' | 'reply':
            return old['type'] == 'update'
        case 'edit':
            return old['type'] == 'edit' and old['id'] == new['id']
    return False
