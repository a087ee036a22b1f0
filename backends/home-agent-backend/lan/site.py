"""Serves the page on the home network. Whatever somebody said or was sent goes only to who has signed in."""

import gzip
import json
import re
from collections.abc import Callable, Generator
from dataclasses import replace
from functools import cache
from hashlib import sha256
from pathlib import Path
from typing import Any, NamedTuple

from lan.log import Log
from lan.signin import VALID_SECONDS, SignIn
from web_server import Call, Response, TooLarge, WebServer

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
# A browser opens up to six. Without limits any device in the network could take every connection, and keep others out.
MOST_CONNECTIONS = 400
MOST_OF_ONE_DEVICE = 40
# In seconds, without a request.
LONGEST_PAUSE = 5
SIGN_OF_LIFE = 15
COOKIE = 'zembrix-home-agent'
# What a browser would run as a page of this address is only ever saved.
SHOWN_MEDIA = re.compile(r'^(image/(png|jpeg|webp|gif)|video/(mp4|webm)|audio/[\w.+-]+)$')


class NobodyListens(Exception):
    """The Home Agent is switched off, and whoever writes should know."""


class Site:
    def __init__(self, address: tuple[str, int], sign_in: SignIn, log: Log, on_message: Callable[[Any], None]) -> None:
        self._sign_in = sign_in
        self._log = log
        self._on_message = on_message
        self._server = WebServer(
            address,
            self._answer,
            longest_pause=LONGEST_PAUSE,
            most_connections=MOST_CONNECTIONS,
            most_of_one_caller=MOST_OF_ONE_DEVICE,
        )

    def end(self) -> None:
        """Also for browsers whose connection stays open: they may know an old password."""
        self._server.end()

    def _answer(self, call: Call) -> Response:
        answer = self._take(call) if call.method == 'POST' else self._show(call)
        return replace(answer, headers={'Cache-Control': 'no-store', 'X-Content-Type-Options': 'nosniff', **answer.headers})

    def _show(self, call: Call) -> Response:
        file = page_files().get('/index.html' if call.path == '/' else call.path)
        if file:
            return _file(call, file)
        if not self._is_signed_in(call):
            return Response(401)
        if call.path == '/events':
            return Response(content=self._events(call), headers={'Content-Type': 'text/event-stream'})
        media = self._log.media(call.path.removeprefix('/media/')) if call.path.startswith('/media/') else None
        if media:
            return _media(call, *media)
        return Response(204 if call.path == '/session' else 404)

    def _take(self, call: Call) -> Response:
        is_sign_in = call.path == '/sign-in'
        # What a stranger sends isn't kept. A form of another site can't send this type.
        if not (is_sign_in or self._is_signed_in(call)) or not call.content_type.startswith('application/json'):
            return Response(401)
        try:
            content = json.loads(call.read(LARGEST_SIGN_IN if is_sign_in else LARGEST_MESSAGE))
            if is_sign_in:
                return self._let_in(str(content['password']), call.caller)
            if call.path == '/messages':
                self._on_message(content)
                return Response(204)
        except TooLarge:
            return Response(413)
        except NobodyListens:
            return Response(503)
        except (ValueError, KeyError, TypeError, AttributeError):
            return Response(400)
        return Response(404)

    def _is_signed_in(self, call: Call) -> bool:
        # Other programs on this computer leave cookies of any form, which the library's reader gives up at.
        cookies = (cookie.strip().partition('=') for cookie in call.headers.get('Cookie', '').split(';'))
        return any(name == COOKIE and self._sign_in.accepts(value) for name, _, value in cookies)

    def _let_in(self, password: str, address: str) -> Response:
        if seconds := self._sign_in.seconds_to_wait(address):
            return Response(429, headers={'Retry-After': str(seconds)})
        if not self._sign_in.is_password(password, address):
            return Response(403)
        cookie = f'{COOKIE}={self._sign_in.ticket()}; Path=/; Max-Age={VALID_SECONDS}; HttpOnly; SameSite=Strict'
        return Response(204, headers={'Set-Cookie': cookie})

    def _events(self, call: Call) -> Generator[bytes, None, None]:
        # Another run knows nothing of what the last one was saying.
        start = json.dumps({'type': 'run', 'run': self._log.run})
        yield f'retry: 1500\ndata: {start}\n\n'.encode()
        for news in self._log.follow(call.query.get('after', [''])[0], SIGN_OF_LIFE):
            number, event = news or ('', {'type': 'alive'})
            head = f'id: {number}\n' if number else ''
            yield f'{head}data: {json.dumps(event)}\n\n'.encode()


def _file(call: Call, file: 'PageFile') -> Response:
    if call.headers.get('If-None-Match') == file.tag:
        return Response(304)
    headers = {'Content-Type': file.type, 'ETag': file.tag, 'Content-Security-Policy': POLICY}
    # Letters never change; everything else is asked for again, which costs no more than the question.
    headers['Cache-Control'] = 'max-age=31536000, immutable' if file.type == 'font/woff2' else 'no-cache'
    if file.packed and 'gzip' in call.headers.get('Accept-Encoding', ''):
        return Response(content=file.packed, headers={**headers, 'Content-Encoding': 'gzip'})
    return Response(content=file.content, headers=headers)


def _media(call: Call, mime: str, content: bytes) -> Response:
    """Some phones play only what they can fetch in pieces."""
    headers = {'Content-Type': mime, 'Accept-Ranges': 'bytes', 'Cache-Control': 'private, max-age=31536000'}
    if not SHOWN_MEDIA.match(mime):
        headers |= {'Content-Type': 'application/octet-stream', 'Content-Disposition': 'attachment'}
    wanted = re.fullmatch(r'bytes=(\d*)-(\d*)', call.headers.get('Range', ''))
    if not wanted or not (wanted[1] or wanted[2]):
        return Response(content=content, headers=headers)
    size = len(content)
    first = int(wanted[1]) if wanted[1] else max(0, size - int(wanted[2]))
    last = min(int(wanted[2]), size - 1) if wanted[1] and wanted[2] else size - 1
    if first > last:
        return Response(416, headers={'Content-Range': f'bytes */{size}'})
    headers['Content-Range'] = f'bytes {first}-{last}/{size}'
    return Response(206, content[first : last + 1], headers)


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
