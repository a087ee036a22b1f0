"""Serves the page on the home network. Whatever somebody said or was sent goes only to who has signed in."""

import gzip
import json
import os
import re
from collections.abc import Callable
from functools import cache
from hashlib import sha256
from http.server import BaseHTTPRequestHandler
from pathlib import Path
from socket import SHUT_RDWR, socket
from socketserver import ThreadingTCPServer
from typing import Any, NamedTuple
from urllib.parse import parse_qs, urlsplit

from lan.log import Log
from lan.signin import VALID_SECONDS, SignIn

PAGE = Path(__file__).parent / 'page'
TYPES = {
    '.html': 'text/html; charset=utf-8',
    '.css': 'text/css; charset=utf-8',
    '.js': 'text/javascript; charset=utf-8',
    '.svg': 'image/svg+xml',
    '.woff2': 'font/woff2',
}
POLICY = (
    "default-src 'none'; script-src 'self'; style-src 'self'; font-src 'self'; connect-src 'self'; "
    "img-src 'self' blob:; media-src 'self' blob:; form-action 'self'; base-uri 'none'; frame-ancestors 'none'"
)
LARGEST_MESSAGE = 30_000_000
LARGEST_SIGN_IN = 10_000
# A browser opens up to six. Without a limit any device in the network could take every file and socket of this process.
MOST_CONNECTIONS = 200
SIGN_OF_LIFE = 15
COOKIE = 'zembrix-home-agent'
# What a browser would run as a page of this address is only ever saved.
SHOWN_MEDIA = re.compile(r'^(image/(png|jpeg|webp|gif)|video/(mp4|webm)|audio/[\w.+-]+)$')


class NobodyListens(Exception):
    """The Home Agent is switched off, and whoever writes should know."""


class Site(ThreadingTCPServer):
    allow_reuse_address = os.name == 'posix'
    daemon_threads = True
    request_queue_size = 64

    def __init__(self, address: tuple[str, int], sign_in: SignIn, log: Log, on_message: Callable[[Any], None]) -> None:
        super().__init__(address, Handler)
        self.sign_in = sign_in
        self.log = log
        self.on_message = on_message
        self._connections: set[socket] = set()

    def end(self) -> None:
        """Also for browsers whose connection stays open: they may know an old password."""
        self.shutdown()
        self.server_close()
        for connection in list(self._connections):
            try:
                connection.shutdown(SHUT_RDWR)
            except OSError:
                pass

    def process_request(self, request: socket, client_address: object) -> None:
        if len(self._connections) >= MOST_CONNECTIONS:
            return self.shutdown_request(request)
        self._connections.add(request)
        super().process_request(request, client_address)

    def shutdown_request(self, request: socket) -> None:
        self._connections.discard(request)
        super().shutdown_request(request)

    def handle_error(self, request: object, client_address: object) -> None:
        """Phones go away in the middle of everything."""


