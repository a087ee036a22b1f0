"""Ends work that runs in another thread, at once and safely."""

import threading
from contextlib import ExitStack


class Stopped(Exception):
    """The work was asked to end."""


class StopSwitch:
    """Lets a thread do its work in steps, until somebody turns the switch.

    A thread that waits for the network can't be interrupted, so whoever stops it doesn't wait for it either. Instead,
    every step that touches the disk stands inside `with switch:`. Once `stop` has returned, no such step is running and
    none will begin; the thread finds out when its network call comes back.
    """

    def __init__(self) -> None:
        self.at_stop = ExitStack()
        """What has to be closed at a stop, as the thread itself may only get to it later."""
        self._step = threading.Lock()
        self._stopped = threading.Event()

    def stop(self) -> None:
        self._stopped.set()
        with self._step:
            self.at_stop.close()

    def __enter__(self) -> None:
        self._step.acquire()
        if self._stopped.is_set():
            self._step.release()
            raise Stopped

    def __exit__(self, *_: object) -> None:
        self._step.release()

    def pause(self, seconds: float) -> None:
        """Sleeps, but not past a stop."""
        if self._stopped.wait(seconds):
            raise Stopped
