"""How far a run is, for the caller who waits for it, and the end of a run that nobody waits for."""

from collections.abc import Callable, Iterator
from contextlib import contextmanager

from loopback import Abandoned, Answer, Call

ADDRESS = 'GET /api/progress/'

Tell = Callable[[float], None]
"""Takes the part of a run that is done, from 0 to 1. What it raises ends the run, so it is called as often as can be."""


class Progress:
    def __init__(self) -> None:
        self._done: dict[str, float] = {}

    @contextmanager
    def follow(self, run: object, call: Call) -> Iterator[Tell]:
        """The caller names its run, and asks under this name."""
        name = str(run or '')

        def tell(done: float) -> None:
            if call.is_abandoned():
                raise Abandoned
            if name:
                self._done[name] = done

        try:
            yield tell
        finally:
            self._done.pop(name, None)

    def answer(self, address: str) -> Answer:
        """Zero for a run that waits for its turn."""
        return {'code': 0, 'data': {'done': self._done.get(address.removeprefix(ADDRESS), 0)}}
