"""Opens web addresses with the proxies and certificates of this machine, and keeps tokens at the host they are for."""

from http.client import HTTPMessage
from typing import IO
from urllib.parse import urlsplit
from urllib.request import (
    HTTPDefaultErrorHandler,
    HTTPErrorProcessor,
    HTTPHandler,
    HTTPRedirectHandler,
    HTTPSHandler,
    OpenerDirector,
    ProxyHandler,
    Request,
    UnknownHandler,
)

from certificates import certificates


def create_opener() -> OpenerDirector:
    """An opener for the web alone: the usual one would follow a redirect to FTP as well."""
    opener = OpenerDirector()
    for handler in (
        _Proxies(),
        HTTPHandler(),
        HTTPSHandler(context=certificates()),
        _Redirects(),
        HTTPErrorProcessor(),
        HTTPDefaultErrorHandler(),
        UnknownHandler(),
    ):
        opener.add_handler(handler)
    return opener


def origin(url: str) -> tuple[str, str | None, int]:
    parts = urlsplit(url)
    return parts.scheme, parts.hostname, parts.port or (443 if parts.scheme == 'https' else 80)


class _Redirects(HTTPRedirectHandler):
    def redirect_request(
        self, req: Request, fp: IO[bytes], code: int, msg: str, headers: HTTPMessage, newurl: str
    ) -> Request | None:
        request = super().redirect_request(req, fp, code, msg, headers, newurl)
        if request:
            request.remove_header('Proxy-authorization')  # The next request may go past the proxy; else it's set again.
            if origin(newurl) != origin(req.full_url):
                request.remove_header('Authorization')
        return request


class _Proxies(ProxyHandler):
    def proxy_open(self, req: Request, proxy: str, type: str) -> object:
        """A proxy can't reach a mirror on this machine."""
        if urlsplit(req.full_url).hostname in ('localhost', '127.0.0.1', '::1'):
            return None
        return super().proxy_open(req, proxy, type)
