"""Who may use the page: whoever knows the password. A sign-in outlives the service, and ends with the password."""

import hmac
from secrets import token_hex
from threading import Lock
from time import monotonic, time

from store import Store

VALID_SECONDS = 90 * 24 * 3600
FREE_ATTEMPTS = 5
LONGEST_PAUSE = 900
# From all addresses together, in a minute: one computer can have many.
MOST_FAILURES = 60


class SignIn:
    def __init__(self, password: str, store: Store) -> None:
        secret = store.get('secret', '')
        if not secret:
            secret = token_hex(32)
            store.set(secret=secret)
        self._password = password.encode()
        self._key = hmac.digest(secret.encode(), self._password, 'sha256')
        self._failures: dict[str, tuple[int, float]] = {}
        self._recent: list[float] = []
        self._lock = Lock()

    def ticket(self) -> str:
        until = str(int(time()) + VALID_SECONDS)
        return f'{until}.{self._sign(until)}'

    def accepts(self, ticket: str) -> bool:
        until, _, signature = ticket.partition('.')
        is_ours = hmac.compare_digest(signature.encode(), self._sign(until).encode())
        return is_ours and until.isdigit() and int(until) > time()

    def seconds_to_wait(self, address: str) -> int:
        """Before this address may try a password."""
        with self._lock:
            now = monotonic()
            self._recent = [at for at in self._recent if at > now - 60]
            if len(self._recent) >= MOST_FAILURES:
                return 60
            _, until = self._failures.get(address, (0, 0.0))
            return max(0, round(until - now + 0.5)) if until > now else 0

    def is_password(self, password: str, address: str) -> bool:
        if hmac.compare_digest(password.strip().encode(), self._password):
            with self._lock:
                self._failures.pop(address, None)
            return True
        with self._lock:
            count = self._failures.get(address, (0, 0.0))[0] + 1
            pause = min(2 ** (count - FREE_ATTEMPTS), LONGEST_PAUSE) if count >= FREE_ATTEMPTS else 0
            self._failures[address] = count, monotonic() + pause
            self._recent.append(monotonic())
        return False

    def _sign(self, until: str) -> str:
        return hmac.new(self._key, until.encode(), 'sha256').hexdigest()
