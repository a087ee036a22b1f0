"""The one event loop of a service, in a thread beside all others, which may wait."""

import asyncio
from collections.abc import Coroutine
from functools import cache
from threading import Thread
from typing import Any, TypeVar

Result = TypeVar('Result')


@cache
def event_loop() -> asyncio.AbstractEventLoop:
    # The usual one of Windows stops listening for good when a single caller breaks off.
    loop = asyncio.SelectorEventLoop()
    Thread(target=loop.run_forever, daemon=True).start()
    return loop


def wait_for(work: Coroutine[Any, Any, Result]) -> Result:
    """For any thread but the loop's own."""
    return asyncio.run_coroutine_threadsafe(work, event_loop()).result()
