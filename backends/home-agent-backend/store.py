"""One small file that survives the end of the service, also a sudden one."""

import json
import logging
import os
from collections.abc import Callable, Mapping
from pathlib import Path
from threading import Lock
from typing import Any

from patience import patiently

Values = Mapping[str, Any]


class Store:
    """Without a path nothing is kept. Only the user may read the file: messages wait in it."""

    def __init__(self, path: Path | None) -> None:
        self._path = path
        self._lock = Lock()
        self._values: dict[str, Any] = {}
        if path and path.exists():
            try:
                values = json.loads(patiently(lambda: path.read_text('utf-8')))
                self._values = values if isinstance(values, dict) else {}
            except (OSError, ValueError) as error:
                logging.warning('%s could not be read: %s', path.name, error)

    def get(self, name: str, default: Any) -> Any:
        return self._values.get(name, default)

    def set(self, **values: Any) -> None:
        self.change(lambda _: values)

    def change(self, how: Callable[[Values], Values]) -> None:
        """
        `how` gets what is kept and answers what is new; nobody else changes anything meanwhile. Written in full beside the
        old file, which is then replaced: a crash leaves one of the two.
        """
        with self._lock:
            self._values.update(how(self._values))
            if not (path := self._path):
                return
            try:
                path.parent.mkdir(parents=True, exist_ok=True)
                fresh = path.with_suffix('.new')
                with open(os.open(fresh, os.O_WRONLY | os.O_CREAT | os.O_TRUNC, 0o600), 'w', encoding='utf-8') as file:
                    json.dump(self._values, file)
                patiently(lambda: fresh.replace(path))
            except OSError as error:
                logging.warning('%s could not be written: %s', path.name, error)
