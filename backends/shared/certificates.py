"""The certificates that this machine trusts, also those that a company's network has put there."""

import ssl
from functools import cache

from truststore import SSLContext


@cache
def certificates() -> ssl.SSLContext:
    return SSLContext(ssl.PROTOCOL_TLS_CLIENT)
