"""Requests to other computers, by way of this machine's proxy and with its certificates, for threads that wait for them."""

from asyncio import run_coroutine_threadsafe
from collections.abc import Mapping
from concurrent.futures import Future
from email.utils import parsedate_to_datetime
from time import time
from typing import NamedTuple
from urllib.parse import urlsplit

from aiohttp import ClientConnectorError, ClientError, ClientHttpProxyError, ClientSession, ClientTimeout, TCPConnector
from aiohttp import ConnectionTimeoutError

from certificates import certificates
from event_loop import event_loop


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


def request(method: str, url: str, headers: Mapping[str, str], body: bytes | None = None, timeout: float = 60) -> Reply:
    return begin_request(method, url, headers, body, timeout).result()


def begin_request(
    method: str, url: str, headers: Mapping[str, str], body: bytes | None = None, timeout: float = 60
) -> 'Future[Reply]':
    """Can be cancelled while it waits."""
    return run_coroutine_threadsafe(_request(method, url, headers, body, timeout), event_loop())


def new_session(url: str, timeout: ClientTimeout) -> ClientSession:
    """For this address and its host. A proxy can't reach this computer."""
    is_far = urlsplit(url).hostname not in ('localhost', '127.0.0.1', '::1')
    connector = TCPConnector(ssl=certificates())
    return ClientSession(connector=connector, timeout=timeout, trust_env=is_far, auto_decompress=False)


async def _request(method: str, url: str, headers: Mapping[str, str], body: bytes | None, timeout: float) -> Reply:
    """`timeout` is the longest silence."""
    patience = ClientTimeout(total=None, sock_connect=timeout, sock_read=timeout)
    try:
        async with (
            new_session(url, patience) as session,
            session.request(
                method, url, headers={'Accept-Encoding': 'identity', **headers}, data=body, allow_redirects=False
            ) as answer,
        ):
            return Reply(answer.status, answer.headers, await answer.read())
    except (ClientConnectorError, ClientHttpProxyError, ConnectionTimeoutError) as error:
        raise NotSent(_told(error)) from None
    except (ClientError, OSError, ValueError) as error:
        raise NoAnswer(_told(error)) from None


def _told(error: Exception) -> str:
    """Without the address, which can hold a token."""
    reason = getattr(error, 'os_error', error)
    return getattr(reason, 'strerror', None) or type(error).__name__
