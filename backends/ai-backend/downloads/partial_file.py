"""A file of the hub that grows on disk in several places at once.

Beside it lies a short journal, which says how much of each stretch is here. Without one, as older versions left it, the file
is all there from its beginning.
"""

import os
from collections.abc import Callable
from dataclasses import dataclass
from pathlib import Path
from struct import Struct
from threading import Lock
from typing import Any

from downloads.stop_switch import StopSwitch
from hub import HubFile
from patience import patiently

CONNECTIONS = 8
PIECE = 256 * 1024
# A file of medium size gets all connections. The stretches of a larger one stay short, and so close together that what has
# arrived can be checked on the way: at the end it would have to come from the disk again.
SHORTEST, LONGEST = 8 * 1024 * 1024, 64 * 1024 * 1024
NUMBER = Struct('<Q')


class Outdated(Exception):
    """The file has begun anew, and this stretch isn't part of it any more."""


@dataclass(eq=False)
class Stretch:
    start: int
    size: int
    here: int
    """How many of its bytes have arrived."""
    place: int
    """Of its number in the journal."""
    is_taken: bool = False

    @property
    def next(self) -> int:
        return self.start + self.here

    @property
    def missing(self) -> int:
        return self.size - self.here


@dataclass
class ReadBack:
    """How much of the file has been checked. One that begins anew gets another, so that a read on its way harms nothing."""

    digest: Any
    size: int = 0
    is_over: bool = False


def stretch_size(file_size: int) -> int:
    return min(max(-(-file_size // CONNECTIONS), SHORTEST), LONGEST)


def bytes_here(path: Path) -> int:
    """How much there is of an unfinished file."""
    if not path.exists():
        return 0
    journal = _read_journal(path)
    return sum(journal[1:]) if journal else path.stat().st_size


class PartialFile:
    """Writes without a buffer, so that nothing is left to write when the work on it is given up."""

    def __init__(self, path: Path, file: HubFile, switch: StopSwitch, tell: Callable[[int], None]) -> None:
        """Goes on from what is there already. `tell` hears how many bytes came, or had to go."""
        self.file = file
        self.path = path
        self._switch = switch
        self._tell = tell
        self._reading = Lock()
        self.times_in_one = 0
        with switch:
            path.parent.mkdir(parents=True, exist_ok=True)
            journal = _read_journal(path)
            here = bytes_here(path)
            # One that goes on soon after it was stopped finds both still looked through.
            self._handle = patiently(lambda: open(path, 'r+b' if path.exists() else 'w+b', buffering=0))
            self._journal = patiently(lambda: open(_journal_of(path), 'w+b', buffering=0))
            switch.at_stop.callback(self.close)
            if journal:
                self._lay_out(*journal)
            elif here > file.size:
                self._handle.truncate(0)
                self._lay_out(stretch_size(file.size))
            else:
                size = stretch_size(file.size)
                self._lay_out(size, *(min(size, here - start) for start in range(0, here, size)))

    def close(self) -> None:
        self._handle.close()
        self._journal.close()

    def take(self) -> Stretch | None:
        """The first stretch that nobody works on."""
        for stretch in self._stretches:
            if not stretch.is_taken:
                stretch.is_taken = True
                return stretch
        return None

    def append(self, stretch: Stretch, piece: bytes) -> None:
        with self._switch:
            self._require(stretch)
            if not self._is_noted:
                self._note_all()
            self._handle.seek(stretch.next)
            rest = memoryview(piece)
            while rest:
                rest = rest[self._handle.write(rest) :]
            stretch.here += len(piece)
            self._note(stretch.place, stretch.here)
            self._tell(len(piece))

    def restart(self, stretch: Stretch, in_one: bool = False) -> None:
        with self._switch:
            self._require(stretch)
            self.times_in_one += in_one
            self._tell(-sum(each.here for each in self._stretches))
            self._handle.truncate(0)
            self._journal.truncate(0)
            self._lay_out(max(self.file.size, 1) if in_one else stretch_size(self.file.size))

    def read_back(self) -> bool:
        """Takes in what has arrived without a gap. One caller alone hears that this was the end."""
        while self._reading.acquire(blocking=False):
            try:
                while self._read_piece():
                    pass
                read = self._read
                if read.size == self.file.size and not read.is_over:
                    read.is_over = True
                    return True
            finally:
                self._reading.release()
            if self._read.size == self._gap():
                return False
        return False  # Whoever reads now looks again before they go.

    def is_right(self) -> bool:
        return self.file.has_content(self._read.digest)

    def settle(self) -> None:
        """Waits until the disk has it all: after a power cut, an empty file could pass for the complete one."""
        with self._switch:
            os.fsync(self._handle.fileno())
            self.close()
            patiently(_journal_of(self.path).unlink)

    def _lay_out(self, size: int, *here: int) -> None:
        starts = range(0, max(self.file.size, 1), size)
        self._stretches = [
            Stretch(start, min(size, self.file.size - start), here[index] if index < len(here) else 0, index + 1)
            for index, start in enumerate(starts)
        ]
        self.was_here = any(here)
        self._read = ReadBack(self.file.new_digest())
        self._size = size
        # The application takes a folder in which nothing has arrived for an empty one.
        self._is_noted = False
        if self.was_here:
            self._note_all()
        self._tell(sum(here))

    def _note_all(self) -> None:
        self._is_noted = True
        self._note(0, self._size)
        for stretch in self._stretches:
            self._note(stretch.place, stretch.here)

    def _note(self, place: int, number: int) -> None:
        self._journal.seek(place * NUMBER.size)
        self._journal.write(NUMBER.pack(number))

    def _require(self, stretch: Stretch) -> None:
        if stretch not in self._stretches:
            raise Outdated

    def _gap(self) -> int:
        return next((each.next for each in self._stretches if each.missing), self.file.size)

    def _read_piece(self) -> bool:
        """False when there is none."""
        with self._switch:
            read = self._read
            size = min(PIECE, self._gap() - read.size)
            if size <= 0:
                return False
            self._handle.seek(read.size)
            piece = self._handle.read(size)
        # A file that was cut off meanwhile only has to be found wrong.
        piece = piece or bytes(size)
        read.digest.update(piece)
        read.size += len(piece)
        return True


def _journal_of(path: Path) -> Path:
    return path.with_suffix('.journal')


def _read_journal(path: Path) -> tuple[int, ...] | None:
    try:
        journal = _journal_of(path).read_bytes()
    except FileNotFoundError:
        return None
    numbers = tuple(number for [number] in NUMBER.iter_unpack(journal[: len(journal) // NUMBER.size * NUMBER.size]))
    return numbers if numbers and numbers[0] else None
