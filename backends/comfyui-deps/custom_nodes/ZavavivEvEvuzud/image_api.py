"""Requests to a server on this computer that makes pictures, and its answers as ComfyUI holds pictures."""

import base64
import io
import json
import urllib.error
import urllib.request
import uuid
from concurrent.futures import Future, wait
from threading import Thread

import numpy
import torch
from comfy.model_management import throw_exception_if_processing_interrupted
from PIL import Image

# A first picture may have to wait until the server has loaded its model.
PATIENCE_SECONDS = 900

# The address is on this computer; a proxy would only be in the way.
opener = urllib.request.build_opener(urllib.request.ProxyHandler({}))


def post_json(url, body):
    return _post(url, json.dumps(body).encode(), "application/json")


def post_form(url, fields, picture):
    boundary = uuid.uuid4().hex
    parts = [
        f'--{boundary}\r\nContent-Disposition: form-data; name="{name}"\r\n\r\n{value}\r\n'.encode()
        for name, value in fields.items()
    ]
    head = f'--{boundary}\r\nContent-Disposition: form-data; name="image"; filename="image.png"\r\nContent-Type: image/png\r\n\r\n'
    parts += [head.encode(), picture, f"\r\n--{boundary}--\r\n".encode()]
    return _post(url, b"".join(parts), f"multipart/form-data; boundary={boundary}")


def _post(url, body, content_type):
    request = urllib.request.Request(url, data=body, headers={"Content-Type": content_type})
    answer = Future()
    # Nobody waits for it any more once ComfyUI has been told to stop.
    Thread(target=_fetch, args=(request, answer), daemon=True).start()
    while not wait([answer], timeout=0.5).done:
        throw_exception_if_processing_interrupted()
    return answer.result()


def _fetch(request, answer):
    try:
        answer.set_result(_answer_to(request))
    except Exception as error:
        answer.set_exception(error)


def _answer_to(request):
    try:
        with opener.open(request, timeout=PATIENCE_SECONDS) as response:
            return json.load(response)
    except urllib.error.HTTPError as error:
        raise RuntimeError(f"The image server answered {error.code}: {error.read(2000).decode(errors='replace')}") from error


def png_of(image):
    pixels = (image[0].cpu().numpy().clip(0, 1) * 255).round().astype("uint8")
    file = io.BytesIO()
    Image.fromarray(pixels).save(file, "PNG")
    return file.getvalue()


def to_tensor(answer):
    pictures = []
    for entry in answer.get("data") or []:
        with Image.open(io.BytesIO(base64.b64decode(entry["b64_json"]))) as picture:
            pictures.append(torch.from_numpy(numpy.array(picture.convert("RGB")).astype("float32") / 255))
    if not pictures:
        raise RuntimeError("The image server answered without a picture.")
    return torch.stack(pictures)
