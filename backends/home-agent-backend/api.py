"""What the application can ask of this service."""

import json
import logging
import re
from collections.abc import Generator

from channel import Channel, ChannelRefused
from relay import Relay
from web_server import Call, Handler, Response, json_response

ACTIONS = {
    'reply', 'update', 'photo', 'video', 'voice', 'document', 'typing', 'keyboard', 'editMessage', 'history', 'post',
}  # fmt: skip
LONGEST_WAIT = 60


class Api:
    def __init__(self, channels: dict[str, Channel]) -> None:
        self._channels = channels
        self._relay = Relay()

    def end(self) -> None:
        """What the application has just collected is noted first, or it would come again."""
        for channel in self._channels.values():
            channel.inbox.close()

    def answer(self, call: Call) -> Response | Handler:
        if call.path.startswith('/v1/'):
            return self._relay.pass_on(call)
        try:
            payload = json.loads(call.body) if call.body else {}
            if call.path == '/set-upstream':
                self._relay.upstream = str(payload['url'])
                return json_response({})
            _, area, kind, *wanted = call.path.split('/')
            channel = self._channels[kind] if area == 'channel' else None
        except (KeyError, TypeError, ValueError):
            channel = None
        if channel is None:
            return json_response({'error': f'Nothing answers at {call.path}'}, 404)
        if wanted == ['poll']:
            return Response(content=_messages(call, channel), headers={'Content-Type': 'application/json'})
        return _send(channel, wanted, payload)


def _messages(call: Call, channel: Channel) -> Generator[bytes, None, None]:
    """They stay with the channel when their way to the application breaks."""
    with channel.inbox.hand_over(_patience(call)) as messages:
        if messages and call.is_abandoned():
            raise ConnectionAbortedError
        yield json.dumps(messages).encode()


def _patience(call: Call) -> float:
    """`Prefer: wait=1.5` gets a message the moment it comes."""
    wished = re.search(r'wait=(\d+(?:\.\d+)?)', call.headers.get('Prefer', ''))
    return min(float(wished[1]), LONGEST_WAIT) if wished else 0


def _send(channel: Channel, wanted: list[str], payload: dict[str, object]) -> Response:
    try:
        match wanted:
            case ['config']:
                return json_response(_configure(channel, payload))
            case ['identity']:
                identity, people = channel.identity(), channel.people()
                if not identity:
                    return json_response({'error': 'no identity yet'})
                known = {'identity': identity, 'people': people, 'trouble': channel.trouble()}
                return json_response({name: value for name, value in known.items() if value})
            case ['flush']:
                channel.flush()
                return json_response({})
            case ['send', action] if action in ACTIONS:
                return json_response(channel.send(action, payload))
    except ChannelRefused as error:
        return json_response({'error': str(error), **({'code': error.code} if error.code else {})})
    except OSError as error:
        return json_response({'error': f'No connection: {error}'})
    except Exception as error:
        logging.exception('%s failed', '/'.join(wanted))
        return json_response({'error': str(error) or type(error).__name__}, 500)
    return json_response({'error': f'No such call: {"/".join(wanted)}'}, 404)


def _configure(channel: Channel, payload: dict[str, object]) -> dict[str, object]:
    fields = {name: str(value) for name, value in payload.items() if value is not None}
    try:
        return {'status': channel.configure(fields), **({'hasLost': True} if channel.has_lost() else {})}
    except ChannelRefused as error:
        return {'status': 'error', 'error': str(error)}
