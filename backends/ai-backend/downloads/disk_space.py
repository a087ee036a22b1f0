"""Says before a download, and not only in the middle of it, that there is no room for it."""

import errno
import shutil
from collections.abc import Iterable
from pathlib import Path


class NotEnoughSpace(Exception):
    def __init__(self, folder: Path, needed: int) -> None:
        super().__init__(f'There is not enough room in {folder}')
        self.needed = needed
        self.free = _free(folder)


def require_space(wanted: Iterable[tuple[Path, int]]) -> None:
    """Takes folders with the bytes that each is to receive. They can lie on several drives."""
    drives: dict[int, tuple[Path, int]] = {}
    for folder, size in wanted:
        drive = _existing(folder).stat().st_dev
        drives[drive] = (folder, drives.get(drive, (folder, 0))[1] + size)
    for folder, needed in drives.values():
        if needed > _free(folder):
            raise NotEnoughSpace(folder, needed)


def _free(folder: Path) -> int:
    return shutil.disk_usage(_existing(folder)).free


def _existing(folder: Path) -> Path:
    """The folder, or the nearest one above it, as model folders are made at their first download."""
    for place in (folder, *folder.parents):
        if place.exists():
            return place
    raise FileNotFoundError(errno.ENOENT, 'The drive is not connected', str(folder))
