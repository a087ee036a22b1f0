"""Says in Slack what the application wants said, within what Slack takes."""

import logging
import re
from base64 import b64decode
from collections.abc import Callable
from time import sleep
from typing import Any

from channel import ChannelRefused, Payload, button_rows
from markup import clip, split_mrkdwn
from outbox import Busy, Outbox
from slack.api import SlackApi, SlackError

# Slack takes longer posts, and cuts them itself; edits it refuses.
TEXT_LIMIT = 4000
BLOCK_LIMIT = 3000
LABEL_LIMIT = 75
EDIT_EVERY = 1.5
PLACE_ATTEMPTS = 5


def escape(text: str) -> str:
    """Only links and entities stay: any other sign of Slack's markup would hide text, or call people."""
    text = re.sub(r'&(?!(?:amp|lt|gt);)', '&amp;', text)
    return re.sub(r'<(?!(?:https?:|mailto:|slack:)[^<>]*>)', '&lt;', text)


class Sender:
    def __init__(self, api: SlackApi, outbox: Outbox) -> None:
        self._api = api
        self._outbox = outbox

    def send(self, conversation: Callable[[], str], action: str, payload: Payload) -> Payload:
        """Always to the owner's own conversation, whatever channel the payload names."""
        try:
            match action:
                case 'reply' | 'post' | 'keyboard':
                    # A draft that comes late would stand beside its answer.
                    later = {} if action == 'reply' and not payload.get('draft') else None
                    return self._outbox.deliver(lambda: self._texts(self._place(conversation), payload), later)
                case 'update' | 'editMessage':
                    return self._edit(conversation, payload)
                case 'typing':
                    return self._react(payload)
                case 'photo' | 'video' | 'voice' | 'document':
                    return self._outbox.deliver(lambda: self._file(self._place(conversation), action, payload), later={})
        except SlackError as error:
            raise ChannelRefused(f'Slack: {error}') from error
        except Busy as error:
            raise ChannelRefused(str(error)) from error
        raise ChannelRefused(f'Slack has no {action}')

    def _place(self, conversation: Callable[[], str]) -> str:
        """The first message after the start asks Slack for it."""
        return self._outbox.patiently(conversation)

    def _texts(self, conversation: str, payload: Payload) -> Payload:
        """A long text in several messages, of which the first can be edited. Buttons and drafts have only one."""
        blocks = _escaped(payload) or _blocks(payload)
        parts = split_mrkdwn(escape(str(payload.get('text', ''))), TEXT_LIMIT)
        if blocks or payload.get('draft'):
            parts = parts[:1]
        first, *_ = [self._post(conversation, payload.get('thread_ts'), part, blocks) for part in parts]
        return {'ts': first['ts'], 'channel': first['channel']}

    def _post(self, conversation: str, thread: object, text: str, blocks: Any = None) -> Payload:
        return self._outbox.patiently(
            lambda: self._api.call('chat.postMessage', channel=conversation, thread_ts=thread, text=text, blocks=blocks)
        )

    def _edit(self, conversation: Callable[[], str], payload: Payload) -> Payload:
        """Of a text that grows only the start fits. The rest follows once the text is final."""
        handle = {'channel': payload.get('channel') or conversation(), 'ts': payload.get('ts')}
        first, *others = split_mrkdwn(escape(str(payload.get('text', ''))), TEXT_LIMIT)

        def edit() -> Payload:
            self._outbox.patiently(lambda: self._api.call('chat.update', **handle, text=first, blocks=_escaped(payload)))
            for part in others if payload.get('final') else []:
                self._post(handle['channel'], payload.get('thread_ts'), part)
            return handle

        return self._outbox.deliver_newest(handle['ts'], edit, handle, EDIT_EVERY)

    def _react(self, payload: Payload) -> Payload:
        method = 'reactions.remove' if payload.get('action') in ('remove', 'stop') else 'reactions.add'
        if payload.get('channel') and payload.get('ts'):
            fields = {'channel': payload['channel'], 'timestamp': payload['ts'], 'name': payload.get('name') or 'eyes'}
            try:
                self._api.call(method, **fields)
            except SlackError as error:
                if error.code not in ('already_reacted', 'no_reaction'):
                    raise
        return {}

    def _file(self, conversation: str, action: str, payload: Payload) -> Payload:
        content = b64decode(str(payload.get('audio' if action == 'voice' else action) or payload.get('base64') or ''))
        name = str(payload.get('filename') or _name(action, str(payload.get('mime') or ''), content))
        caption = escape(str(payload.get('caption') or ''))

        def upload() -> Payload:
            place = self._api.call_form('files.getUploadURLExternal', filename=name, length=len(content))
            self._api.upload(place['upload_url'], content)
            self._api.call_form(
                'files.completeUploadExternal',
                files=[{'id': place['file_id'], 'title': name}],
                channel_id=conversation,
                initial_comment=clip(caption, TEXT_LIMIT) or None,
                thread_ts=payload.get('thread_ts'),
            )
            return place

        place = self._outbox.patiently(upload)
        if blocks := _blocks({**payload, 'text': payload.get('caption') or name}):
            return self._post(conversation, payload.get('thread_ts'), caption or name, blocks)
        # A reply to what an agent sent has to be recognised; the Home Agent's own pictures need no name.
        return {} if payload.get('channel') else self._place_of(place['file_id'], conversation)

    def _place_of(self, file_id: str, conversation: str) -> Payload:
        """Slack tells a while later which message shows the file. It is there, whether Slack tells or not."""
        for attempt in range(PLACE_ATTEMPTS):
            sleep(0.3 * (attempt + 1))
            try:
                shares = self._api.call_form('files.info', file=file_id)['file'].get('shares') or {}
            except (SlackError, Busy, OSError) as error:
                logging.info('Slack: no place of a file: %s', error)
                continue
            for places in shares.values():
                if found := places.get(conversation):
                    return {'ts': found[0]['ts'], 'channel': conversation}
        return {}


def _blocks(payload: Payload) -> list[Payload] | None:
    """For buttons that come without blocks of their own."""
    rows = button_rows(payload)
    if not rows:
        return None
    text = clip(escape(str(payload.get('text', ''))), BLOCK_LIMIT)
    elements = [
        {
            'type': 'button',
            'text': {'type': 'plain_text', 'text': clip(label, LABEL_LIMIT)},
            'action_id': f'{index}:{data}'[:255],
            'value': data[:2000],
        }
        for index, (label, data) in enumerate(button for row in rows for button in row)
    ]
    actions = [{'type': 'actions', 'elements': elements[start : start + 5]} for start in range(0, len(elements), 5)]
    return [{'type': 'section', 'text': {'type': 'mrkdwn', 'text': text}}, *actions]


def _escaped(payload: Payload) -> object:
    """The text stands in the blocks, too."""
    return [
        {**block, 'text': {**block['text'], 'text': clip(escape(block['text']['text']), BLOCK_LIMIT)}}
        if isinstance(block.get('text'), dict)
        else block
        for block in payload.get('blocks') or []
    ] or None


def _name(action: str, mime: str, content: bytes) -> str:
    if action == 'photo':
        return 'picture.jpg' if content.startswith(b'\xff\xd8') else 'picture.png'
    if action == 'voice':
        return {'audio/ogg': 'voice.ogg', 'audio/mpeg': 'voice.mp3'}.get(mime, 'voice.wav')
    return 'video.mp4' if action == 'video' else 'file'
