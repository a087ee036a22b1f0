"""The model hub, or a mirror of it: which files a repository has, who may read them, and the files themselves."""

import hashlib
import json
from collections import defaultdict
from collections.abc import Iterator
from dataclasses import dataclass
from threading import Lock
from typing import Any
from urllib.parse import quote

from internet import Stream, open_stream, origin

# Several times the longest list of files that any repository has.
LONGEST_LISTING = 64 * 1024 * 1024


@dataclass(frozen=True)
class HubSettings:
    address: str
    silence: float
    """After how many seconds without an answer a connection counts as broken."""
    patience: float
    """How many seconds a download waits, in all, for a hub that has gone."""


class HubUnreachable(Exception):
    """The hub didn't answer, or not as a hub does. It may later.

    The window says the ones that have a code in the user's language.
    """

    def __init__(self, message: str, code: str | None = None, **values: str) -> None:
        super().__init__(message)
        self.coded = {'code': code, 'values': values} if code else None


class NotOnHub(Exception):
    """The hub has no such thing, or none that this user may read; it doesn't always tell the two apart."""


class WrongContent(Exception):
    """What the hub sent isn't what it had announced."""


@dataclass(frozen=True)
class HubFile:
    path: str
    size: int
    content_id: str | None
    """A large file's SHA-256, a small one's git object id. Some mirrors give neither."""

    def new_digest(self) -> 'hashlib._Hash':
        if self.content_id and len(self.content_id) == 40:
            return hashlib.sha1(b'blob %d\0' % self.size, usedforsecurity=False)
        return hashlib.sha256()

    def has_content(self, digest: 'hashlib._Hash') -> bool:
        return self.content_id in (None, digest.hexdigest())


@dataclass(frozen=True)
class Repository:
    name: str
    revision: str
    gated: bool
    files: dict[str, dict[str, Any]]
    """What the hub says about each file, by its path."""


class HubStream:
    """A file of the hub on its way. It may begin before the place that was asked for."""

    def __init__(self, response: Stream) -> None:
        self._response = response
        self.start = 0
        total = response.headers.get('Content-Length', '')
        if response.status == 206:
            # Such as "bytes 100-199/200", where the total can also be "*".
            span, _, total = response.headers.get('Content-Range', '').removeprefix('bytes ').partition('/')
            first = span.partition('-')[0]
            self.start = int(first) if first.isdecimal() else 0
        self.total = int(total) if total.isdecimal() else None

    def __enter__(self) -> 'HubStream':
        return self

    def __exit__(self, *_: object) -> None:
        self._response.close()

    def pieces(self) -> Iterator[bytes]:
        """Ends where the connection does, which may be too early."""
        try:
            while piece := self._response.read():
                yield piece
        except OSError as error:
            raise HubUnreachable(f'The connection broke: {error}') from error


class Hub:
    """The hub as the owner of one token sees it, for the time of one request."""

    def __init__(self, settings: HubSettings, token: str | None = None) -> None:
        self.settings = settings
        self._address = settings.address.rstrip('/')
        self._token = token if token and token.isascii() and token.isprintable() else None
        self._repositories: dict[str, Repository] = {}
        self._asking: defaultdict[str, Lock] = defaultdict(Lock)

    def repository(self, name: str) -> Repository:
        """Asks only once, also for several threads that ask at the same time."""
        with self._asking[name]:
            if name not in self._repositories:
                self._repositories[name] = self._ask_for_repository(name)
            return self._repositories[name]

    def _ask_for_repository(self, name: str) -> Repository:
        with HubStream(self._get(f'/api/models/{quote(name)}/revision/main?blobs=true')) as stream:
            try:
                listing = bytearray()
                for piece in stream.pieces():
                    listing += piece
                    if len(listing) > LONGEST_LISTING:
                        raise ValueError('The list of files has no end')
                answer = json.loads(listing)
                files = {entry['rfilename']: entry for entry in answer['siblings']}
                return Repository(name, answer.get('sha') or 'main', bool(answer.get('gated')), files)
            except (ValueError, LookupError, TypeError, AttributeError) as error:
                raise HubUnreachable(f'{self._address} answers, but not as a model hub does') from error

    def file(self, repository: Repository, path: str) -> HubFile:
        entry = repository.files[path]
        size = entry.get('size')
        if size is None:
            with self.open(repository, path, last=0) as stream:
                size = stream.total
        if size is None:
            raise HubUnreachable(f'{self._address} does not say how large {repository.name}/{path} is')
        return HubFile(path, size, (entry.get('lfs') or {}).get('sha256') or entry.get('blobId'))

    def can_read(self, repository: Repository, path: str) -> bool:
        try:
            with self.open(repository, path, last=0):
                return True
        except NotOnHub:
            return False

    def open(self, repository: Repository, path: str, start: int = 0, last: int | None = None) -> HubStream:
        span = {'Range': f'bytes={start}-{"" if last is None else last}'} if start or last is not None else {}
        folder = f'/{quote(repository.name)}/resolve/{quote(repository.revision)}'
        return HubStream(self._get(f'{folder}/{quote(path)}', span))

    def _get(self, path: str, headers: dict[str, str] | None = None) -> Stream:
        url = self._address + path
        token = {'Authorization': f'Bearer {self._token}'} if self._token else {}
        try:
            response = open_stream(url, {'User-Agent': 'Zembrix', **token, **(headers or {})}, self.settings.silence)
        except OSError as error:
            message = f'{self._address} did not answer: {error}'
            raise HubUnreachable(message, 'server/unreachable', server=self._address, reason=str(error)) from error
        host = origin(response.url)[1] or ''
        if response.status >= 300:
            response.close()
            if response.status == 401 and self._token:
                # An expired token is refused even where none is needed.
                return Hub(self.settings)._get(path, headers)
            if response.status == 416:
                raise WrongContent(f'{url} is smaller than the hub has announced')
            if response.status in (401, 403, 404, 410) and origin(response.url) == origin(url):
                raise NotOnHub(f'The hub does not have {url}, or asks for permission')
            message = f'{host} answered with status {response.status}'
            raise HubUnreachable(message, 'hub/status', server=host, status=str(response.status))
        if response.headers.get('Content-Type', '').startswith('text/html') and not path.endswith('.html'):
            # Of a proxy, or of a network that wants a sign-in. Taken for a file, it would replace what is here of it.
            response.close()
            message = f'{host} answered with a web page. Does your network ask for a sign-in?'
            raise HubUnreachable(message, 'hub/sign-in', server=host)
        return response
