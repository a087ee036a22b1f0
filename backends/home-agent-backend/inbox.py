"""Messages that wait until the application collects them."""

from collections.abc import Callable, Iterator
from contextlib import contextmanager
from threading import Condition, Lock
from time import monotonic
from typing import Any

from store import Store, Values

Message = dict[str, Any]

# A channel that nobody listens to must not fill the memory.
MOST_WAITING = 200
REMEMBERED = 500
LONGEST_HAND_OVER = 1
# In seconds. The application asks all the time, but for its start.
LONGEST_START = 120
LONGEST_GAP = 45


class Inbox:
    """What is collected is gone only when the application has it: a connection that breaks meanwhile loses nothing."""

    def __init__(self, store: Store, note: Callable[[list[Message], Values], Values] = lambda *_: {}) -> None:
        """`note` answers what the store has to keep of messages that were handed over, from what it keeps already."""
        self._store = store
        self._note = note
        self._known: dict[str, None] = dict.fromkeys(store.get('known', []))
        self._waiting: list[Message] = []
        self._changed = Condition()
        self._one_collector = Lock()
        self._is_closed = False
        self._deaf_from = monotonic() + LONGEST_START

    def remember(self, said: Message) -> bool:
        """Until a message with its `id` is collected, also over an end of the service. False for one that comes again."""
        if said['id'] in self._known:
            return False
        self._known[said['id']] = None
        known = list(self._known)[-REMEMBERED:]
        self._store.change(lambda kept: {'waiting': [*kept.get('waiting', []), said], 'known': known})
        return True

    def put(self, messages: list[Message]) -> None:
        with self._changed:
            self._waiting = [*self._waiting, *messages][-MOST_WAITING:]
            self._changed.notify_all()

    def clear(self) -> None:
        with self._changed:
            self._waiting = []
            self._changed.notify_all()

    @contextmanager
    def hand_over(self, patience: float = 0) -> Iterator[list[Message]]:
        """The messages are taken when the block ends without a failure. Without any, it waits a while for the next."""
        with self._one_collector:
            with self._changed:
                self._changed.wait_for(lambda: self._waiting or self._is_closed, patience)
                messages = self._waiting
            self._deaf_from = monotonic() + LONGEST_GAP
            yield messages
            if messages:
                ids = {message.get('id') for message in messages}
                uncollected = lambda kept: [said for said in kept.get('waiting', []) if said.get('id') not in ids]
                self._store.change(lambda kept: {'waiting': uncollected(kept), **self._note(messages, kept)})
                taken = set(map(id, messages))
                with self._changed:
                    # What came meanwhile may have pushed some of them out.
                    self._waiting = [message for message in self._waiting if id(message) not in taken]
                    self._changed.notify_all()

    def has_collector(self) -> bool:
        """False once the user has switched the channel off."""
        return self._one_collector.locked() or monotonic() < self._deaf_from

    def close(self) -> None:
        """Lets whoever collects come to an end, and nobody after that."""
        self._is_closed = True
        self.wake()
        self._one_collector.acquire(timeout=LONGEST_HAND_OVER)

    def wait_until_empty(self, is_over: Callable[[], bool]) -> None:
        with self._changed:
            self._changed.wait_for(lambda: not self._waiting or is_over())

    def wake(self) -> None:
        """Whoever waits looks again whether it is over."""
        with self._changed:
            self._changed.notify_all()
