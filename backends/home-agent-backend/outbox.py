"""Sends messages in order, and keeps each until the service has taken it or surely won't."""

import logging
from collections.abc import Callable
from threading import Condition, Lock
from time import monotonic
from typing import TypeVar

from web import NotSent

# The application waits for an answer, and gives up after five minutes.
PATIENCE = 240
LONGEST_PAUSE = 30
Result = TypeVar('Result')


class Busy(Exception):
    """The service takes nothing for a while."""

    def __init__(self, seconds: float, reason: str) -> None:
        super().__init__(reason)
        self.seconds = seconds


class Outbox:
    def __init__(self) -> None:
        self._order = Lock()
        self._wanted = Condition()
        self._flushes = 0
        self._newest: dict[object, int] = {}
        self._count = 0
        self._last_edit = 0.0

    def flush(self) -> None:
        """What waits for a connection is tried at once."""
        with self._wanted:
            self._flushes += 1
            self._wanted.notify_all()

    def deliver(self, send: Callable[[], Result]) -> Result:
        with self._order:
            return self.patiently(send)

    def patiently(self, send: Callable[[], Result]) -> Result:
        end, pause = monotonic() + PATIENCE, 1.0
        while True:
            try:
                return send()
            except Busy as error:
                if monotonic() + error.seconds > end:
                    raise
                logging.info('%s: waiting %d s', error, error.seconds)
                self._wait(error.seconds, until_flush=False)
            except NotSent as error:
                if monotonic() + pause > end:
                    raise
                logging.warning('No connection (%s), trying again', error)
                self._wait(pause, until_flush=True)
                pause = min(pause * 2, LONGEST_PAUSE)

    def deliver_newest(
        self, subject: object, send: Callable[[], Result], instead: Result, every: float = 0
    ) -> Result:
        """Of several texts for one subject only the last is worth sending; the others are answered with `instead`."""
        with self._wanted:
            self._count += 1
            mine = self._newest[subject] = self._count
            self._wanted.notify_all()
            is_outdated = lambda: self._newest.get(subject) != mine
            self._wanted.wait_for(is_outdated, max(0, self._last_edit + every - monotonic()))
        with self._order:
            if is_outdated():
                return instead
            self._last_edit = monotonic()
            try:
                return send()
            finally:
                with self._wanted:
                    if not is_outdated():
                        del self._newest[subject]

    def _wait(self, seconds: float, until_flush: bool) -> None:
        with self._wanted:
            before = self._flushes
            self._wanted.wait_for(lambda: until_flush and self._flushes != before, seconds)
