"""
The Slack channel. Slack wants to hear within three seconds that an event has come, and then forgets it. So what was said is
kept in a file until the application has collected it, and what was said while nobody listened is read from the conversation.
"""

import json
import logging
from queue import Queue
from threading import Event, Thread
from time import time
from typing import Any

from channel import Channel, Fields, Payload, Refused
from inbox import Inbox, Message
from outbox import Busy, Outbox
from slack.api import FINAL, SlackApi, SlackError
from slack.reading import read_envelope, read_event, to_message
from slack.sending import Sender
from slack.socket import WebSocket
from store import Store

LONGEST_PAUSE = 60
REMEMBERED = 500
RENEWALS = ('warning', 'refresh_requested')


class SlackChannel(Channel):
    def __init__(self, api_base: str, store: Store) -> None:
        super().__init__(Inbox(self._handed_over))
        self._api_base = api_base
        self._store = store
        self._bot: Bot | None = None
        self._tokens = ('', '')

    def configure(self, fields: Fields) -> str:
        tokens = tuple(''.join(fields.get(name, '').split()) for name in ('botToken', 'appToken'))
        user = fields.get('userId', '').strip()
        if not all(tokens):
            if self._bot:
                self._bot.stop()
            self._bot = None
            return 'stopped'
        if self._bot and self._tokens == tokens and not self._bot.failure:
            self._bot.pair(user)
            return 'already_running'
        if self._bot:
            self._bot.stop()
        self.inbox.clear()
        self._tokens = tokens
        apis = [SlackApi(self._api_base, token) for token in tokens]
        self._bot = Bot(apis[0], apis[1], user, self.inbox, self._store)
        return 'started'

    def identity(self) -> str | None:
        if not self._bot:
            return None
        if self._bot.failure:
            raise Refused(self._bot.failure)
        return self._bot.user or self._bot.seen_user

    def flush(self) -> None:
        if self._bot:
            self._bot.outbox.flush()

    def send(self, action: str, payload: Payload) -> Payload:
        if not self._bot or not self._bot.user:
            raise Refused('Slack is not connected to a person yet')
        return self._bot.sender.send(self._bot.conversation, action, payload)

    def _handed_over(self, messages: list[Message]) -> None:
        collected = {message.pop('event') for message in messages if 'event' in message}
        waiting = [said for said in self._store.get('waiting', []) if said['id'] not in collected]
        latest = max([self._store.get('latest', ''), *(message.get('ts', '') for message in messages)])
        self._store.set(waiting=waiting, latest=latest)


