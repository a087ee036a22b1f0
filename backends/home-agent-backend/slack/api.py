"""Slack's web interface: its calls, its files and its refusals."""

import json
from typing import Any
from urllib.parse import urlencode

from internet import request
from outbox import Busy

# The token is wrong, or isn't one for this.
FINAL = {'invalid_auth', 'token_revoked', 'account_inactive', 'not_allowed_token_type', 'not_authed', 'token_expired'}
# Slack's own trouble, which passes.
PASSING = {'internal_error', 'fatal_error', 'service_unavailable', 'request_timeout', 'ratelimited', 'rate_limited'}


class SlackError(Exception):
    def __init__(self, code: str, needed: str = '') -> None:
        super().__init__(f'{code}: install the app again, it needs {needed}' if needed else code)
        self.code = code


class SlackApi:
    def __init__(self, base: str, token: str) -> None:
        self._base = base
        self._token = token
        # How far Slack's clock is ahead of this computer's, in seconds.
        self.clock_ahead = 0.0

    def call(self, method: str, **fields: object) -> dict[str, Any]:
        given = {name: value for name, value in fields.items() if value is not None}
        return self._post(method, 'application/json; charset=utf-8', json.dumps(given).encode())

    def call_form(self, method: str, **fields: object) -> dict[str, Any]:
        """Some methods don't read JSON."""
        given = {
            name: value if isinstance(value, str) else json.dumps(value)
            for name, value in fields.items()
            if value is not None
        }
        return self._post(method, 'application/x-www-form-urlencoded', urlencode(given).encode())

    def upload(self, url: str, content: bytes) -> None:
        answer = request('POST', url, {'Content-Type': 'application/octet-stream'}, content, 300)
        if answer.status != 200:
            raise SlackError(f'The file was refused (HTTP {answer.status})')

    def download(self, url: str) -> bytes:
        answer = request('GET', url, {'Authorization': f'Bearer {self._token}'}, timeout=300)
        if answer.status in (301, 302) and (place := answer.headers.get('Location')):
            answer = request('GET', place, {}, timeout=300)
        if answer.status != 200 or 'text/html' in answer.headers.get('Content-Type', ''):
            raise SlackError('The file could not be read')
        return answer.body

    def _post(self, method: str, content_type: str, body: bytes) -> dict[str, Any]:
        headers = {'Authorization': f'Bearer {self._token}', 'Content-Type': content_type}
        answer = request('POST', f'{self._base}/{method}', headers, body)
        self.clock_ahead = answer.clock_ahead
        if answer.status == 429 or answer.status >= 500:
            raise Busy(float(answer.headers.get('Retry-After') or 5), f'Slack takes no {method}')
        try:
            content = json.loads(answer.body)
        except ValueError:
            raise SlackError(f'HTTP {answer.status}') from None
        if content.get('error') in PASSING:
            raise Busy(2, f'Slack: {content["error"]}')
        if not content.get('ok'):
            raise SlackError(str(content.get('error') or 'unknown'), str(content.get('needed') or ''))
        return content
