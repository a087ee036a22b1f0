"""Gets the files of one model over several connections: goes on where it stopped, outlasts broken ones, and checks all.

Many hubs limit what a single connection brings. Several share the stretches of the files in their order, so a model of one
large file comes as fast as one of many.
"""

import hashlib
import logging
from collections import deque
from collections.abc import Callable
from threading import Condition, Thread

from downloads.partial_file import CONNECTIONS, Outdated, PartialFile, Stretch, stretch_size
from downloads.stop_switch import StopSwitch
from hub import Hub, HubFile, HubUnreachable, Repository, WrongContent
from model_place import ModelPlace
from patience import patiently

# What always breaks on the way would come for ever.
MOST_TIMES_IN_ONE = 5
# In seconds: when a connection that the hub refused asks again. Each refusal doubles it.
FIRST_ABSENCE = 1.0


class NotWanted(Exception):
    """The hub takes fewer connections than there are."""


class Fetcher:
    def __init__(
        self, hub: Hub, repository: Repository, place: ModelPlace, switch: StopSwitch, tell: Callable[[int], None]
    ) -> None:
        """`tell` hears how many bytes of the model came, or had to go."""
        self._hub = hub
        self._repository = repository
        self._place = place
        self._switch = switch
        self._tell = tell
        self._news = Condition()
        self._waiting: deque[HubFile] = deque()
        self._begun: list[PartialFile] = []
        self._failure: Exception | None = None
        self._arrived = 0

    def fetch(self, files: list[HubFile]) -> None:
        for file in files:
            if self._place.finished(file).exists() or self._is_in_place(file):
                self._tell(file.size)
            else:
                self._waiting.append(file)
        for _ in range(self._useful_connections()):
            Thread(target=self._work, daemon=True).start()
        with self._news:
            self._news.wait_for(self._is_over)
        if self._failure:
            raise self._failure

    def _is_over(self) -> bool:
        return bool(self._failure) or not (self._waiting or self._begun)

    def _useful_connections(self) -> int:
        stretches = sum(max(1, -(-file.size // stretch_size(file.size))) for file in self._waiting)
        return min(CONNECTIONS, stretches)

    def _is_in_place(self, file: HubFile) -> bool:
        target = self._place.target(file.path)
        if not target.is_file() or target.stat().st_size != file.size:
            return False
        with open(target, 'rb') as content:
            return file.has_content(hashlib.file_digest(content, file.new_digest))

    def _work(self) -> None:
        """What each connection does."""
        absence = FIRST_ABSENCE
        try:
            while task := self._next_stretch():
                try:
                    self._get(*task)
                    absence = FIRST_ABSENCE
                except Outdated:
                    pass
                except NotWanted:
                    self._leave_to_others(task[1], absence)
                    absence *= 2
        except Exception as error:
            with self._news:
                self._failure = self._failure or error
                self._news.notify_all()

    def _next_stretch(self) -> tuple[PartialFile, Stretch] | None:
        with self._news:
            while not self._is_over():
                for partial in self._begun:
                    if stretch := partial.take():
                        return partial, stretch
                if self._waiting:
                    file = self._waiting[0]
                    self._begun.append(PartialFile(self._place.unfinished(file), file, self._switch, self._tell))
                    self._waiting.popleft()
                else:
                    self._news.wait()  # A file that turns out to be damaged begins anew.
            return None

    def _get(self, partial: PartialFile, stretch: Stretch) -> None:
        self._receive(partial, stretch)
        if not partial.read_back():
            return
        if partial.is_right():
            partial.settle()
            with self._switch:
                patiently(lambda: partial.path.replace(self._place.finished(partial.file)))
            with self._news:
                self._begun.remove(partial)
        else:
            was_here = partial.was_here
            partial.restart(stretch)
            if not was_here:
                raise WrongContent(f'{self._repository.name}/{partial.file.path} is not what the hub has announced')
            logging.warning('%s was damaged while it lay unfinished; it is fetched anew', partial.file.path)
        with self._news:
            self._news.notify_all()

    def _receive(self, partial: PartialFile, stretch: Stretch) -> None:
        """Tries again while nothing comes: at once, and then ever later."""
        tries, waited, arrived = 0, 0.0, self._arrived
        while stretch.missing:
            missing = stretch.missing
            try:
                self._receive_rest(partial, stretch)
            except HubUnreachable as error:
                if stretch.missing < missing:
                    tries = 0
                if self._arrived > arrived:
                    waited = 0.0
                    if tries:
                        raise NotWanted from None
                    arrived = self._arrived
                if tries and waited >= self._hub.settings.patience:
                    raise
                pause = min(2.0 ** (tries - 1), 30.0) if tries else 0.0
                tries, waited = tries + 1, waited + pause
                logging.info('%s goes on at %d bytes in %d s: %s', partial.file.path, stretch.next, pause, error)
                self._switch.pause(pause)

    def _leave_to_others(self, stretch: Stretch, absence: float) -> None:
        logging.info('The hub takes fewer connections: one asks again in %d s', absence)
        with self._news:
            stretch.is_taken = False
            self._news.notify_all()
            self._news.wait_for(self._is_over, absence)

    def _receive_rest(self, partial: PartialFile, stretch: Stretch) -> None:
        file, begin, end = partial.file, stretch.next, stretch.start + stretch.size
        is_last = end == file.size
        with self._hub.open(self._repository, file.path, begin, None if is_last else end - 1) as stream:
            if stream.total not in (None, file.size):
                raise WrongContent(f'{file.path} has {stream.total} bytes, but the hub has announced {file.size}')
            if stream.start != begin:
                # This server only sends whole files.
                if partial.times_in_one == MOST_TIMES_IN_ONE:
                    raise WrongContent(f'{file.path} only comes in one piece, and the connection breaks each time')
                partial.restart(stretch, in_one=True)
                raise Outdated
            for piece in stream.pieces():
                if is_last and len(piece) > stretch.missing:
                    partial.restart(stretch)
                    raise WrongContent(f'{file.path} is larger than the hub has announced')
                partial.append(stretch, piece[: stretch.missing])
                self._arrived += len(piece)
                if not (stretch.missing or is_last):
                    return
        if stretch.missing:
            raise HubUnreachable('The connection ended early')
