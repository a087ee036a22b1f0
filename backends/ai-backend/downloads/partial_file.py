"""A file of the hub that grows on disk, with the digest of what it holds so far."""

import os
from collections.abc import Callable
from pathlib import Path

from downloads.stop_switch import StopSwitch
from hub import PIECE, HubFile


class PartialFile:
    """Writes without a buffer, so that nothing is left to write when the work on it is given up."""

    def __init__(self, path: Path, file: HubFile, switch: StopSwitch, tell: Callable[[int], None]) -> None:
        """Goes on from what is there already. `tell` hears of every change of the size."""
        self._file = file
        self._switch = switch
        self._tell = tell
        self._digest = file.new_digest()
        self.size = 0
        with switch:
            path.parent.mkdir(parents=True, exist_ok=True)
            self._handle = open(path, 'a+b', buffering=0)
            switch.at_stop.callback(self._handle.close)
            self._handle.seek(0)
        while self._read_back():
            pass
        if self.size > file.size:
            self.restart()

    def __enter__(self) -> 'PartialFile':
        return self

    def __exit__(self, *_: object) -> None:
        self._handle.close()

    def append(self, piece: bytes) -> None:
        with self._switch:
            rest = memoryview(piece)
            while rest:
                rest = rest[self._handle.write(rest) :]
            self._count(piece)

    def restart(self) -> None:
        with self._switch:
            self._handle.truncate(0)
            self._digest = self._file.new_digest()
            self.size = 0
            self._tell(0)

    def is_right(self) -> bool:
        return self.size == self._file.size and self._file.has_content(self._digest)

    def settle(self) -> None:
        """Waits until the disk has it all: after a power cut, an empty file could pass for the complete one."""
        with self._switch:
            os.fsync(self._handle.fileno())

    def _read_back(self) -> bool:
        with self._switch:
            piece = self._handle.read(PIECE)
            self._count(piece)
            return len(piece) > 0

    def _count(self, piece: bytes) -> None:
        self._digest.update(piece)
        self.size += len(piece)
        self._tell(self.size)
