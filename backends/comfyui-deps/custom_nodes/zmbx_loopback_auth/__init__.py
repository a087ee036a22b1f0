"""Lets in only who knows the secret of this start: the application, and the browser tab that it opens.

ComfyUI itself asks nobody who he is, so without this every program on the computer, and many a web page, could use it.
"""

import hmac
import os

from aiohttp import web
from server import PromptServer

SECRET = os.environ.get("ZMBX_LOOPBACK_TOKEN", "")
COOKIE = "zmbx_session"
LAUNCH_PATH = "/zmbx/launch"

NODE_CLASS_MAPPINGS = {}


def is_secret(text):
    return hmac.compare_digest((text or "").encode(), SECRET.encode())


def may_enter(request):
    scheme, _, bearer = request.headers.get("Authorization", "").partition(" ")
    return (
        (scheme.lower() == "bearer" and is_secret(bearer.strip()))
        or is_secret(request.query.get("token"))
        or is_secret(request.cookies.get(COOKIE))
    )


@web.middleware
async def require_secret(request, handler):
    if request.path == LAUNCH_PATH or may_enter(request):
        return await handler(request)
    # The application asks this whether ComfyUI is up. Strangers learn no more than that.
    if request.method == "GET" and request.path in ("/queue", "/api/queue"):
        return web.json_response({})
    # Returned, not raised: a raised answer lacks the headers that tell a page why it was refused.
    return web.json_response({"error": "Open ComfyUI from Zembrix."}, status=401)


async def launch(request):
    if not is_secret(request.query.get("launch_token")):
        return web.json_response({"error": "This address has expired. Open ComfyUI from Zembrix."}, status=401)
    response = web.Response(status=302, headers={"Location": "/"})
    response.set_cookie(COOKIE, SECRET, httponly=True, samesite="Strict", path="/")
    return response


# Who starts ComfyUI by hand has no secret, and wants none.
if SECRET:
    PromptServer.instance.app.middlewares.append(require_secret)
    PromptServer.instance.routes.get(LAUNCH_PATH)(launch)
