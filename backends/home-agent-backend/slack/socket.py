"""The connection over which Slack tells what is said, for threads that wait for it."""

import json
from typing import Any

from aiohttp import ClientError, ClientWSTimeout, WSMsgType

from event_loop import wait_for
from internet import NotSent, new_session

# In seconds. Slack pings more often; a connection that says nothing for so long is dead.
SILENCE = 30
LARGEST = 16_000_000


class SocketClosed(OSError):
    pass


class Socket:
    def __init__(self, url: str) -> None:
        # Proxies are named for the web alone.
        wait_for(self._open(url.replace('ws', 'http', 1)))

    async def _open(self, url: str) -> None:
        self._session = await new_session(url, SILENCE, SILENCE)
        patience = ClientWSTimeout(ws_receive=SILENCE, ws_close=1)  # pyright: ignore[reportCallIssue]
        try:
            self._socket = await self._session.ws_connect(url, timeout=patience, max_msg_size=LARGEST)
        except (ClientError, OSError) as error:
            await self._session.close()
            raise NotSent(f'No socket: {type(error).__name__}') from None

    def receive(self) -> dict[str, Any]:
        """The next message; pings are answered on the way."""
        message = wait_for(self._socket.receive())
        if message.type is not WSMsgType.TEXT:
            raise SocketClosed('The connection ended')
        return json.loads(message.data)

    def send(self, content: dict[str, Any]) -> None:
        wait_for(self._socket.send_json(content))

    def close(self) -> None:
        """Also ends a `receive` that waits."""
        wait_for(self._session.close())
