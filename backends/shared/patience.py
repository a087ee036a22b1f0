"""Windows refuses to read, move or remove a file that another program has open."""

from collections.abc import Callable
from time import sleep
from typing import TypeVar

Result = TypeVar('Result')

# A virus scanner looks through a new file for a while, and lets go of it then.
PAUSES = (0.05, 0.1, 0.2, 0.4, 0.8, 1.6)


def patiently(work: Callable[[], Result], pause: Callable[[float], object] = sleep) -> Result:
    """Tries again what was refused. The last refusal is passed on."""
    for seconds in PAUSES:
        try:
            return work()
        except PermissionError:
            pause(seconds)
    return work()
