"""Requests to other computers, by way of this machine's proxy and with its certificates, for threads that wait for them."""

import ctypes
import sys
from asyncio import Semaphore, create_task, run_coroutine_threadsafe, to_thread
from collections.abc import Iterator, Mapping
from concurrent.futures import Future
from contextlib import contextmanager
from email.utils import parsedate_to_datetime
from os import strerror
from queue import SimpleQueue
from ssl import SSLError
from string import punctuation
from time import time
from typing import NamedTuple
from urllib.parse import quote, urljoin, urlsplit
from urllib.request import getproxies, proxy_bypass

from aiohttp import ClientConnectorError, ClientError, ClientHttpProxyError, ClientSession, ClientTimeout, TCPConnector
from aiohttp import ClientResponse, ConnectionTimeoutError
from yarl import URL

from certificates import certificates
from event_loop import event_loop, wait_for

MOST_REDIRECTS = 10
PIECES_AHEAD = 4


class NotSent(OSError):
    """The request didn't get there, so it can be sent again without anything happening twice."""


class NoAnswer(OSError):
    """The request was sent, and nobody knows whether it had an effect."""


class Reply(NamedTuple):
    status: int
    headers: Mapping[str, str]
    body: bytes

    @property
    def clock_ahead(self) -> float:
        """How far the other clock is ahead of this computer's, in seconds."""
        date = self.headers.get('Date')
        return parsedate_to_datetime(date).timestamp() - time() if date else 0.0


class Stream:
    """An answer whose body is still on its way.

    The event loop takes in what comes a few pieces ahead: what nobody has taken yet is lost when the connection breaks.
    """

    def __init__(self, session: ClientSession, answer: ClientResponse) -> None:
        self.status = answer.status
        self.headers = answer.headers
        self.url = str(answer.url)
        self._session = session
        self._answer = answer
        self._pieces = SimpleQueue[bytes | Exception]()
        self._room = Semaphore(PIECES_AHEAD)
        self._receiving = create_task(self._receive())

    def read(self) -> bytes:
        """The next piece. An empty one is the end."""
        piece = self._pieces.get()
        event_loop().call_soon_threadsafe(self._room.release)
        if isinstance(piece, bytes):
            return piece
        with _failures():
            raise piece

    def close(self) -> None:
        wait_for(self._close())

    async def _receive(self) -> None:
        try:
            while piece := await self._answer.content.readany():
                self._pieces.put(piece)
                await self._room.acquire()
            self._pieces.put(b'')
        except Exception as error:
            self._pieces.put(error)

    async def _close(self) -> None:
        self._receiving.cancel()
        self._answer.close()
        await self._session.close()


def open_stream(url: str, headers: Mapping[str, str], silence: float) -> Stream:
    """Follows redirects, and shows a token to nobody but the host that it was meant for.

    `silence` is after how many seconds without an answer the connection counts as broken.
    """
    with _failures():
        return wait_for(_open_stream(url, headers, silence))


def origin(url: str) -> tuple[str, str | None, int]:
    parts = urlsplit(url)
    return parts.scheme, parts.hostname, parts.port or (443 if parts.scheme == 'https' else 80)


async def _open_stream(url: str, headers: Mapping[str, str], silence: float) -> Stream:
    sent = {'Accept-Encoding': 'identity', **headers}
    for _ in range(MOST_REDIRECTS):
        session = await new_session(url, silence, silence)
        try:
            # An address with a signature is valid only to the letter.
            answer = await session.get(URL(url, encoded=True), headers=sent, allow_redirects=False)
        except BaseException:
            await session.close()
            raise
        target = answer.headers.get('Location')
        if not target or answer.status not in (301, 302, 303, 307, 308):
            return Stream(session, answer)
        await session.close()
        target = urljoin(url, quote(target, safe=punctuation, errors='surrogateescape'))
        if origin(target) != origin(url):
            sent.pop('Authorization', None)
        url = target
    raise ValueError('Too many redirects')


def request(method: str, url: str, headers: Mapping[str, str], body: bytes | None = None, timeout: float = 60) -> Reply:
    return begin_request(method, url, headers, body, timeout).result()


def begin_request(
    method: str, url: str, headers: Mapping[str, str], body: bytes | None = None, timeout: float = 60
) -> 'Future[Reply]':
    """Can be cancelled while it waits."""
    return run_coroutine_threadsafe(_request(method, url, headers, body, timeout), event_loop())


async def new_session(url: str, step: float, silence: float) -> ClientSession:
    """For this address and its host.

    `step` is how many seconds each step to a connection may take, and `silence` how long nothing may come over it.
    """
    # There are three: to the proxy, through it to the host, and to the host's certificate.
    timeout = ClientTimeout(total=None, connect=3 * step, sock_connect=step, sock_read=silence)
    # Windows asks for the host's other names first.
    proxy = await to_thread(_proxy_for, url)
    return ClientSession(connector=TCPConnector(ssl=certificates()), timeout=timeout, proxy=proxy, auto_decompress=False)


def _proxy_for(url: str) -> str | None:
    """The library's own reader takes no proxy without "http://", and sends the passwords along that Git keeps in .netrc."""
    parts = urlsplit(url)
    # A proxy can't reach this computer.
    if parts.hostname in (None, 'localhost', '127.0.0.1', '::1') or proxy_bypass(parts.hostname):
        return None
    proxies = getproxies()
    # The application takes the only one that is named for everything, too.
    address = proxies.get(parts.scheme) or proxies.get('http')
    return f'http://{address}' if address and '://' not in address else address


async def _request(method: str, url: str, headers: Mapping[str, str], body: bytes | None, timeout: float) -> Reply:
    """`timeout` is the longest silence."""
    with _failures():
        async with (
            await new_session(url, timeout, timeout) as session,
            session.request(
                method, url, headers={'Accept-Encoding': 'identity', **headers}, data=body, allow_redirects=False
            ) as answer,
        ):
            return Reply(answer.status, answer.headers, await answer.read())


@contextmanager
def _failures() -> Iterator[None]:
    try:
        yield
    except (ClientConnectorError, ClientHttpProxyError, ConnectionTimeoutError) as error:
        raise NotSent(_told(error)) from None
    except (ClientError, OSError, ValueError) as error:
        raise NoAnswer(_told(error)) from None


def _told(error: Exception) -> str:
    """Without the address, which can hold a token."""
    if isinstance(error, TimeoutError):
        return 'timed out'
    if isinstance(error, ClientHttpProxyError):
        return f'the proxy answered with status {error.status}'
    reason = getattr(error, 'certificate_error', getattr(error, 'os_error', error))
    if isinstance(reason, SSLError):
        # Its number means something else elsewhere.
        return getattr(reason, 'verify_message', None) or reason.strerror or type(error).__name__
    # Where a firewall refuses, Python's number would mean damaged data to Windows.
    number = getattr(reason, 'winerror', None) or getattr(reason, 'errno', None)
    return _meaning_of(number) if number and number > 0 else getattr(reason, 'strerror', None) or type(error).__name__


def _meaning_of(number: int) -> str:
    """Windows has numbers of its own for what goes wrong in a network."""
    return ctypes.FormatError(number) if sys.platform == 'win32' else strerror(number)
