"""Says in Telegram what the application wants said, within what Telegram takes."""

import logging
from base64 import b64decode
from time import monotonic
from typing import Any

from channel import ChannelRefused, Payload, button_rows
from markup import clip, plain_text, split_html, units
from outbox import Busy, Outbox
from telegram.api import TelegramApi, TelegramError

TEXT_LIMIT = 4096
CAPTION_LIMIT = 1024
PHOTO_BYTES = 10_000_000
VOICE_TYPES = {'audio/ogg': 'ogg', 'audio/mpeg': 'mp3', 'audio/mp3': 'mp3', 'audio/mp4': 'm4a', 'audio/x-m4a': 'm4a'}
# Telegram shows what comes behind them without markup.
MOST_MARKS = 100
REFUSED_PICTURE = ('PHOTO_INVALID_DIMENSIONS', 'IMAGE_PROCESS_FAILED')


class Sender:
    def __init__(self, api: TelegramApi, outbox: Outbox) -> None:
        self._api = api
        self._outbox = outbox
        self.is_blocked = False
        self._drafts_work = True
        self._no_drafts_until = 0.0

    def send(self, chat_id: str, action: str, payload: Payload) -> Payload:
        target = {'chat_id': chat_id}
        try:
            match action:
                case 'update':
                    return self._draft(target, payload)
                case 'typing':
                    return self._typing(target, payload)
                case 'editMessage':
                    return self._edit(target, payload)
                case 'reply' | 'post' | 'keyboard':
                    later = {} if action == 'reply' else None
                    return self._outbox.deliver(lambda: self._texts({**target, **_answered(payload)}, payload), later)
                case 'photo' | 'video' | 'voice' | 'document':
                    send = lambda: self._media({**target, **_answered(payload)}, action, payload)
                    return self._outbox.deliver(send, later={})
        except TelegramError as error:
            self.is_blocked = error.code == 403
            raise ChannelRefused(f'Telegram: {error}') from error
        except Busy as error:
            raise ChannelRefused(str(error)) from error
        raise ChannelRefused(f'Telegram has no {action}')

    def _texts(self, target: Payload, payload: Payload) -> Payload:
        """A long text in several messages. The last one has the buttons, and is the one that can be edited."""
        text, is_html = str(payload.get('text', '')), 'parse_mode' in payload
        parts = split_html(text, TEXT_LIMIT, MOST_MARKS) if is_html else split_plain(text, TEXT_LIMIT)
        answer: Payload = {}
        for index, part in enumerate(parts):
            keyboard = _keyboard(payload) if index == len(parts) - 1 else {}
            answer = self._outbox.patiently(lambda: self._text('sendMessage', {**target, **keyboard}, part, is_html))
            target = {name: value for name, value in target.items() if name != 'reply_parameters'}
        return {'message_id': answer['message_id']}

    def _text(self, method: str, target: Payload, text: str, is_html: bool) -> Payload:
        if not is_html:
            return self._api.call(method, **target, text=text)
        try:
            return self._api.call(method, **target, text=text, parse_mode='HTML')
        except TelegramError as error:
            if not error.says("can't parse entities"):
                raise
            logging.warning('Telegram refused the markup of a message: %s', error)
            return self._api.call(method, **target, text=clip(plain_text(text), TEXT_LIMIT))

    def _edit(self, target: Payload, payload: Payload) -> Payload:
        message = {**target, 'message_id': payload.get('message_id'), **_keyboard(payload)}
        is_html = 'parse_mode' in payload
        text = (split_html if is_html else split_plain)(str(payload.get('text', '')), TEXT_LIMIT)[0]

        def edit() -> Payload:
            try:
                self._text('editMessageText', message, text, is_html)
            except TelegramError as error:
                if not error.says('message is not modified'):
                    raise
            return {'message_id': payload.get('message_id')}

        return self._outbox.deliver_newest(payload.get('message_id'), lambda: self._outbox.patiently(edit), {})

    def _draft(self, target: Payload, payload: Payload) -> Payload:
        """Only a preview: what can't be shown now is left out. A long one shows its end, where the text grows."""
        if not self._drafts_work:
            return {}
        if monotonic() < self._no_drafts_until:
            raise ChannelRefused('Telegram takes no drafts for a while')
        text = split_html(str(payload.get('text', '')), TEXT_LIMIT - 2)[-1]
        draft = {**target, 'draft_id': payload.get('draft_id')}

        def show() -> Payload:
            try:
                self._text('sendMessageDraft', draft, text, 'parse_mode' in payload)
            except TelegramError as error:
                if not error.says('TEXTDRAFT_PEER_INVALID'):
                    raise
                self._drafts_work = False
            except Busy as error:
                self._no_drafts_until = monotonic() + error.seconds
                raise
            return {}

        return self._outbox.deliver_newest(payload.get('draft_id'), show, {})

    def _typing(self, target: Payload, payload: Payload) -> Payload:
        if payload.get('action') != 'stop':
            self._api.call('sendChatAction', **target, action=payload.get('action') or 'typing')
        return {}

    def _media(self, target: Payload, action: str, payload: Payload) -> Payload:
        content = b64decode(str(payload.get('audio' if action == 'voice' else action) or payload.get('base64') or ''))
        caption = str(payload.get('caption') or '')
        short = clip(caption, CAPTION_LIMIT)
        fields = {**target, **_keyboard(payload), 'caption': short or None}
        method, field, name, mime = _form_of(action, payload, content)

        def upload() -> Any:
            return self._api.upload(method, field, name, mime, content, **fields)

        try:
            answer = self._outbox.patiently(upload)
        except TelegramError as error:
            if not error.says(*REFUSED_PICTURE):
                raise
            method, field = 'sendDocument', 'document'
            answer = self._outbox.patiently(upload)
        if rest := caption[len(short) :].strip():
            self._texts({'chat_id': target['chat_id']}, {'text': rest})
        return {'message_id': answer['message_id']}


