"""Serves the API on loopback, to callers that have the token which the application drew for this run."""

import json
import logging
import os
from collections.abc import Iterator
from hmac import compare_digest
from http.server import BaseHTTPRequestHandler
from socketserver import ThreadingTCPServer
from urllib.parse import parse_qs, urlsplit

from api import Api, BadRequest, Call, NoSuchAddress
from downloads.downloader import Download
from hub import PIECE, HubUnreachable


class Server(ThreadingTCPServer):
    """Not the library's HTTP server: that one first looks up a name for its own address, which can take seconds."""

    allow_reuse_address = os.name == 'posix'  # On Windows it would let two services share a port.
    daemon_threads = True

    def __init__(self, port: int, token: str, api: Api) -> None:
        super().__init__(('127.0.0.1', port), Handler)
        self.token = token
        self.api = api


class Handler(BaseHTTPRequestHandler):
    server: Server
    disable_nagle_algorithm = True

    def do_OPTIONS(self) -> None:
        """The browser asks before it sends the application's own header, and has no token to show yet."""
        self.send_response(204)
        self.end_headers()

    def do_GET(self) -> None:
        try:
            self._serve()
        except ConnectionError:
            pass  # The caller has gone.

    do_POST = do_GET

    def log_message(self, format: str, *args: object) -> None:
        """Single requests aren't worth a line in the application's log."""

    def _serve(self) -> None:
        url = urlsplit(self.path)
        is_known = compare_digest(self.headers.get('X-ZMBX-Auth', '').encode(), self.server.token.encode())
        # Read in any case: closing the connection before that can cost the caller the answer.
        body = b''.join(piece for piece in self._body() if is_known)
        if url.path == '/healthy':
            return self._send(200, {})
        if not is_known:
            return self._send(401, {'message': 'The loopback token is missing or outdated'})
        scheme, _, token = self.headers.get('Authorization', '').partition(' ')
        call = Call(self.command, url.path, parse_qs(url.query), body, token if scheme == 'Bearer' else None)
        try:
            answer = self.server.api.answer(call)
        except BadRequest as error:
            self._send(400, {'message': str(error)})
        except NoSuchAddress as error:
            self._send(404, {'message': str(error)})
        except HubUnreachable as error:
            self._send(503, {'message': str(error), 'coded': error.coded})
        except Exception as error:
            logging.exception('%s failed', url.path)
            self._send(500, {'message': str(error)})
        else:
            if isinstance(answer, Download):
                self._stream(answer)
            else:
                self._send(200, answer)

    def _body(self) -> Iterator[bytes]:
        """In pieces: any web page can send some, of any length, and only the application's are worth keeping."""
        left = int(self.headers.get('Content-Length') or 0)
        while left > 0 and (piece := self.rfile.read(min(left, PIECE))):
            left -= len(piece)
            yield piece

    def _send(self, status: int, answer: dict[str, object]) -> None:
        body = json.dumps(answer).encode()
        self.send_response(status)
        self.send_header('Content-Type', 'application/json')
        self.send_header('Content-Length', str(len(body)))
        self.end_headers()
        self.wfile.write(body)

    def _stream(self, download: Download) -> None:
        """Ends the download too when the caller goes away."""
        try:
            self.send_response(200)
            self.send_header('Content-Type', 'text/event-stream')
            self.end_headers()
            for record in download.records():
                self.wfile.write(b'data:' + json.dumps(record).encode() + b'\0')
        finally:
            download.stop()
