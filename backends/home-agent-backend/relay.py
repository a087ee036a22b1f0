"""Passes model requests on to the language-model server that the application has chosen."""

from collections.abc import Mapping

from aiohttp import ClientError, web
from yarl import URL

from internet import new_session
from web_server import Call, Handler, Response

OWN_HEADERS = {'host', 'connection', 'x-zmbx-auth', 'x-upstream-url', 'content-length', 'transfer-encoding'}
# Only what the caller sends.
ADDED_HEADERS = ('Accept', 'Accept-Encoding', 'Content-Type', 'User-Agent')
# A long prompt is read for minutes before the first word comes.
LONGEST_SILENCE = 3600


class Relay:
    upstream = ''

    def pass_on(self, call: Call) -> Response | Handler:
        """Each piece of the answer goes on as it comes. When the caller stops it, the model stops, too."""
        base = (call.headers.get('X-Upstream-Url') or self.upstream).rstrip('/').removesuffix('/v1')
        if not base.startswith(('http://', 'https://')):
            return Response(502, b'No language model runs')
        url, body, headers = URL(base + call.target, encoded=True), call.body or None, _passed_on(call.headers)

        async def answer(request: web.BaseRequest) -> web.StreamResponse:
            async with await new_session(base, step=60, silence=LONGEST_SILENCE) as session:
                try:
                    given = await session.request(
                        call.method, url, data=body, headers=headers, skip_auto_headers=ADDED_HEADERS
                    )
                except (ClientError, OSError) as error:
                    return web.Response(status=502, text=f'The language model gave no answer: {error}')
                response = web.StreamResponse(status=given.status, headers=_passed_on(given.headers))
                await response.prepare(request)
                # When it breaks off, so does the answer: the caller knows then that something is missing.
                async for piece in given.content.iter_any():
                    await response.write(piece)
                return response

        return answer


def _passed_on(headers: Mapping[str, str]) -> list[tuple[str, str]]:
    return [(name, value) for name, value in headers.items() if name.lower() not in OWN_HEADERS]