class Handler(BaseHTTPRequestHandler):
    server: Site
    protocol_version = 'HTTP/1.1'
    disable_nagle_algorithm = True
    timeout = 60

    def do_GET(self) -> None:
        path = urlsplit(self.path).path
        file = page_files().get('/index.html' if path == '/' else path)
        if file:
            return self._send_file(file)
        if not self._is_signed_in():
            return self._send(401)
        if path == '/events':
            return self._stream()
        media = self.server.log.media(path.removeprefix('/media/')) if path.startswith('/media/') else None
        if media:
            return self._send_media(*media)
        self._send(204 if path == '/session' else 404)

    def do_POST(self) -> None:
        path = urlsplit(self.path).path
        length = int(self.headers.get('Content-Length') or 0)
        # A form of another site can't send this type.
        is_json = self.headers.get('Content-Type', '').startswith('application/json')
        may_send = path == '/sign-in' or self._is_signed_in()
        largest = LARGEST_SIGN_IN if path == '/sign-in' else LARGEST_MESSAGE
        # One below zero would be read without an end.
        if not may_send or not is_json or not 0 <= length <= largest:
            self.close_connection = True  # What it sends isn't read.
            return self._send(413 if may_send and is_json else 401)
        try:
            content = json.loads(self.rfile.read(length))
            if path == '/sign-in':
                return self._sign_in(str(content['password']))
            if path == '/messages':
                self.server.on_message(content)
                return self._send(204)
        except NobodyListens:
            return self._send(503)
        except (ValueError, KeyError, TypeError, AttributeError):
            return self._send(400)
        self._send(404)

    def log_message(self, format: str, *args: object) -> None:
        """Who reads what on the page is nobody's business."""

    def _is_signed_in(self) -> bool:
        # Other programs on this computer leave cookies of any form, which the library's reader gives up at.
        cookies = (cookie.strip().partition('=') for cookie in self.headers.get('Cookie', '').split(';'))
        return any(name == COOKIE and self.server.sign_in.accepts(value) for name, _, value in cookies)

    def _sign_in(self, password: str) -> None:
        address = self.client_address[0]
        if seconds := self.server.sign_in.seconds_to_wait(address):
            return self._send(429, {'Retry-After': str(seconds)})
        if not self.server.sign_in.is_password(password, address):
            return self._send(403)
        ticket = self.server.sign_in.ticket()
        self._send(204, {'Set-Cookie': f'{COOKIE}={ticket}; Path=/; Max-Age={VALID_SECONDS}; HttpOnly; SameSite=Strict'})

    def _stream(self) -> None:
        self.close_connection = True
        self._head(200, {'Content-Type': 'text/event-stream', 'Connection': 'close'})
        # Another run knows nothing of what the last one was saying.
        start = json.dumps({'type': 'run', 'run': self.server.log.run})
        self.wfile.write(f'retry: 1500\ndata: {start}\n\n'.encode())
        after = parse_qs(urlsplit(self.path).query).get('after', [''])[0]
        for news in self.server.log.follow(after, SIGN_OF_LIFE):
            number, event = news or ('', {'type': 'alive'})
            head = f'id: {number}\n' if number else ''
            self.wfile.write(f'{head}data: {json.dumps(event)}\n\n'.encode())

    def _send_file(self, file: 'PageFile') -> None:
        if self.headers.get('If-None-Match') == file.tag:
            return self._send(304)
        is_small = file.packed and 'gzip' in self.headers.get('Accept-Encoding', '')
        headers = {'Content-Type': file.type, 'ETag': file.tag, 'Content-Security-Policy': POLICY}
        # Letters never change; everything else is asked for again, which costs no more than the question.
        headers['Cache-Control'] = 'max-age=31536000, immutable' if file.type == 'font/woff2' else 'no-cache'
        if is_small:
            headers['Content-Encoding'] = 'gzip'
        self._send(200, headers, file.packed if is_small else file.content)

    def _send_media(self, mime: str, content: bytes) -> None:
        """Some phones play only what they can fetch in pieces."""
        headers = {'Content-Type': mime, 'Accept-Ranges': 'bytes', 'Cache-Control': 'private, max-age=31536000'}
        if not SHOWN_MEDIA.match(mime):
            headers |= {'Content-Type': 'application/octet-stream', 'Content-Disposition': 'attachment'}
        wanted = re.fullmatch(r'bytes=(\d*)-(\d*)', self.headers.get('Range', ''))
        if not wanted or not (wanted[1] or wanted[2]):
            return self._send(200, headers, content)
        size = len(content)
        first = int(wanted[1]) if wanted[1] else max(0, size - int(wanted[2]))
        last = min(int(wanted[2]), size - 1) if wanted[1] and wanted[2] else size - 1
        if first > last:
            return self._send(416, {'Content-Range': f'bytes */{size}'})
        headers['Content-Range'] = f'bytes {first}-{last}/{size}'
        self._send(206, headers, content[first : last + 1])

    def _send(self, status: int, headers: dict[str, str] | None = None, content: bytes = b'') -> None:
        has_length = status not in (204, 304)
        self._head(status, {**(headers or {}), **({'Content-Length': str(len(content))} if has_length else {})})
        self.wfile.write(content)

    def _head(self, status: int, headers: dict[str, str]) -> None:
        self.send_response_only(status)
        for name, value in {'Cache-Control': 'no-store', 'X-Content-Type-Options': 'nosniff', **headers}.items():
            self.send_header(name, value)
        self.end_headers()


class PageFile(NamedTuple):
    content: bytes
    packed: bytes
    type: str
    tag: str


@cache
def page_files() -> dict[str, PageFile]:
    return {f'/{path.name}': _read(path) for path in PAGE.iterdir() if path.suffix in TYPES}


def _read(path: Path) -> PageFile:
    content = path.read_bytes()
    packed = b'' if path.suffix == '.woff2' else gzip.compress(content, mtime=0)
    return PageFile(content, packed, TYPES[path.suffix], f'"{sha256(content).hexdigest()[:16]}"')
