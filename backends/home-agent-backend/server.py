"""Serves the application on loopback: only who has the token that the application drew for this run gets an answer."""

import json
import logging
import os
import re
from hmac import compare_digest
from http.server import BaseHTTPRequestHandler
from socketserver import ThreadingTCPServer
from urllib.parse import urlsplit

from channel import Channel, Refused
from relay import Relay, has_left

ACTIONS = {
    'reply', 'update', 'photo', 'video', 'voice', 'document', 'typing', 'keyboard', 'editMessage', 'history', 'post',
}  # fmt: skip
LONGEST_WAIT = 60


class Server(ThreadingTCPServer):
    """Not the library's HTTP server: that one first looks up a name for its own address, which can take seconds."""

    allow_reuse_address = os.name == 'posix'  # On Windows it would let two services share a port.
    daemon_threads = True
    request_queue_size = 64

    def __init__(self, port: int, token: str, channels: dict[str, Channel]) -> None:
        super().__init__(('127.0.0.1', port), Handler)
        self.token = token.encode()
        self.channels = channels
        self.relay = Relay()


class Handler(BaseHTTPRequestHandler):
    server: Server
    disable_nagle_algorithm = True
    # The application asks for messages every two seconds: connections stay open.
    protocol_version = 'HTTP/1.1'
    timeout = 600

    def do_GET(self) -> None:
        path = urlsplit(self.path).path
        if path == '/healthy':
            return self._send(200, {})
        if not compare_digest(self.headers.get('X-ZMBX-Auth', '').encode(), self.server.token):
            self.close_connection = True  # What it sends isn't read.
            return self._send(401, {'error': 'The loopback token is missing or outdated'})
        try:
            self._answer(path, self.rfile.read(int(self.headers.get('Content-Length') or 0)))
        except ConnectionError:
            self.close_connection = True  # The caller has gone.

    do_POST = do_GET

    def log_message(self, format: str, *args: object) -> None:
        """Single requests aren't worth a line in the application's log."""

    def _answer(self, path: str, body: bytes) -> None:
        if path.startswith('/v1/'):
            return self.server.relay.pass_on(self, body)
        try:
            payload = json.loads(body) if body else {}
            if path == '/set-upstream':
                self.server.relay.upstream = str(payload['url'])
                return self._send(200, {})
            _, area, kind, *call = path.split('/')
            channel = self.server.channels[kind] if area == 'channel' else None
        except (KeyError, TypeError, ValueError):
            return self._send(404, {'error': f'Nothing answers at {path}'})
        if channel is None:
            return self._send(404, {'error': f'Nothing answers at {path}'})
        if call == ['poll']:
            with channel.inbox.hand_over(self._patience()) as messages:
                if messages and has_left(self.connection):
                    raise ConnectionAbortedError
                return self._send(200, messages)
        self._send(*self._call(channel, call, payload))

    def _patience(self) -> float:
        """`Prefer: wait=1.5` gets a message the moment it comes."""
        wished = re.search(r'wait=(\d+(?:\.\d+)?)', self.headers.get('Prefer', ''))
        return min(float(wished[1]), LONGEST_WAIT) if wished else 0

    def _call(self, channel: Channel, call: list[str], payload: dict[str, object]) -> tuple[int, object]:
        try:
            match call:
                case ['config']:
                    return 200, _configure(channel, payload)
                case ['identity']:
                    identity = channel.identity()
                    return 200, {'identity': identity} if identity else {'error': 'no identity yet'}
                case ['flush']:
                    channel.flush()
                    return 200, {}
                case ['send', action] if action in ACTIONS:
                    return 200, channel.send(action, payload)
        except Refused as error:
            return 200, {'error': str(error)}
        except OSError as error:
            return 200, {'error': f'No connection: {error}'}
        except Exception as error:
            logging.exception('%s failed', '/'.join(call))
            return 500, {'error': str(error) or type(error).__name__}
        return 404, {'error': f'No such call: {"/".join(call)}'}

    def _send(self, status: int, answer: object) -> None:
        body = json.dumps(answer).encode()
        self.send_response_only(status)
        self.send_header('Content-Type', 'application/json')
        self.send_header('Content-Length', str(len(body)))
        self.end_headers()
        self.wfile.write(body)


def _configure(channel: Channel, payload: dict[str, object]) -> dict[str, str]:
    fields = {name: str(value) for name, value in payload.items() if value is not None}
    try:
        return {'status': channel.configure(fields)}
    except Refused as error:
        return {'status': 'error', 'error': str(error)}