def split_plain(text: str, limit: int) -> list[str]:
    escaped = text.replace('&', '&amp;').replace('<', '&lt;').replace('>', '&gt;')
    return [plain_text(part) for part in split_html(escaped, limit)] if units(text) > limit else [text]


def _form_of(action: str, payload: Payload, content: bytes) -> tuple[str, str, str, str]:
    """Method, field, file name and type. What the players of Telegram don't know goes as a file."""
    name = str(payload.get('filename') or '')
    if action == 'photo':
        mime, ending = _picture_type(content)
        name = name or f'picture.{ending}'
        return ('sendPhoto', 'photo', name, mime) if len(content) < PHOTO_BYTES else ('sendDocument', 'document', name, mime)
    if action == 'video' and not name.lower().endswith('.webm'):
        return 'sendVideo', 'video', name or 'video.mp4', 'video/mp4'
    if action == 'voice':
        mime = str(payload.get('mime') or 'audio/wav').split(';')[0]
        if ending := VOICE_TYPES.get(mime):
            return 'sendVoice', 'voice', name or f'voice.{ending}', mime
        return 'sendDocument', 'document', name or 'voice.wav', mime
    return 'sendDocument', 'document', name or 'file', 'application/octet-stream'


def _picture_type(content: bytes) -> tuple[str, str]:
    if content.startswith(b'\xff\xd8'):
        return 'image/jpeg', 'jpg'
    return ('image/webp', 'webp') if content[8:12] == b'WEBP' else ('image/png', 'png')


def _keyboard(payload: Payload) -> Payload:
    rows = [[{'text': label, 'callback_data': data} for label, data in row] for row in button_rows(payload)]
    return {'reply_markup': {'inline_keyboard': rows}} if rows else {}


def _answered(payload: Payload) -> Payload:
    """The message may have been deleted since."""
    number = str(payload.get('reply_to_message_id') or '')
    if not number.isdigit():
        return {}
    return {'reply_parameters': {'message_id': int(number), 'allow_sending_without_reply': True}}
