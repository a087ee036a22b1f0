"""The way to other computers: by this machine's proxy, and with its certificates."""

import ssl
from functools import cache
from urllib.parse import urlsplit

from aiohttp import ClientSession, ClientTimeout, TCPConnector
from truststore import SSLContext


def new_session(url: str, timeout: ClientTimeout) -> ClientSession:
    """For requests to the host of this address. A proxy can't reach this computer."""
    is_far = urlsplit(url).hostname not in ('localhost', '127.0.0.1', '::1')
    connector = TCPConnector(ssl=certificates())
    return ClientSession(connector=connector, timeout=timeout, trust_env=is_far, auto_decompress=False)


@cache
def certificates() -> ssl.SSLContext:
    return SSLContext(ssl.PROTOCOL_TLS_CLIENT)
