"""
Sends messages in order, one after another, and keeps each until the service has taken it or surely won't. A connection may be
away for longer than the application waits: an answer then still goes as soon as it can.
"""

import logging
from collections.abc import Callable
from concurrent.futures import Future, ThreadPoolExecutor
from threading import Condition
from time import monotonic
from typing import Any, TypeVar

from internet import NoAnswer, NotSent

# The application gives up after five minutes.
PATIENCE = 240
# What is older is news to nobody.
LONGEST_OUTAGE = 24 * 3600
LONGEST_PAUSE = 30
# How often something is sent that may have arrived: twice is better than never, and often enough. So the last time comes late,
# when the connection had a while to recover.
MOST_TIMES = 3
LONGER_WITHOUT_ANSWER = 10
# Of which it is known what was said last.
SUBJECTS = 100
Result = TypeVar('Result')


class Busy(Exception):
    """The service takes nothing for a while."""

    def __init__(self, seconds: float, reason: str) -> None:
        super().__init__(reason)
        self.seconds = seconds


class Outbox:
    def __init__(self, on_owing: Callable[[bool], object] = lambda _: None) -> None:
        """`on_owing` hears whether something waits for its connection that its sender takes for sent."""
        self._worker = ThreadPoolExecutor(1)
        self._on_owing = on_owing
        self._owed: set[Future[Any]] = set()
        # Until when the message in hand is tried.
        self._end = 0.0
        self._changed = Condition()
        self._is_closed = False
        self._flushes = 0
        self._newest: dict[object, int] = {}
        self._count = 0
        self._last_edit = 0.0

    def flush(self) -> None:
        """What waits for a connection is tried at once."""
        with self._changed:
            self._flushes += 1
            self._changed.notify_all()

    def close(self) -> None:
        """What hasn't gone by now doesn't go."""
        self._is_closed = True
        self._worker.shutdown(wait=False, cancel_futures=True)
        self.flush()

    def deliver(self, send: Callable[[], Result], later: Result | None = None) -> Result:
        """With `later` a message outlives the patience of whoever sends it, who gets that for an answer then."""
        task = self._submit(send, PATIENCE if later is None else LONGEST_OUTAGE)
        try:
            return task.result(PATIENCE)
        except TimeoutError:
            if task.done():
                raise
            if later is not None:
                with self._changed:
                    self._owed.add(task)
                    self._on_owing(True)
                task.add_done_callback(self._settle)
                return later
            task.cancel()
            raise NotSent('The connection has been away for too long') from None

    def patiently(self, send: Callable[[], Result]) -> Result:
        """For each call to the service that a message needs."""
        pause, times = 1.0, 0
        while True:
            try:
                return send()
            except Busy as error:
                if self._is_closed or monotonic() + error.seconds > self._end:
                    raise
                logging.info('%s: waiting %d s', error, error.seconds)
                self._wait(error.seconds, until_flush=False)
            except (NotSent, NoAnswer) as error:
                times += isinstance(error, NoAnswer)
                if self._is_closed or times == MOST_TIMES or monotonic() + pause > self._end:
                    raise
                logging.warning('No connection (%s), trying again', error)
                self._wait(pause, until_flush=True)
                pause = min(pause * (LONGER_WITHOUT_ANSWER if isinstance(error, NoAnswer) else 2), LONGEST_PAUSE)

    def deliver_newest(
        self, subject: object, send: Callable[[], Result], instead: Result, every: float = 0
    ) -> Result:
        """Of several texts for one subject only the last is worth sending; the others are answered with `instead`."""
        with self._changed:
            self._count += 1
            mine = self._newest[subject] = self._count
            if len(self._newest) > SUBJECTS:
                del self._newest[next(iter(self._newest))]
            self._changed.notify_all()
            is_outdated = lambda: self._newest.get(subject, 0) > mine
            self._changed.wait_for(is_outdated, max(0, self._last_edit + every - monotonic()))

        def edit() -> Result:
            if is_outdated():
                return instead
            self._last_edit = monotonic()
            return send()

        task = self._submit(edit, PATIENCE)
        task.add_done_callback(lambda _: self._wake())
        with self._changed:
            self._changed.wait_for(lambda: task.done() or is_outdated(), PATIENCE)
        return task.result() if task.done() else instead

    def _submit(self, send: Callable[[], Result], patience: float) -> Future[Result]:
        end = monotonic() + patience

        def work() -> Result:
            self._end = end
            return send()

        return self._worker.submit(work)

    def _settle(self, task: Future[Any]) -> None:
        if not task.cancelled() and (error := task.exception()):
            logging.warning('A message that came late was not taken: %s', error)
        with self._changed:
            self._owed.discard(task)
            self._on_owing(bool(self._owed))

    def _wake(self) -> None:
        with self._changed:
            self._changed.notify_all()

    def _wait(self, seconds: float, until_flush: bool) -> None:
        with self._changed:
            before = self._flushes
            self._changed.wait_for(lambda: self._is_closed or (until_flush and self._flushes != before), seconds)
