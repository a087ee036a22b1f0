"""Turns what Slack tells into messages for the application."""

import re
from base64 import b64encode
from collections.abc import Callable
from typing import Any

from inbox import Message
from outbox import Busy
from refusals import NOT_READ, UNREADABLE, too_large
from slack.api import SlackError

# Only signs that mean yes or no; the others read well by their names.
SIGNS = {'+1': '👍', 'thumbsup': '👍', 'white_check_mark': '✅', '-1': '👎', 'thumbsdown': '👎', 'x': '❌'}
# Also with "Also send to …" ticked below an answer, and after /me. Others tell of changes, or of what the bot said.
SAID = (None, 'file_share', 'thread_broadcast', 'me_message')

# Slack takes a gigabyte, which no window could be handed.
MOST_MEGABYTES = 100


def plain(text: str) -> str:
    """What was typed."""
    text = re.sub(r'<([^<>|]+)\|([^<>]*)>', lambda link: link[2] or link[1], text)
    text = re.sub(r'<((?:https?|mailto):[^<>]+)>', lambda link: link[1].removeprefix('mailto:'), text)
    text = re.sub(r':skin-tone-\d:', '', text)
    text = re.sub(r':([\w+-]+):', lambda sign: SIGNS.get(sign[1], sign[0]), text)
    # A space keeps Slack from taking a command for its own.
    return text.replace('&lt;', '<').replace('&gt;', '>').replace('&amp;', '&').strip()


def read_envelope(envelope: dict[str, Any]) -> dict[str, Any] | None:
    """What is worth remembering of an envelope: who, in which words, where. Nothing for what the bot said itself."""
    payload = envelope.get('payload') or {}
    match envelope.get('type'):
        case 'events_api':
            return read_event(payload.get('event') or {})
        case 'slash_commands':
            command = f'{payload.get("command", "")} {payload.get("text") or ""}'.strip()
            return {'user': payload.get('user_id'), 'text': command, 'id': envelope['envelope_id']}
        case 'interactive' if payload.get('type') == 'block_actions' and payload.get('actions'):
            action, message = payload['actions'][0], payload.get('message') or {}
            return {
                'user': (payload.get('user') or {}).get('id'),
                'callback': action.get('value') or action.get('action_id') or '',
                'thread': message.get('thread_ts'),
                'id': envelope['envelope_id'],
            }
    return None


def read_event(event: dict[str, Any]) -> dict[str, Any] | None:
    is_said = event.get('type') == 'message' and event.get('subtype') in SAID
    if not is_said or event.get('bot_id') or event.get('channel_type', 'im') != 'im':
        return None
    return {
        'user': event.get('user'),
        'text': plain(event.get('text') or ''),
        'ts': event.get('ts'),
        'thread': event.get('thread_ts'),
        'files': [
            {name: file.get(name) for name in ('url_private_download', 'mimetype', 'name', 'size')}
            for file in event.get('files') or []
        ],
        'id': event.get('ts'),
    }


def to_message(said: dict[str, Any], conversation: str, download: Callable[[str], bytes]) -> Message:
    """`conversation` is the direct one with the owner: a command may come from any other, even with strangers in it."""
    message: Message = {'chat_id': said['user'], 'channel': conversation}
    for name, value in (('text', said.get('text')), ('callback', said.get('callback')), ('ts', said.get('ts'))):
        if value:
            message[name] = value
    if thread := said.get('thread'):
        message['reply_to'] = message['reply_target'] = thread
    room = MOST_MEGABYTES * 1_000_000
    for file in said.get('files') or []:
        kind, mime = _kind(file), file.get('mimetype') or 'application/octet-stream'
        if not kind:
            message.update(UNREADABLE)
            continue
        size = file.get('size') or 0
        if size > room:
            message.update(too_large(f'{MOST_MEGABYTES} MB'))
            continue
        room -= size
        try:
            content = {'mime': mime, 'data_base64': b64encode(download(file['url_private_download'])).decode()}
        except (SlackError, Busy, OSError, KeyError, TypeError):
            message.update(NOT_READ)
            continue
        if kind == 'documents':
            content['filename'] = file.get('name') or ''
        message.setdefault(kind, []).append(content)
    if 'images' in message:
        message.setdefault('text', '[image]')
    return message


def _kind(file: dict[str, Any]) -> str | None:
    mime = file.get('mimetype') or ''
    if mime.startswith('image/'):
        return 'images'
    if mime.startswith('audio/') or (mime.startswith('video/') and str(file.get('name', '')).startswith('audio_message')):
        return 'audio'
    return None if mime.startswith('video/') else 'documents'
