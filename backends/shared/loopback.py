"""The program of a service. It listens on loopback and answers only who has the application's token.

ZMBX_LOOPBACK_TOKEN  what every request must carry
"""

import logging
import os
import stat
import sys
from argparse import ArgumentParser
from collections.abc import Callable
from hmac import compare_digest
from threading import Event

from web_server import Call, Handler, Response, WebServer, json_response

# A page that isn't the application's may read the refusal, and nothing else.
OPEN_TO_PAGES = {
    'Access-Control-Allow-Origin': '*',
    'Access-Control-Allow-Headers': 'Authorization, Content-Type, X-ZMBX-Auth',
}


Answer = dict[str, object]


class Refused(Exception):
    """Told to the user: with a code in his language, else as it stands."""

    def __init__(self, message: str, status: int = 400, code: str | None = None, **values: str) -> None:
        super().__init__(message)
        self.status = status
        self.coded = {'code': code, 'values': values} if code else None


class Abandoned(Exception):
    """Nobody waits for the answer any more."""


def serve(
    purpose: str, answer: Callable[[Call], Answer | Response | Handler], before_end: Callable[[], object] = lambda: None
) -> None:
    """`python web_api.py --port 57000`. Ends with the application."""
    parser = ArgumentParser(description=purpose)
    parser.add_argument('--port', type=int, required=True)
    port = parser.parse_args().port
    token = os.environ.get('ZMBX_LOOPBACK_TOKEN')
    if not token:
        sys.exit('ZMBX_LOOPBACK_TOKEN is not set')
    # The application takes the level of a message from the first word of its line.
    logging.basicConfig(stream=sys.stdout, format='%(levelname)s %(message)s', level=logging.INFO)
    server = WebServer(('127.0.0.1', port), lambda call: _answer(call, token, answer))
    logging.info('Serving on port %d', server.port)
    _wait_for_end_of_application()
    before_end()
    os._exit(0)


def _wait_for_end_of_application() -> None:
    """The application holds the other end of the standard input, which closes even when it is killed."""
    if sys.stdin and stat.S_IFMT(os.fstat(0).st_mode) in (stat.S_IFIFO, stat.S_IFSOCK):
        sys.stdin.buffer.read()
    else:
        Event().wait()


def _answer(call: Call, token: str, answer: Callable[[Call], Answer | Response | Handler]) -> Response | Handler:
    if call.method == 'OPTIONS':
        # The browser asks before it sends a token, and has none to show yet.
        return Response(204, headers=OPEN_TO_PAGES)
    if call.path == '/healthy':
        return _told({'code': 0})
    if not compare_digest(_token(call).encode(errors='surrogateescape'), token.encode()):
        return _failure('The loopback token is missing or outdated', 401)
    try:
        given = answer(call)
        return _told(given) if isinstance(given, dict) else given
    except (Abandoned, ConnectionError):
        logging.info('%s: the caller has gone', call.path)
        return Response(503)
    except Refused as error:
        return _failure(str(error), error.status, error.coded)
    except Exception as error:
        logging.exception('%s failed', call.path)
        return _failure(str(error) or type(error).__name__, 500)


def _token(call: Call) -> str:
    scheme, _, bearer = call.headers.get('Authorization', '').partition(' ')
    return call.headers.get('X-ZMBX-Auth') or (bearer if scheme == 'Bearer' else '')


def _failure(message: str, status: int, coded: object = None) -> Response:
    """In the forms of all callers."""
    return _told({'code': status, 'message': message, 'error': {'message': message}, 'coded': coded}, status)


def _told(answer: Answer, status: int = 200) -> Response:
    response = json_response(answer, status)
    return Response(status, response.content, {**response.headers, **OPEN_TO_PAGES})
