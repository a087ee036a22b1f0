"""How far a download is, in the figures and texts that the application shows."""

from collections import deque
from time import monotonic

UNITS = 'BKMGTPEZY'
SPEED_WINDOW = 3.0


def size_text(size: float) -> str:
    """A size such as "3.20G". The application reads these texts back to add them up."""
    unit = 0
    while size >= 1024 and unit < len(UNITS) - 1:
        size /= 1024
        unit += 1
    return f'{size:.{2 if unit else 0}f}{UNITS[unit]}'


class Progress:
    """Counts the bytes of one model. One thread at a time counts; another may ask for reports."""

    def __init__(self, repo_id: str, total: int) -> None:
        self._repo_id = repo_id
        self._total = total
        self._done = 0
        self._samples = deque([(monotonic(), 0)])
        self._reported_percent = -1.0
        self._reported_speed = 0.0

    def count(self, size: int) -> None:
        """Takes how many bytes came. They are fewer than none when a file has to begin anew."""
        self._done += size

    def report(self) -> dict[str, object] | None:
        """What is new since the last report, if anything is.

        The application estimates the time left from the percent, and begins anew when one is repeated. So there is no
        report until the percent has moved; only a download that comes to a halt says so once.
        """
        done = self._done
        percent = done * 10000 // self._total / 100 if self._total else 100.0
        speed = self._speed(done)
        halted = speed == 0 and self._reported_speed > 0
        if percent == self._reported_percent and not halted:
            return None
        self._reported_percent, self._reported_speed = percent, speed
        return {
            'type': 'download_model_progress',
            'repo_id': self._repo_id,
            'percent': percent,
            'download_size': size_text(done),
            'total_size': size_text(self._total),
            'speed': f'{size_text(speed)}/s',
        }

    def _speed(self, done: int) -> float:
        now = monotonic()
        self._samples.append((now, done))
        while len(self._samples) > 2 and self._samples[0][0] < now - SPEED_WINDOW:
            self._samples.popleft()
        since, before = self._samples[0]
        return max(0.0, (done - before) / (now - since)) if now > since else 0.0
