"""Calls to the services on the internet, by way of this machine's proxy, with its certificates."""

import ssl
from email.utils import parsedate_to_datetime
from functools import cache
from http.client import HTTPConnection, HTTPException, HTTPMessage, HTTPSConnection
from pathlib import Path
from time import time
from typing import NamedTuple
from urllib.parse import unquote, urlsplit
from urllib.request import getproxies, proxy_bypass
from base64 import b64encode

# Where Linux distributions keep their certificates. A Python that was built elsewhere doesn't know.
CERTIFICATES = ('/etc/ssl/certs/ca-certificates.crt', '/etc/pki/tls/certs/ca-bundle.crt', '/etc/ssl/ca-bundle.pem')


class NotSent(OSError):
    """The request didn't get there, so it can be sent again without anything happening twice."""


class NoAnswer(OSError):
    """The request was sent, and nobody knows whether it had an effect."""


class Answer(NamedTuple):
    status: int
    headers: HTTPMessage
    body: bytes

    @property
    def clock_ahead(self) -> float:
        """How far the other clock is ahead of this computer's, in seconds."""
        date = self.headers.get('Date')
        return parsedate_to_datetime(date).timestamp() - time() if date else 0.0


def connect(url: str, timeout: float) -> HTTPConnection:
    """An open connection to the address's host. Whoever gets it closes it."""
    parts = urlsplit(url)
    host, is_secure = parts.hostname or '', parts.scheme in ('https', 'wss')
    port = parts.port or (443 if is_secure else 80)
    proxy = None if host in ('localhost', '127.0.0.1') or proxy_bypass(host) else getproxies().get('https')
    through = urlsplit(proxy if '://' in proxy else f'http://{proxy}') if proxy and is_secure else None
    near, near_port = (through.hostname or '', through.port or 80) if through else (host, port)
    connection = (
        HTTPSConnection(near, near_port, timeout=timeout, context=_tls_context())
        if is_secure
        else HTTPConnection(near, near_port, timeout=timeout)
    )
    if through:
        login = f'{unquote(through.username)}:{unquote(through.password or "")}' if through.username else ''
        headers = {'Proxy-Authorization': f'Basic {b64encode(login.encode()).decode()}'} if login else {}
        connection.set_tunnel(host, port, headers)
    try:
        connection.connect()
    except (OSError, HTTPException) as error:
        connection.close()
        raise NotSent(str(error)) from error
    return connection


def path_of(url: str) -> str:
    parts = urlsplit(url)
    return (parts.path or '/') + (f'?{parts.query}' if parts.query else '')


def request(
    method: str, url: str, headers: dict[str, str], body: bytes | None = None, timeout: float = 60
) -> Answer:
    connection = connect(url, timeout)
    try:
        return exchange(connection, method, url, headers, body)
    finally:
        connection.close()


def exchange(
    connection: HTTPConnection, method: str, url: str, headers: dict[str, str], body: bytes | None = None
) -> Answer:
    try:
        connection.request(method, path_of(url), body, headers)
        response = connection.getresponse()
        return Answer(response.status, response.headers, response.read())
    except (OSError, HTTPException, AttributeError, ValueError) as error:  # The last two: closed by somebody else.
        raise NoAnswer(str(error) or type(error).__name__) from error


@cache
def _tls_context() -> ssl.SSLContext:
    context = ssl.create_default_context()
    if not ssl.get_default_verify_paths().cafile:
        for bundle in filter(Path.exists, map(Path, CERTIFICATES)):
            context.load_verify_locations(bundle)
            break
    return context
