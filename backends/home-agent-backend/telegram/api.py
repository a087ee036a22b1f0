"""Telegram's web interface: its calls, its files and its refusals."""

import json
import secrets
from concurrent.futures import Future
from typing import Any

from internet import Reply, begin_request, request
from outbox import Busy

Result = Any


class TelegramError(Exception):
    def __init__(self, code: int, description: str) -> None:
        super().__init__(description)
        self.code = code

    def says(self, *words: str) -> bool:
        return any(word.lower() in str(self).lower() for word in words)

    @property
    def is_final(self) -> bool:
        """The token is wrong."""
        return self.code in (401, 404)


class TelegramApi:
    def __init__(self, base: str, token: str) -> None:
        self._base = base
        self._token = token
        self._waiting: Future[Reply] | None = None
        # How far Telegram's clock is ahead of this computer's, in seconds.
        self.clock_ahead = 0.0

    def call(self, method: str, timeout: float = 60, /, **fields: object) -> Result:
        given = {name: value for name, value in fields.items() if value is not None}
        body = json.dumps(given).encode()
        return self._result(request('POST', self._url(method), {'Content-Type': 'application/json'}, body, timeout))

    def updates(self, offset: int | None, seconds: int, wanted: list[str]) -> list[dict[str, Any]]:
        """Waits for news. `close` ends the wait."""
        fields = {'timeout': seconds, 'allowed_updates': wanted, **({'offset': offset} if offset is not None else {})}
        headers, body = {'Content-Type': 'application/json'}, json.dumps(fields).encode()
        self._waiting = begin_request('POST', self._url('getUpdates'), headers, body, seconds + 15)
        answer = self._waiting.result()
        self.clock_ahead = answer.clock_ahead
        return self._result(answer)

    def close(self) -> None:
        if self._waiting:
            self._waiting.cancel()

    def upload(self, method: str, field: str, name: str, mime: str, content: bytes, **fields: object) -> Result:
        """Objects among the fields travel as JSON."""
        boundary = secrets.token_hex(16)
        parts = [
            f'--{boundary}\r\nContent-Disposition: form-data; name="{key}"\r\n\r\n'
            f'{value if isinstance(value, str) else json.dumps(value)}\r\n'.encode()
            for key, value in fields.items()
            if value is not None
        ]
        safe = name.replace('"', "'").replace('\r', ' ').replace('\n', ' ')
        head = f'--{boundary}\r\nContent-Disposition: form-data; name="{field}"; filename="{safe}"\r\n'
        body = b''.join([*parts, f'{head}Content-Type: {mime}\r\n\r\n'.encode(), content, f'\r\n--{boundary}--\r\n'.encode()])
        headers = {'Content-Type': f'multipart/form-data; boundary={boundary}'}
        return self._result(request('POST', self._url(method), headers, body, 300))

    def download(self, file_id: str) -> bytes:
        path = self.call('getFile', file_id=file_id)['file_path']
        answer = request('GET', f'{self._base}/file/bot{self._token}/{path}', {}, timeout=300)
        if answer.status != 200:
            raise TelegramError(answer.status, 'The file could not be read')
        return answer.body

    def _url(self, method: str) -> str:
        """Holds the token, so it's never written anywhere."""
        return f'{self._base}/bot{self._token}/{method}'

    def _result(self, answer: Reply) -> Result:
        try:
            content = json.loads(answer.body)
        except ValueError:
            content = {}
        if content.get('ok'):
            return content['result']
        description = str(content.get('description') or f'HTTP {answer.status}')
        if answer.status == 429 or answer.status >= 500:
            seconds = (content.get('parameters') or {}).get('retry_after', 5)
            raise Busy(float(seconds), f'Telegram: {description}')
        raise TelegramError(answer.status, description)
