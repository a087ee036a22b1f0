"""The web server of both speech services. It listens on loopback and answers only who has the application's token.

ZMBX_LOOPBACK_TOKEN  what every request must carry
"""

import json
import logging
import os
import stat
import sys
from argparse import ArgumentParser
from collections.abc import Callable
from dataclasses import dataclass
from hmac import compare_digest
from http.server import BaseHTTPRequestHandler
from select import select
from socket import MSG_PEEK
from socketserver import ThreadingTCPServer
from threading import Thread

PIECE = 1 << 20


class Refused(Exception):
    """Told to the user as it stands."""

    def __init__(self, message: str, status: int = 400) -> None:
        super().__init__(message)
        self.status = status


class Abandoned(Exception):
    """Nobody waits for the answer any more."""


@dataclass(frozen=True)
class Call:
    address: str
    content_type: str
    body: bytes
    is_abandoned: Callable[[], bool]


Answer = dict[str, object]


def serve(purpose: str, answer: Callable[[Call], Answer]) -> None:
    """The program of a service: `python web_api.py --port 57000`. Ends with the application."""
    parser = ArgumentParser(description=purpose)
    parser.add_argument('--port', type=int, required=True)
    port = parser.parse_args().port
    token = os.environ.get('ZMBX_LOOPBACK_TOKEN')
    if not token:
        sys.exit('ZMBX_LOOPBACK_TOKEN is not set')
    # The application takes the level of a message from the first word of its line.
    logging.basicConfig(stream=sys.stdout, format='%(levelname)s %(message)s', level=logging.INFO)
    with _Server(port, token, answer) as server:
        logging.info('Serving on port %d', server.server_address[1])
        Thread(target=_end_with_application, daemon=True).start()
        server.serve_forever()


def _end_with_application() -> None:
    """The application holds the other end of the standard input, which closes even when it is killed."""
    if sys.stdin and stat.S_IFMT(os.fstat(0).st_mode) in (stat.S_IFIFO, stat.S_IFSOCK):
        sys.stdin.buffer.read()
        os._exit(0)


class _Server(ThreadingTCPServer):
    allow_reuse_address = os.name == 'posix'  # On Windows it would let two services share a port.
    daemon_threads = True

    def __init__(self, port: int, token: str, answer: Callable[[Call], Answer]) -> None:
        super().__init__(('127.0.0.1', port), _Handler)
        self.token = token
        self.answer = answer


class _Handler(BaseHTTPRequestHandler):
    server: _Server
    disable_nagle_algorithm = True

    def do_OPTIONS(self) -> None:
        """The browser asks before it sends a token, and has none to show yet."""
        self.send_response(204)
        self._end_headers()

    def do_GET(self) -> None:
        try:
            self._serve()
        except (Abandoned, ConnectionError):
            logging.info('%s: the caller has gone', self.path)

    do_POST = do_GET

    def log_message(self, format: str, *args: object) -> None:
        """Single requests aren't worth a line in the application's log."""

    def _serve(self) -> None:
        is_known = compare_digest(self._token().encode(), self.server.token.encode())
        # Read in any case: closing the connection before that can cost the caller the answer.
        body = self._read(is_known)
        if self.path == '/healthy':
            return self._send(200, {'code': 0})
        if not is_known:
            return self._fail('The loopback token is missing or outdated', 401)
        call = Call(f'{self.command} {self.path}', self.headers.get('Content-Type', ''), body, self._is_abandoned)
        try:
            answer = self.server.answer(call)
        except (Abandoned, ConnectionError):
            raise
        except Refused as error:
            self._fail(str(error), error.status)
        except Exception as error:
            logging.exception('%s failed', self.path)
            self._fail(str(error) or type(error).__name__, 500)
        else:
            self._send(200, answer)

    def _token(self) -> str:
        scheme, _, bearer = self.headers.get('Authorization', '').partition(' ')
        return self.headers.get('X-ZMBX-Auth') or (bearer if scheme == 'Bearer' else '')

    def _read(self, is_wanted: bool) -> bytes:
        """In pieces: any web page can send some, of any length, and only the application's are worth keeping."""
        left = int(self.headers.get('Content-Length') or 0)
        kept = bytearray()
        while left > 0 and (piece := self.rfile.read(min(left, PIECE))):
            left -= len(piece)
            if is_wanted:
                kept += piece
        return bytes(kept)

    def _is_abandoned(self) -> bool:
        """A caller that gives up closes the connection, which then can be read to its end."""
        try:
            readable, _, _ = select([self.connection], [], [], 0)
            return bool(readable) and not self.connection.recv(1, MSG_PEEK)
        except OSError:
            return True

    def _fail(self, message: str, status: int) -> None:
        """In the forms of both services' callers."""
        self._send(status, {'code': status, 'message': message, 'error': {'message': message}})

    def _send(self, status: int, answer: Answer) -> None:
        body = json.dumps(answer).encode()
        self.send_response(status)
        self.send_header('Content-Type', 'application/json')
        self.send_header('Content-Length', str(len(body)))
        self._end_headers()
        self.wfile.write(body)

    def _end_headers(self) -> None:
        """A page that isn't the application's may read the refusal, and nothing else."""
        self.send_header('Access-Control-Allow-Origin', '*')
        self.send_header('Access-Control-Allow-Headers', 'Authorization, Content-Type, X-ZMBX-Auth')
        self.end_headers()
