"""A web server for code that may wait: each request is answered in a thread of its own."""

import asyncio
import json
import logging
from collections import Counter
from collections.abc import Awaitable, Callable, Generator, Mapping
from concurrent.futures import ThreadPoolExecutor
from dataclasses import dataclass, field
from functools import cached_property
from typing import TypeVar
from urllib.parse import parse_qs

from aiohttp import web

from event_loop import event_loop, wait_for

MOST_THREADS = 500
# In the middle of a request, in seconds.
LONGEST_SILENCE = 60
# aiohttp would name itself and Python, with their versions.
SERVER = {'Server': 'Zembrix'}

Result = TypeVar('Result')


class TooLarge(Exception):
    pass


@dataclass(frozen=True)
class Response:
    """What comes in pieces goes out as it comes. When the caller goes away, it is closed at the piece that was lost."""

    status: int = 200
    content: bytes | Generator[bytes, None, None] = b''
    headers: Mapping[str, str] = field(default_factory=dict)


Handler = Callable[[web.BaseRequest], Awaitable[web.StreamResponse]]
"""An answer that is written in the event loop, and ends with its caller."""


def json_response(content: object, status: int = 200) -> Response:
    return Response(status, json.dumps(content).encode(), {'Content-Type': 'application/json'})


class Call:
    def __init__(self, request: web.BaseRequest) -> None:
        self._request = request
        self.method = request.method
        self.path = request.path
        self.address = f'{request.method} {request.path}'
        self.target = request.path_qs
        """The path with the query, as they were sent."""
        self.headers = request.headers
        self.content_type = request.headers.get('Content-Type', '')
        self.caller = request.remote or ''

    @cached_property
    def query(self) -> dict[str, list[str]]:
        return parse_qs(self._request.query_string)

    @cached_property
    def body(self) -> bytes:
        return self.read()

    def read(self, largest: float = float('inf')) -> bytes:
        """What isn't read is thrown away as it comes."""
        return wait_for(self._read(largest))

    async def _read(self, largest: float) -> bytes:
        content = bytearray()
        while not self._request.content.at_eof():
            async with asyncio.timeout(LONGEST_SILENCE):
                content += await self._request.content.readany()
            if len(content) > largest:
                raise TooLarge
        return bytes(content)

    def is_abandoned(self) -> bool:
        """Nobody waits for the answer any more."""
        connection = self._request.transport
        return connection is None or connection.is_closing()


class WebServer:
    """Serves from the moment it is created."""

    def __init__(
        self,
        address: tuple[str, int],
        answer: Callable[[Call], Response | Handler],
        longest_pause: float = 600,
        most_connections: float = float('inf'),
        most_of_one_caller: float = float('inf'),
    ) -> None:
        """`longest_pause` is how long a connection may stay open without a request, in seconds."""
        self._answer = answer
        self._longest_pause = longest_pause
        self._most_connections = most_connections
        self._most_of_one_caller = most_of_one_caller
        self._callers: Counter[str] = Counter()
        self._threads = ThreadPoolExecutor(MOST_THREADS)
        # What strangers send wrongly isn't worth a line in the application's log.
        logging.getLogger('aiohttp.server').setLevel(logging.CRITICAL)
        wait_for(self._listen(address))

    def end(self) -> None:
        """Also for callers whose connection stays open."""
        wait_for(self._close())
        self._threads.shutdown(wait=False)

    async def _listen(self, address: tuple[str, int]) -> None:
        self._server = web.Server(self._serve, handler_cancellation=True)
        self._listener = await event_loop().create_server(self._connect, *address)
        self.port: int = self._listener.sockets[0].getsockname()[1]

    async def _close(self) -> None:
        self._listener.close()
        for connection in self._server.connections:
            connection.force_close()

    def _connect(self) -> '_Connection':
        return _Connection(self._server, self._longest_pause, self._callers, self._has_room_for)

    def _has_room_for(self, caller: str) -> bool:
        return self._callers.total() < self._most_connections and self._callers[caller] < self._most_of_one_caller

    async def _serve(self, request: web.BaseRequest) -> web.StreamResponse:
        # A thread can't be broken off: it finds out by itself that the caller has gone, and nobody asks how it ended then.
        work = asyncio.ensure_future(self._answer_in_thread(request))
        work.add_done_callback(lambda ended: ended.cancelled() or ended.exception())
        answer = await asyncio.shield(work)
        return answer if isinstance(answer, web.StreamResponse) else await answer(request)

    async def _answer_in_thread(self, request: web.BaseRequest) -> web.StreamResponse | Handler:
        answer = await self._in_thread(lambda: self._answer(Call(request)))
        if not isinstance(answer, Response):
            return answer
        headers = {**SERVER, **answer.headers}
        if isinstance(answer.content, bytes):
            return web.Response(status=answer.status, headers=headers, body=answer.content)
        response = web.StreamResponse(status=answer.status, headers=headers)
        await self._send_pieces(request, response, answer.content)
        return response

    async def _send_pieces(
        self, request: web.BaseRequest, response: web.StreamResponse, pieces: Generator[bytes, None, None]
    ) -> None:
        take = lambda: next(pieces, None)
        try:
            piece = await self._in_thread(take)
            await response.prepare(request)
            while piece is not None:
                await response.write(piece)
                piece = await self._in_thread(take)
        finally:
            await self._in_thread(pieces.close)

    def _in_thread(self, work: Callable[[], Result]) -> 'asyncio.Future[Result]':
        return event_loop().run_in_executor(self._threads, work)


class _Connection(web.RequestHandler):
    def __init__(
        self, server: web.Server, longest_pause: float, callers: Counter[str], has_room_for: Callable[[str], bool]
    ) -> None:
        super().__init__(
            server,
            loop=event_loop(),
            keepalive_timeout=longest_pause,
            access_log=None,  # pyright: ignore[reportArgumentType]
            auto_decompress=False,
        )
        self._callers = callers
        self._has_room_for = has_room_for

    def connection_made(self, transport: asyncio.BaseTransport) -> None:
        self._caller = (transport.get_extra_info('peername') or [''])[0]
        is_welcome = self._has_room_for(self._caller)
        self._callers[self._caller] += 1
        super().connection_made(transport)
        if not is_welcome:
            self.force_close()

    def connection_lost(self, exc: BaseException | None) -> None:
        self._callers[self._caller] -= 1
        super().connection_lost(exc)
