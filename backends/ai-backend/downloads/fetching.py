"""Gets the files of one model: goes on where it stopped, outlasts broken connections, and checks what has arrived."""

import hashlib
import logging
from collections.abc import Callable, Iterator

from downloads.partial_file import PartialFile
from downloads.stop_switch import StopSwitch
from hub import Hub, HubFile, HubUnreachable, Repository, WrongContent
from model_place import ModelPlace
from patience import patiently


class Fetcher:
    def __init__(self, hub: Hub, repository: Repository, place: ModelPlace, switch: StopSwitch) -> None:
        self._hub = hub
        self._repository = repository
        self._place = place
        self._switch = switch

    def fetch(self, file: HubFile, tell: Callable[[int], None]) -> None:
        """`tell` hears how many bytes of the file are here."""
        finished, unfinished = self._place.finished(file), self._place.unfinished(file)
        if finished.exists() or self._is_in_place(file):
            tell(file.size)
            return
        with PartialFile(unfinished, file, self._switch, tell) as partial:
            resumed = partial.size > 0
            self._receive(file, partial)
            if resumed and not partial.is_right():
                logging.warning('%s was damaged while it lay unfinished; it is fetched anew', file.path)
                partial.restart()
                self._receive(file, partial)
            if not partial.is_right():
                partial.restart()
                raise WrongContent(f'{self._repository.name}/{file.path} is not what the hub has announced')
            partial.settle()
        with self._switch:
            patiently(lambda: unfinished.replace(finished))

    def _is_in_place(self, file: HubFile) -> bool:
        target = self._place.target(file.path)
        if not target.is_file() or target.stat().st_size != file.size:
            return False
        with open(target, 'rb') as content:
            return file.has_content(hashlib.file_digest(content, file.new_digest))

    def _receive(self, file: HubFile, partial: PartialFile) -> None:
        pauses = self._pauses()
        while partial.size < file.size:
            size_before = partial.size
            try:
                self._receive_rest(file, partial)
            except HubUnreachable as error:
                if partial.size > size_before:
                    pauses = self._pauses()
                pause = next(pauses, None)
                if pause is None:
                    raise
                logging.info('%s goes on at %d bytes in %d s: %s', file.path, partial.size, pause, error)
                self._switch.pause(pause)

    def _pauses(self) -> Iterator[float]:
        """Before the next tries while none of them brings anything: the first at once, the others ever later."""
        yield 0
        pause, left = 1.0, self._hub.settings.patience
        while left > 0:
            yield pause
            left -= pause
            pause = min(pause * 2, 30)

    def _receive_rest(self, file: HubFile, partial: PartialFile) -> None:
        with self._hub.open(self._repository, file.path, partial.size) as stream:
            if stream.total not in (None, file.size):
                raise WrongContent(f'{file.path} has {stream.total} bytes, but the hub has announced {file.size}')
            if stream.start != partial.size:
                partial.restart()
            for piece in stream.pieces():
                if partial.size + len(piece) > file.size:
                    partial.restart()
                    raise WrongContent(f'{file.path} is larger than the hub has announced')
                partial.append(piece)
        if partial.size < file.size:
            raise HubUnreachable('The connection ended early')
