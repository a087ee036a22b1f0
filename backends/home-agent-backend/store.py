"""One small file that survives the end of the service, also a sudden one."""

import json
import logging
import os
from pathlib import Path
from threading import Lock
from typing import Any


class Store:
    """Without a path nothing is kept. Only the user may read the file: messages wait in it."""

    def __init__(self, path: Path | None) -> None:
        self._path = path
        self._lock = Lock()
        self._values: dict[str, Any] = {}
        if path and path.exists():
            try:
                values = json.loads(path.read_text('utf-8'))
                self._values = values if isinstance(values, dict) else {}
            except (OSError, ValueError) as error:
                logging.warning('%s could not be read: %s', path.name, error)

    def get(self, name: str, default: Any) -> Any:
        return self._values.get(name, default)

    def set(self, **values: Any) -> None:
        """Written in full beside the old file, which is then replaced: a crash leaves one of the two."""
        with self._lock:
            self._values.update(values)
            if not self._path:
                return
            try:
                self._path.parent.mkdir(parents=True, exist_ok=True)
                fresh = self._path.with_suffix('.new')
                with open(os.open(fresh, os.O_WRONLY | os.O_CREAT | os.O_TRUNC, 0o600), 'w', encoding='utf-8') as file:
                    json.dump(self._values, file)
                fresh.replace(self._path)
            except OSError as error:
                logging.warning('%s could not be written: %s', self._path.name, error)
