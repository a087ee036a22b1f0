"""Engines, and memory for one model at a time: models are large, and the user wants graphics memory for other things too.

ZMBX_MODEL_IDLE_SECONDS  after how long without work the model is dropped
"""

import gc
import json
import logging
import os
import re
import sys
from collections.abc import Callable, Iterator
from contextlib import contextmanager, suppress
from importlib import import_module
from pathlib import Path
from threading import Lock, Thread, Timer
from types import ModuleType
from typing import Generic, TypeVar

from loopback import Abandoned, Refused

DAMAGED = 422
"""The status by which the application knows a damaged model."""
# In the words of torch, of graphics cards and of Windows. That has others in each language, and the same number.
_NO_MEMORY = re.compile(
    r'out of memory|allocate memory|not enough memory|paging file|start new thread|error\D{1,9}1455\b', re.IGNORECASE
)
_NO_DEVICE = re.compile(r'\b(cuda|xpu|level.zero|native api)\b', re.IGNORECASE)
# Until the answer that names the trouble has gone.
_SECONDS_TO_TELL = 2

Model = TypeVar('Model')


class ModelRoom(Generic[Model]):
    def __init__(self, load: Callable[[str], Model]) -> None:
        self._load = load
        self._lock = Lock()
        self._model: Model | None = None
        self._idle_seconds = float(os.environ.get('ZMBX_MODEL_IDLE_SECONDS') or 600)
        self._idle: Timer | None = None
        self.loaded: str | None = None
        """The name of the model in memory. Can be read while a run is under way."""

    @contextmanager
    def use(self, name: str, is_abandoned: Callable[[], bool]) -> Iterator[Model]:
        """One run at a time: the engines' random numbers are global. Whoever has gone loses the turn."""
        while not self._lock.acquire(timeout=0.5):
            if is_abandoned():
                raise Abandoned
        try:
            if self._idle:
                self._idle.cancel()
            if is_abandoned():
                raise Abandoned
            if self.loaded != name or self._model is None:
                self._drop()
                self._model = self._load_whole(name)
                self.loaded = name
                # What stays needn't be looked through after every run.
                gc.freeze()
            yield self._model
        except Exception as error:
            _tell_of_memory(error)
            raise
        finally:
            try:
                free_memory()
                self._idle = Timer(self._idle_seconds, self._drop_when_idle)
                self._idle.daemon = True
                self._idle.start()
            finally:
                # A graphics card that has failed fails here, too, and the next caller wants to know.
                self._lock.release()

    def _load_whole(self, name: str) -> Model:
        """What the engines say of a damaged file helps nobody."""
        try:
            return self._load(name)
        except Refused:
            raise
        except Exception as error:
            _tell_of_memory(error)
            if _NO_DEVICE.search(str(error)):
                raise
            logging.exception('%s could not be loaded', name)
            raise Refused('The model is damaged or incomplete. Delete it and download it again.', DAMAGED) from error

    def _drop_when_idle(self) -> None:
        if self._lock.acquire(blocking=False):
            try:
                self._drop()
            finally:
                self._lock.release()

    def _drop(self) -> None:
        if self.loaded:
            logging.info('Unloading %s', self.loaded)
        self.loaded = self._model = None
        gc.unfreeze()
        free_memory()


def import_early(module: str) -> None:
    """Imports of engines take seconds, in which the user may speak. A failure is told to who asks for the engine."""

    def work() -> None:
        with suppress(Exception):
            import_module(module)

    Thread(target=work, daemon=True).start()


def import_engine(module: str, feature: str) -> ModuleType:
    """The module that uses the engine."""
    try:
        return import_module(module)
    except Exception as error:
        # A library that can't be loaded is no ImportError: a virus scanner may have taken it away.
        _tell_of_memory(error)
        message = f'The engine is not installed completely ({error}). Reinstall {feature}.'
        raise Refused(message, 500, 'speech/engine-incomplete', reason=str(error)) from error


def _tell_of_memory(error: Exception) -> None:
    if isinstance(error, MemoryError) or _NO_MEMORY.search(str(error)):
        message = 'This computer ran out of memory. Close other programs, then try again.'
        raise Refused(message, 507, 'speech/no-memory') from error


def demand_kind(folder: str, name: str, kind: str) -> None:
    """A model of another kind loads without complaint, and then writes or speaks nonsense."""
    found = json.loads(Path(folder, 'config.json').read_bytes()).get(name)
    if found != kind:
        raise ValueError(f'The {name} of {folder} is {found}, not {kind}')


def free_memory() -> None:
    """The engines hold on to memory after every run."""
    gc.collect()
    torch = sys.modules.get('torch')
    for kind in ('cuda', 'xpu'):
        accelerator = getattr(torch, kind, None)
        if accelerator and accelerator.is_available():
            try:
                accelerator.empty_cache()
            except Exception:
                # Only a new process gets a card back that has failed, as after a sleep. The next caller starts one.
                Timer(_SECONDS_TO_TELL, os._exit, [1]).start()
                raise
