"""The channel whose messenger is a page of our own, for browsers on the home network."""

import logging
from base64 import b64decode
from threading import Lock
from time import time
from typing import Any

from channel import Channel, ChannelRefused, Fields, Payload, button_rows
from inbox import Inbox, Message
from lan.log import Event, Log
from lan.signin import SignIn
from lan.site import NobodyListens, Site
from store import Store

IDENTITY = 'local'
MEDIA_TYPES = {'photo': 'image/png', 'video': 'video/mp4', 'voice': 'audio/wav', 'document': 'application/octet-stream'}
ATTACHMENTS = ('images', 'audio', 'documents')


class LanChannel(Channel):
    def __init__(self, store: Store) -> None:
        super().__init__(Inbox(store))
        self._store = store
        self._log = Log()
        self._site: Site | None = None
        self._settings: tuple[object, ...] = ()
        self._lock = Lock()
        self._last_id = 0
        self.inbox.put(store.get('waiting', []))

    def configure(self, fields: Fields) -> str:
        password = fields.get('password', '').strip()
        if not password:
            with self._lock:
                self._stop()
            return 'stopped'
        try:
            port = int(fields.get('port') or 8765)
        except ValueError:
            raise ChannelRefused('The port is not a number') from None
        host = '0.0.0.0' if fields.get('allowLan') == 'true' else '127.0.0.1'
        settings = (host, port, password)
        with self._lock:
            if self._site and settings == self._settings:
                # The window may be a new one, which knows nothing of what the last one was writing.
                self._log.set_typing(False)
                return 'already_running'
            self._stop()
            try:
                self._site = Site((host, port), SignIn(password, self._store), self._log, self._hear)
            except (OSError, OverflowError) as error:
                logging.warning('The page could not be served on port %d: %s', port, error)
                raise ChannelRefused(
                    f'Port {port} can’t be used. Another program may have it: choose another port.'
                ) from error
            self._settings = settings
        return 'started'

    def identity(self) -> str | None:
        return IDENTITY if self._site else None

    def send(self, action: str, payload: Payload) -> Payload:
        """Answers also while no browser looks: it gets the message when it comes."""
        if not self._site:
            raise ChannelRefused('The LAN chat is not running')
        text = str(payload.get('text', ''))
        match action:
            case 'update':
                self._log.grow(text)
            case 'typing':
                self._log.set_typing(payload.get('action') != 'stop')
            case 'editMessage':
                self._log.add({'type': 'edit', 'id': payload.get('message_id'), 'text': text})
            case 'history':
                past = {'type': 'history', 'messages': [self._past(one) for one in payload.get('messages') or []]}
                (self._log.begin_with if payload.get('is_earlier') else self._log.add)(past)
            case 'reply' | 'post' | 'keyboard':
                kind = 'reply' if action == 'reply' else 'post'
                return self._show({'type': kind, 'text': text}, payload)
            case _:
                return self._show(self._media(action, payload), payload)
        return {}

    def _show(self, event: Event, payload: Payload) -> Payload:
        number = self._next_id()
        buttons = [[{'text': label, 'data': data} for label, data in row] for row in button_rows(payload)]
        extras = {'buttons': buttons, 'answer_title': payload.get('answer_title'), 'reply_to': payload.get('reply_to')}
        self._log.add({**event, 'id': number, **{name: value for name, value in extras.items() if value}})
        return {'message_id': number}

    def _media(self, action: str, payload: Payload) -> Event:
        content = payload.get('base64') or payload.get('audio' if action == 'voice' else action) or ''
        name = str(payload.get('filename') or '')
        mime = str(payload.get('mime') or _mime_of(name) or MEDIA_TYPES[action])
        place = self._keep(str(content), mime)
        return {'type': 'media', 'kind': action, 'url': place, 'name': name, 'text': str(payload.get('caption') or '')}

    def _past(self, message: Payload) -> Event:
        return {
            'role': message.get('role'),
            'text': message.get('text') or '',
            'media': [
                *({'kind': 'photo', 'url': self._keep(image, 'image/png')} for image in message.get('images') or []),
                *(
                    {'kind': kind, 'name': file.get('filename'), 'url': self._keep(file['base64'], MEDIA_TYPES[kind])}
                    for kind, files in (('video', message.get('videos')), ('document', message.get('documents')))
                    for file in files or []
                ),
            ],
        }

    def _keep(self, base64: str, mime: str) -> str:
        content = b64decode(base64)
        if mime.startswith('image/') and content.startswith(b'\xff\xd8'):
            mime = 'image/jpeg'
        return self._log.keep_media(mime, content)

    def _hear(self, said: Any) -> None:
        """A phone that got no answer sends the same message again, under the same key."""
        if not self.inbox.has_collector():
            raise NobodyListens
        key = str(said['key'])
        with self._lock:
            phone, number = str(said.get('phone') or IDENTITY), str(self._next_id())
            message: Message = {'id': key, 'chat_id': phone, 'reply_target': number, 'sent_at': round(time() * 1000)}
            for name in ('text', 'callback', 'reply_to'):
                if said.get(name):
                    message[name] = str(said[name])
            for name in ATTACHMENTS:
                if files := said.get(name):
                    message[name] = [{field: str(value) for field, value in file.items()} for file in files]
            if 'images' in message:
                message.setdefault('text', '[image]')
            if not self.inbox.remember(message):
                return
            if 'callback' not in message:
                self._log.add({'type': 'mine', 'key': key, 'text': str(said.get('text') or ''), 'media': self._own(message)})
        self.inbox.put([message])

    def _own(self, message: Message) -> list[Event]:
        kinds = {'images': 'photo', 'audio': 'voice', 'documents': 'document'}
        return [
            {'kind': kinds[name], 'name': file.get('filename'), 'url': self._keep(file['data_base64'], file['mime'])}
            for name in ATTACHMENTS
            for file in message.get(name, [])
        ]

    def _next_id(self) -> int:
        """Never one of an earlier run: replies are found by it."""
        self._last_id = max(self._last_id + 1, int(time() * 1000))
        return self._last_id

    def _stop(self) -> None:
        if self._site:
            self._site.end()
            self._log.end()
            self._log = Log()
            self._site = None


def _mime_of(name: str) -> str | None:
    endings = {'webm': 'video/webm', 'mp4': 'video/mp4', 'ogg': 'audio/ogg', 'mp3': 'audio/mpeg', 'wav': 'audio/wav'}
    return endings.get(name.lower().rpartition('.')[2])
