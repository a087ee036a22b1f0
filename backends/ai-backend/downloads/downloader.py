"""Downloads models, for one request at a time, and tells the caller how it goes."""

import errno
import logging
from collections.abc import Iterator
from queue import Empty, SimpleQueue
from threading import Lock, Thread
from time import monotonic

from downloads.disk_space import NotEnoughSpace, require_space
from downloads.fetching import Fetcher
from downloads.progress import Progress, size_text
from downloads.stop_switch import Stopped, StopSwitch
from hub import Hub, HubUnreachable, NotOnHub, WrongContent
from hub_models import HubModel
from model_place import ModelPlace
from models import BadName, Model

Record = dict[str, object]

REPORT_EVERY = 0.1
SIGN_OF_LIFE_EVERY = 1.0


class Download:
    """Fetches models one after another, in a thread of its own."""

    def __init__(self, hub: Hub, models: list[Model]) -> None:
        self._hub = hub
        self._models = models
        self._switch = StopSwitch()
        self._news: SimpleQueue[Record | None] = SimpleQueue()
        self._progress: Progress | None = None
        Thread(target=self._run, daemon=True).start()

    def stop(self) -> None:
        """Ends the records at once. When it returns, nothing is written to the disk any more."""
        self._switch.stop()
        self._news.put(None)

    def records(self) -> Iterator[Record]:
        """What the caller should know, until the end.

        A sign of life comes when there is nothing to say: writing it shows whether the caller is still there.
        """
        last = monotonic()
        while True:
            try:
                record = self._news.get(timeout=REPORT_EVERY)
                if record is None:
                    return
            except Empty:
                record = self._progress.report() if self._progress else None
                if not record and monotonic() - last < SIGN_OF_LIFE_EVERY:
                    continue
            last = monotonic()
            yield record or {'type': 'alive'}

    def _run(self) -> None:
        try:
            self._fetch_models()
            self._news.put({'type': 'allComplete'})
        except Stopped:
            logging.info('The download was stopped')
        except Exception as error:
            self._news.put(_failure(error))
        finally:
            # Some of its connections may not know yet that it is over.
            self._switch.stop()
            self._news.put(None)

    def _fetch_models(self) -> None:
        wanted = [(ModelPlace(model), HubModel(self._hub, model)) for model in self._models]
        require_space((place.folder, place.bytes_missing(found.files)) for place, found in wanted)
        for place, found in wanted:
            logging.info('Downloading %s', found.model.repo_id)
            try:
                self._fetch_model(place, found)
            except OSError as error:
                if error.errno in (errno.ENOSPC, errno.EDQUOT):
                    raise NotEnoughSpace(place.folder, place.bytes_missing(found.files)) from error
                # A failed write doesn't tell where it failed.
                error.filename = error.filename or str(place.folder)
                raise
            self._news.put({'type': 'download_model_completed', 'repo_id': found.model.repo_id})

    def _fetch_model(self, place: ModelPlace, found: HubModel) -> None:
        progress = self._progress = Progress(found.model.repo_id, found.size)
        with self._switch:
            place.begin()
        Fetcher(self._hub, found.repository, place, self._switch, progress.count).fetch(found.files)
        with self._switch:
            place.publish(found.files)
        self._progress = None


class Downloader:
    """Runs one download at a time: a new one ends the one before."""

    def __init__(self) -> None:
        self._lock = Lock()
        self._current: Download | None = None

    def start(self, hub: Hub, models: list[Model]) -> Download:
        with self._lock:
            if self._current:
                self._current.stop()
            self._current = Download(hub, models)
            return self._current

    def stop(self) -> None:
        with self._lock:
            if self._current:
                self._current.stop()
                self._current = None


def _failure(error: Exception) -> Record:
    record: Record = {'type': 'error', 'err_type': 'runtime_error', 'message': str(error)}
    match error:
        case NotEnoughSpace():
            space = {'requires_space': size_text(error.needed), 'free_space': size_text(error.free)}
            record |= {'err_type': 'not_enough_disk_space', **space}
        case NotOnHub():
            record['err_type'] = 'repositories_not_found'
        case HubUnreachable():
            record |= {'err_type': 'download_exception', 'coded': error.coded}
        case WrongContent():
            record['err_type'] = 'download_exception'
        case OSError(strerror=str() as reason, filename=str() as place):
            record['message'] = f'{reason}: {place}'
        case BadName() | OSError():
            pass
        case _:
            logging.error('The download failed', exc_info=error)
            return record
    logging.warning('The download failed: %s', error)
    return record
