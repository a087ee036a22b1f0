"""Passes model requests on to the language-model server that the application has chosen."""

import socket
from http.client import HTTPConnection, HTTPException
from http.server import BaseHTTPRequestHandler
from select import select
from threading import Event, Thread

from web import NotSent, connect, path_of

OWN_HEADERS = {'host', 'connection', 'x-zmbx-auth', 'x-upstream-url', 'content-length', 'transfer-encoding'}
PIECE = 64 * 1024
# A long prompt is read for minutes before the first word comes.
PATIENCE = 3600


class Relay:
    upstream = ''

    def pass_on(self, request: BaseHTTPRequestHandler, body: bytes) -> None:
        """Each piece of the answer goes on as it comes."""
        request.close_connection = True
        base = (request.headers.get('X-Upstream-Url') or self.upstream).rstrip('/').removesuffix('/v1')
        if not base.startswith(('http://', 'https://')):
            return _fail(request, 'No language model runs')
        url = base + request.path
        headers = {name: value for name, value in request.headers.items() if name.lower() not in OWN_HEADERS}
        try:
            connection = connect(url, PATIENCE)
        except NotSent as error:
            return _fail(request, f'The language model could not be reached: {error}')
        is_over = Event()
        Thread(target=_end_with_caller, args=(request.connection, connection, is_over), daemon=True).start()
        try:
            connection.request(request.command, path_of(url), body or None, headers)
            answer = connection.getresponse()
        except (OSError, HTTPException) as error:
            is_over.set()
            connection.close()
            return _fail(request, f'The language model gave no answer: {error}')
        try:
            request.send_response_only(answer.status)
            for name, value in answer.headers.items():
                if name.lower() not in OWN_HEADERS:
                    request.send_header(name, value)
            request.send_header('Transfer-Encoding', 'chunked')
            request.send_header('Connection', 'close')
            request.end_headers()
            while piece := answer.read1(PIECE):
                request.wfile.write(b'%x\r\n%b\r\n' % (len(piece), piece))
            request.wfile.write(b'0\r\n\r\n')
        except (OSError, HTTPException):
            pass  # Without the last chunk the caller knows that something is missing.
        finally:
            is_over.set()
            connection.close()


def has_left(caller: socket.socket) -> bool:
    """Whoever waits for an answer sends nothing: what can be read is the end."""
    readable, _, _ = select([caller], [], [], 0)
    return bool(readable) and not caller.recv(1, socket.MSG_PEEK)


def _end_with_caller(caller: socket.socket, upstream: HTTPConnection, is_over: Event) -> None:
    """A stopped answer must not keep the model busy, also while it still reads the prompt."""
    while not is_over.is_set():
        try:
            readable, _, _ = select([caller], [], [], 0.5)
            if readable and not is_over.is_set():
                if not caller.recv(1, socket.MSG_PEEK) and upstream.sock:
                    upstream.sock.shutdown(socket.SHUT_RDWR)
                return
        except (OSError, ValueError):
            return


def _fail(request: BaseHTTPRequestHandler, reason: str) -> None:
    body = reason.encode()
    request.send_response_only(502)
    request.send_header('Content-Length', str(len(body)))
    request.send_header('Connection', 'close')
    request.end_headers()
    request.wfile.write(body)
