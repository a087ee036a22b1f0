"""What the application can ask of this service."""

import json
import os
from base64 import b64encode
from pathlib import Path
from typing import TYPE_CHECKING, Any

from loopback import Answer, Call, Refused
from model_room import ModelRoom, import_early, import_engine
from progress import ADDRESS as PROGRESS
from progress import Progress
from request import MODES, one_of, read_request

if TYPE_CHECKING:
    from speaking import Speaker

ENGINE = 'speaking'
KINDS = {'custom_voice': 'custom_voice', 'voice_design': 'voice_design', 'voice_clone': 'base'}
"""What the models call themselves."""
MODEL_VARIABLES: dict[str, str] = dict(
    zip(MODES, ('QWEN3_TTS_MODEL', 'QWEN3_TTS_VOICE_DESIGN_MODEL', 'QWEN3_TTS_VOICE_CLONE_MODEL'), strict=True)
)


class Api:
    def __init__(self) -> None:
        self._room = ModelRoom(_load)
        self._progress = Progress()
        import_early(ENGINE)

    def answer(self, call: Call) -> Answer:
        if call.address.startswith(PROGRESS):
            return self._progress.answer(call.address)
        match call.address:
            case 'GET /api/config':
                return {'code': 0, 'data': self._config()}
            case 'POST /api/load':
                with self._room.use(one_of(_json(call), 'mode', MODES), call.is_abandoned):
                    return {'code': 0}
            case 'POST /api/synthesize':
                return {'code': 0, 'data': self._synthesize(call)}
        raise Refused('No such address', 404)

    def _config(self) -> Answer:
        ids = {mode: Path(os.environ.get(variable, '')).name for mode, variable in MODEL_VARIABLES.items()}
        return {
            'customVoiceModel': ids['custom_voice'],
            'voiceDesignModel': ids['voice_design'],
            'voiceCloneModel': ids['voice_clone'],
            'status': {'loadedModelIds': [ids[mode] for mode in [self._room.loaded] if mode]},
        }

    def _synthesize(self, call: Call) -> Answer:
        body = _json(call)
        request = read_request(body)
        with (
            self._progress.follow(body.get('run'), call) as tell,
            self._room.use(request.mode, call.is_abandoned) as speaker,
        ):
            file, rate = speaker.speak(request, tell)
        return {
            'audioBase64': b64encode(file).decode(),
            'sampleRate': rate,
            'mediaType': 'audio/wav',
            'speaker': request.speaker,
            'language': request.language,
            'mode': request.mode,
        }


def _load(mode: str) -> 'Speaker':
    folder = os.environ.get(MODEL_VARIABLES[mode])
    if not folder:
        message = "The model for this kind of voice isn't on this computer yet. Download it, then try again."
        raise Refused(message, 409, 'speech/no-model')
    return import_engine(ENGINE, 'Text To Speech').Speaker(folder, KINDS[mode])


def _json(call: Call) -> dict[str, Any]:
    try:
        body = json.loads(call.body)
    except ValueError:
        raise Refused('The request is no JSON') from None
    if not isinstance(body, dict):
        raise Refused('The request is no JSON object')
    return body