class Bot:
    """One pair of tokens. Without a user it only learns who writes to it."""

    def __init__(self, api: SlackApi, app: SlackApi, user: str, inbox: Inbox, store: Store) -> None:
        self.user = user
        self.seen_user = ''
        self.failure = ''
        self.outbox = Outbox()
        self.sender = Sender(api, self.outbox)
        self._api = api
        self._app = app
        self._inbox = inbox
        self._store = store
        self._conversation = ('', '')
        self._known: dict[str, None] = dict.fromkeys(store.get('known', []))
        self._said: Queue[dict[str, Any] | None] = Queue()
        self._sockets: list[WebSocket] = []
        self._needs_socket = Event()
        self._stopped = Event()
        for said in store.get('waiting', []):
            self._said.put(said)
        Thread(target=self._read, daemon=True).start()
        Thread(target=self._stay_connected, daemon=True).start()

    def pair(self, user: str) -> None:
        if not user:
            self.seen_user = ''
        self.user = user

    def stop(self) -> None:
        self._stopped.set()
        self._needs_socket.set()
        self._said.put(None)
        for socket in self._sockets:
            socket.close()

    def conversation(self) -> str:
        """The direct one with the owner."""
        if self._conversation[0] != self.user:
            self._conversation = self.user, self._api.call('conversations.open', users=self.user)['channel']['id']
        return self._conversation[1]

    def _stay_connected(self) -> None:
        """Slack renews its connections every few hours: the next one stands before the old one goes."""
        pause = 1.0
        while not self._stopped.is_set():
            self._needs_socket.clear()
            try:
                self._open_socket()
                pause = 1.0
                self._catch_up()
                self._needs_socket.wait()
                continue
            except SlackError as error:
                if error.code in FINAL or error.code in ('missing_scope', 'link_disabled'):
                    self.failure = f'Slack refuses the tokens ({error}).'
                    logging.error(self.failure)
                    return
                reason, seconds = str(error), pause
            except Busy as error:
                reason, seconds = str(error), error.seconds
            except (OSError, ValueError, KeyError) as error:
                reason, seconds = str(error) or type(error).__name__, pause
            if self._stopped.is_set():
                return
            logging.warning('Slack: %s. Trying again in %d s', reason, seconds)
            self._stopped.wait(seconds)
            pause = min(pause * 2, LONGEST_PAUSE)

    def _open_socket(self) -> None:
        socket = WebSocket(self._app.call('apps.connections.open')['url'])
        hello = json.loads(socket.receive())
        if hello.get('type') != 'hello':
            socket.close()
            raise OSError(f'No greeting but {hello.get("type")}')
        older, self._sockets = self._sockets, [socket]
        if hello.get('num_connections', 1) > 1 + len(older):
            logging.warning('Another program uses the same Slack tokens and gets some of the messages')
        for previous in older:
            previous.close()
        if self._stopped.is_set():
            socket.close()
        Thread(target=self._listen, args=(socket,), daemon=True).start()

    def _listen(self, socket: WebSocket) -> None:
        try:
            while True:
                envelope = json.loads(socket.receive())
                if envelope.get('type') == 'disconnect':
                    if envelope.get('reason') == 'link_disabled':
                        self.failure = "Slack's Socket Mode is switched off for this app."
                        logging.error(self.failure)
                        return self.stop()
                    if envelope.get('reason') in RENEWALS:
                        self._needs_socket.set()
                        continue
                    return
                if 'envelope_id' in envelope:
                    self._remember(read_envelope(envelope))
                    socket.send(json.dumps({'envelope_id': envelope['envelope_id']}))
        except (OSError, ValueError) as error:
            if socket in self._sockets and not self._stopped.is_set():
                logging.info('Slack: the connection ended: %s', error)
        finally:
            socket.close()
            if socket in self._sockets:
                self._needs_socket.set()

    def _catch_up(self) -> None:
        """What was said while no socket was open, oldest first. The answer doesn't hold what was said in threads."""
        latest = self._store.get('latest', '')
        if not self.user or not latest:
            return
        found = self._api.call_form('conversations.history', channel=self.conversation(), oldest=latest, limit=100)
        for event in reversed(found.get('messages') or []):
            self._remember(read_event(event))

    def _remember(self, said: dict[str, Any] | None) -> None:
        if not said or not said.get('user') or said['id'] in self._known:
            return
        if not self.user:
            self.seen_user = said['user']
            if said.get('ts'):
                self._store.set(latest=said['ts'])
        elif said['user'] == self.user:
            self._known[said['id']] = None
            said['at'] = time()
            known = list(self._known)[-REMEMBERED:]
            self._store.set(waiting=[*self._store.get('waiting', []), said], known=known)
            self._said.put(said)

    def _read(self) -> None:
        """Files are fetched here, one message after the other: Slack doesn't wait for that."""
        while (said := self._said.get()) and not self._stopped.is_set():
            try:
                message = to_message(said, self.conversation(), self._api.download)
            except (SlackError, Busy, OSError) as error:
                logging.warning('Slack: %s', error)
                message = to_message(said, '', self._api.download)
            sent_at = float(said['ts']) - self._api.clock_ahead if said.get('ts') else said['at']
            self._inbox.put([{**message, 'sent_at': round(sent_at * 1000), 'event': said['id']}])
