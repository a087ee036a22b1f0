"""What the application can ask of this service."""

import json
from collections.abc import Generator
from typing import Any

from downloads.downloader import Download, Downloader
from downloads.progress import size_text
from hub import Hub, HubSettings, HubUnreachable
from hub_models import HubModel, ask_about
from loopback import Answer, Refused
from model_place import ModelPlace, is_placed_by_hand
from models import BadName, Model
from web_server import Call, Response, json_response

Entry = dict[str, Any]


class Api:
    def __init__(self, hub: HubSettings) -> None:
        self._hub_settings = hub
        self._downloader = Downloader()

    def answer(self, call: Call) -> Answer | Response:
        try:
            return self._answer(call)
        except HubUnreachable as error:
            return json_response({'message': str(error), 'coded': error.coded}, 503)

    def _answer(self, call: Call) -> Answer | Response:
        match call.method, call.path:
            case 'POST', '/api/getModelSize':
                sizes = ask_about(self._hub(), _models(_entries(_json(call))), lambda found: found.size)
                return {'sizeList': {f'{model.repo_id}_{model.kind}': size_text(size) for model, size in sizes}}
            case 'POST', '/api/isModelGated':
                entries, token = _entries_and_token(_json(call))
                gates = ask_about(self._hub(token), _models(entries), lambda found: found.repository.gated)
                return {'gatedList': {model.repo_id: is_gated for model, is_gated in gates}}
            case 'POST', '/api/isAccessGranted':
                entries, token = _entries_and_token(_json(call))
                access = ask_about(self._hub(token), _models(entries), HubModel.is_readable)
                return {'accessList': {model.repo_id: is_readable for model, is_readable in access}}
            case 'GET', '/api/checkHFRepoExists':
                model = Model(call.query.get('repo_id', [''])[0], kind='')
                return {'exists': bool(ask_about(self._hub(_hub_token(call)), [model], lambda found: found))}
            case 'POST', '/api/checkModelAlreadyLoaded':
                return {'data': [_with_presence(entry) for entry in _entries_in_data(_json(call))]}
            case 'POST', '/api/downloadModel':
                models = _models(_entries_in_data(_json(call)))
                download = self._downloader.start(self._hub(_hub_token(call)), models)
                return Response(content=_stream(download), headers={'Content-Type': 'text/event-stream'})
            case 'GET', '/api/stopDownloadModel':
                self._downloader.stop()
                return {}
            case _:
                raise Refused(f'There is no {call.address}', 404)

    def _hub(self, token: str | None = None) -> Hub:
        return Hub(self._hub_settings, token)


def _stream(download: Download) -> Generator[bytes, None, None]:
    """Ends the download too when the caller goes away."""
    try:
        for record in download.records():
            yield b'data:' + json.dumps(record).encode() + b'\0'
    finally:
        download.stop()


def _hub_token(call: Call) -> str | None:
    scheme, _, token = call.headers.get('Authorization', '').partition(' ')
    return token if scheme == 'Bearer' else None


def _json(call: Call) -> object:
    try:
        return json.loads(call.body)
    except ValueError as error:
        raise Refused(f'The body is not JSON: {error}') from error


def _entries(value: object) -> list[Entry]:
    def is_entry(entry: object) -> bool:
        return isinstance(entry, dict) and all(isinstance(entry.get(key), str) for key in ('repo_id', 'type'))

    if isinstance(value, list) and all(map(is_entry, value)):
        return value
    raise Refused('Expected a list of models, each with "repo_id" and "type"')


def _entries_in_data(value: object) -> list[Entry]:
    return _entries(value.get('data') if isinstance(value, dict) else None)


def _entries_and_token(value: object) -> tuple[list[Entry], str | None]:
    match value:
        case [entries, str() | None as token]:
            return _entries(entries), token
    raise Refused('Expected a list of models and a hub token or null')


def _models(entries: list[Entry]) -> list[Model]:
    return [Model(entry['repo_id'], entry['type'], entry.get('model_path') or '') for entry in entries]


def _with_presence(entry: Entry) -> Entry:
    [model] = _models([entry])
    try:
        is_here = is_placed_by_hand(model) or ModelPlace(model).holds_model()
    except BadName:
        is_here = False  # A download would say why.
    echoed = ('repo_id', 'type', 'backend', 'additionalLicenseLink')
    return {**{key: entry[key] for key in echoed if key in entry}, 'already_loaded': is_here}
