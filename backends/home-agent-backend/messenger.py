"""What the messengers on the internet have in common: a bot runs with the user's tokens, and listens to that user alone."""

import logging
from abc import ABC, abstractmethod
from threading import Event, Lock
from typing import ClassVar

from channel import Channel, ChannelRefused, Fields, Payload, Person, Trouble
from inbox import Inbox
from outbox import Outbox
from store import Store

LONGEST_PAUSE = 60
MOST_PEOPLE = 10
LONGEST_QUOTE = 60


class Bot(ABC):
    """One set of tokens. Without an owner it only learns who writes to it."""

    def __init__(self, tokens: tuple[str, ...], owner: str, inbox: Inbox, store: Store) -> None:
        self.tokens = tokens
        self.owner = owner
        self._people: dict[str, Person] = {}
        # What keeps it from running until it gets other tokens.
        self.failure = ''
        self.failure_code = ''
        self.outbox = Outbox(lambda is_owing: store.set(owing=is_owing))
        self.stopped = Event()
        self._inbox = inbox
        self._store = store

    def meet(self, person: str, name: str, text: str) -> None:
        """Anybody can find a bot and write to it: only the user can tell who of them is the owner."""
        known = self._people.pop(person, None)
        quote = ' '.join(text.split())[:LONGEST_QUOTE]
        self._people[person] = {'id': person, 'name': name or (known or {}).get('name', ''), 'text': quote}
        for earliest in list(self._people)[:-MOST_PEOPLE]:
            del self._people[earliest]

    def people(self) -> list[Person]:
        return list(self._people.values())[::-1]

    def stop(self) -> None:
        self.stopped.set()
        self.outbox.close()
        self._inbox.wake()

    @abstractmethod
    def send(self, action: str, payload: Payload) -> Payload: ...

    @abstractmethod
    def trouble(self) -> Trouble: ...

    def fail(self, reason: str, code: str = '') -> None:
        self.failure, self.failure_code = reason, code
        logging.error(reason)

    def rest(self, pause: float, reason: str) -> float:
        """Answers how long to wait the next time."""
        if self.stopped.is_set():
            return pause
        logging.warning('%s. Trying again in %d s', reason, pause)
        self.stopped.wait(pause)
        return min(pause * 2, LONGEST_PAUSE)


class Messenger(Channel):
    name: ClassVar[str]
    token_fields: ClassVar[tuple[str, ...]]
    owner_field: ClassVar[str]
    _bot: Bot | None = None

    def __init__(self, inbox: Inbox, store: Store) -> None:
        super().__init__(inbox)
        self._store = store
        self._lock = Lock()
        self._has_lost = bool(store.get('owing', False))

    @abstractmethod
    def start(self, tokens: tuple[str, ...], owner: str) -> Bot: ...

    def configure(self, fields: Fields) -> str:
        # A token that was copied with a line break works all the same.
        tokens = tuple(''.join(fields.get(name, '').split()) for name in self.token_fields)
        owner = fields.get(self.owner_field, '').strip()
        with self._lock:
            bot = self._bot
            if bot and bot.tokens == tokens and not bot.failure:
                bot.owner = owner
                return 'already_running'
            if bot:
                bot.stop()
            self._bot = None
            if not all(tokens):
                return 'stopped'
            self.inbox.clear()
            self._bot = self.start(tokens, owner)
            return 'started'

    def identity(self) -> str | None:
        if not self._bot:
            return None
        if self._bot.failure:
            raise ChannelRefused(self._bot.failure, self._bot.failure_code)
        return self._bot.owner or next((person['id'] for person in self._bot.people()), None)

    def people(self) -> list[Person]:
        return self._bot.people() if self._bot and not self._bot.owner else []

    def trouble(self) -> Trouble:
        return self._bot.trouble() if self._bot else ''

    def has_lost(self) -> bool:
        has_lost, self._has_lost = self._has_lost, False
        if has_lost:
            self._store.set(owing=False)
        return has_lost

    def flush(self) -> None:
        if self._bot:
            self._bot.outbox.flush()

    def send(self, action: str, payload: Payload) -> Payload:
        if not self._bot or not self._bot.owner:
            raise ChannelRefused(f'{self.name} is not connected to anybody yet')
        return self._bot.send(action, payload)
