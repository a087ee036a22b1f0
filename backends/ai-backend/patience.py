"""Windows refuses to move or remove a file that another program has open."""

from collections.abc import Callable
from time import sleep

# A virus scanner looks through a new model for a while, and lets go of it then.
PAUSES = (0.05, 0.1, 0.2, 0.4, 0.8, 1.6)


def patiently(work: Callable[[], object], pause: Callable[[float], object] = sleep) -> None:
    """Tries again what was refused. The last refusal is passed on."""
    for seconds in PAUSES:
        try:
            work()
            return
        except PermissionError:
            pause(seconds)
    work()
