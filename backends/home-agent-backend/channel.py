"""What every channel offers the application."""

from abc import ABC, abstractmethod
from typing import Any, Literal, TypedDict

from inbox import Inbox

Fields = dict[str, str]
Payload = dict[str, Any]


# `shared`: another program listens with the same credentials, so what is said reaches one of the two, or both.
# `blocked`: the owner takes no messages from the bot.
Trouble = Literal['', 'shared', 'blocked']


class Person(TypedDict):
    """Somebody who has written, as the user knows them again."""

    id: str
    name: str
    text: str


class ChannelRefused(Exception):
    """The messenger won't do it, however often it is asked."""

    def __init__(self, reason: str, code: str = '') -> None:
        super().__init__(reason)
        # The messenger's own word for it.
        self.code = code


class Channel(ABC):
    def __init__(self, inbox: Inbox) -> None:
        self.inbox = inbox

    @abstractmethod
    def configure(self, fields: Fields) -> str:
        """
        Starts the channel with these credentials, unless it runs with them, and ends it without credentials. Answers
        `started`, `already_running` or `stopped`.
        """

    @abstractmethod
    def identity(self) -> str | None:
        """Whom the channel talks to, as soon as that is known. Fails with what keeps the channel from learning it."""

    def people(self) -> list[Person]:
        """Everybody who could be the one whom the channel is for, the last to write first. None once that is settled."""
        return []

    def trouble(self) -> Trouble:
        """Of a channel that runs, and still doesn't reach whom it should."""
        return ''

    def has_lost(self) -> bool:
        """Whether something still waited for its connection when the last run ended. Told once."""
        return False

    @abstractmethod
    def send(self, action: str, payload: Payload) -> Payload:
        """Answers how the message can be named later."""

    def flush(self) -> None:
        """Tries at once what waits for a connection."""


def button_rows(payload: Payload) -> list[list[tuple[str, str]]]:
    """Label and data of each button. Both spellings are in use."""
    return [
        [(str(button['text']), str(button.get('callback_data', button.get('callbackData', '')))) for button in row]
        for row in payload.get('buttons') or []
    ]
