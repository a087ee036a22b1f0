"""One web socket: what arrives is text, and what is sent is short."""

import os
from base64 import b64encode
from hashlib import sha1
from http.client import HTTPException
from struct import pack, unpack
from threading import Lock

from web import NotSent, connect, path_of

# Slack pings more often; a connection that says nothing for so long is dead.
SILENCE = 30
KEY_SUFFIX = b'258EAFA5-E914-47DA-95CA-C5AB0DC85B11'
LARGEST = 16_000_000


class SocketClosed(OSError):
    pass


class WebSocket:
    def __init__(self, url: str) -> None:
        self._connection = connect(url, SILENCE)
        self._writing = Lock()
        key = b64encode(os.urandom(16))
        headers = {
            'Upgrade': 'websocket',
            'Connection': 'Upgrade',
            'Sec-WebSocket-Key': key.decode(),
            'Sec-WebSocket-Version': '13',
        }
        try:
            self._connection.request('GET', path_of(url), headers=headers)
            answer = self._connection.getresponse()
        except (OSError, HTTPException) as error:
            self._connection.close()
            raise NotSent(str(error)) from error
        expected = b64encode(sha1(key + KEY_SUFFIX).digest()).decode()
        if answer.status != 101 or answer.headers.get('Sec-WebSocket-Accept') != expected:
            self._connection.close()
            raise NotSent(f'No socket (HTTP {answer.status})')
        # Frames may have come together with the answer, and lie in its buffer.
        self._input = answer.fp

    def receive(self) -> str:
        """The next message; pings are answered on the way."""
        message = b''
        while True:
            is_last, kind, content = self._frame()
            if kind == 0x8:
                raise SocketClosed('Closed by Slack')
            if kind == 0x9:
                self._write(0xA, content)
            elif kind in (0x0, 0x1, 0x2):
                message += content
                if len(message) > LARGEST:
                    raise SocketClosed('A message without an end')
                if is_last:
                    return message.decode('utf-8', 'replace')

    def send(self, text: str) -> None:
        self._write(0x1, text.encode())

    def close(self) -> None:
        """Also ends a `receive` that waits."""
        try:
            if self._connection.sock:
                self._connection.sock.shutdown(2)
        except OSError:
            pass
        self._connection.close()

    def _frame(self) -> tuple[bool, int, bytes]:
        first, second = self._read(2)
        length = second & 0x7F
        if length == 126:
            (length,) = unpack('>H', self._read(2))
        elif length == 127:
            (length,) = unpack('>Q', self._read(8))
        if length > LARGEST:
            raise SocketClosed('A message that is too long')
        return bool(first & 0x80), first & 0xF, self._read(length)

    def _read(self, count: int) -> bytes:
        content = self._input.read(count)
        if len(content) < count:
            raise SocketClosed('The connection ended')
        return content

    def _write(self, kind: int, content: bytes) -> None:
        """What a client sends has to be masked."""
        length = len(content)
        size = pack('>B', 0x80 | length) if length < 126 else pack('>BH', 0x80 | 126, length)
        mask = os.urandom(4)
        masked = bytes(byte ^ mask[index % 4] for index, byte in enumerate(content))
        with self._writing:
            if not self._connection.sock:
                raise SocketClosed('The connection ended')
            self._connection.sock.sendall(bytes([0x80 | kind]) + size + mask + masked)
