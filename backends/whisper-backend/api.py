"""The one address of this service, in the form that servers for transcription have in common."""

import os
import re
from email import message_from_bytes
from email.message import Message
from pathlib import Path
from types import ModuleType

from loopback import Answer, Call, Refused
from model_room import ModelRoom, import_early, import_engine
from progress import ADDRESS as PROGRESS
from progress import Progress

ENGINE = 'listening'
MODEL = re.compile(r'[\w-][\w.-]*/[\w-][\w.-]*')


class Api:
    def __init__(self) -> None:
        self._room = ModelRoom(lambda name: _engine().Listener(_model_folder(name)))
        self._progress = Progress()
        import_early(ENGINE)

    def answer(self, call: Call) -> Answer:
        if call.address.startswith(PROGRESS):
            return self._progress.answer(call.address)
        if call.address != 'POST /v1/audio/transcriptions':
            raise Refused('No such address', 404)
        form = read_form(call.content_type, call.body)
        if not form.get('file'):
            raise Refused('The form has no audio in "file"')
        model = form.get('model', b'').decode(errors='replace')
        _model_folder(model)
        spoken = form.get('languages', b'').decode(errors='replace').split()
        sound = _engine().read_sound(form['file'])
        with (
            self._progress.follow(form.get('run', b'').decode(errors='replace'), call) as tell,
            self._room.use(model, call.is_abandoned) as listener,
        ):
            return {'text': listener.write_down(sound, spoken, tell)}


def _engine() -> ModuleType:
    return import_engine(ENGINE, 'Speech To Text')


def _model_folder(name: str) -> str:
    folder = Path(os.environ.get('WHISPER_MODEL_DIR', ''), name.replace('/', '---'))
    if not MODEL.fullmatch(name) or not folder.is_dir():
        message = f'The model "{name}" isn\'t on this computer. Download it, then try again.'
        raise Refused(message, 404, 'speech/no-model')
    return str(folder)


def read_form(content_type: str, body: bytes) -> dict[str, bytes]:
    """By hand: the library's reader would take the audio apart line by line."""
    header = Message()
    header['Content-Type'] = content_type
    boundary = header.get_param('boundary')
    if header.get_content_type() != 'multipart/form-data' or not isinstance(boundary, str):
        raise Refused('The request is no form')
    form = {}
    for part in (b'\r\n' + body).split(f'\r\n--{boundary}'.encode())[1:-1]:
        head, _, content = part.partition(b'\r\n\r\n')
        name = message_from_bytes(head.lstrip()).get_param('name', header='Content-Disposition')
        if isinstance(name, str):
            form[name] = content
    return form
