"""
The Slack channel. Slack wants to hear within three seconds that an event has come, and then forgets it. So what was said is
kept in a file until the application has collected it, and what was said while nobody listened is read from the conversation.
"""

import logging
from queue import Queue
from threading import Event, Thread
from time import monotonic, time
from typing import Any

from channel import Payload, Person, Trouble
from inbox import Inbox, Message
from messenger import Bot, Messenger
from outbox import Busy
from slack.api import FINAL, SlackApi, SlackError
from slack.reading import read_envelope, read_event, to_message
from slack.sending import Sender
from slack.socket import Socket
from store import Store, Values

REMEMBERED = 500
# A connection that lives shorter than this was none.
EARLY = 10
# In seconds. Slack tells only with a new connection how many there are.
LONGEST_WITHOUT_COUNT = 600
RENEWALS = ('warning', 'refresh_requested')


class SlackChannel(Messenger):
    name = 'Slack'
    token_fields = ('botToken', 'appToken')
    owner_field = 'userId'

    def __init__(self, api_base: str, store: Store) -> None:
        super().__init__(Inbox(store, _latest), store)
        self._api_base = api_base

    def start(self, tokens: tuple[str, ...], owner: str) -> Bot:
        return SlackBot(self._api_base, tokens, owner, self.inbox, self._store)


def _latest(messages: list[Message], kept: Values) -> Values:
    return {'latest': max([kept.get('latest', ''), *(message.get('ts', '') for message in messages)])}


class SlackBot(Bot):
    def __init__(self, api_base: str, tokens: tuple[str, ...], user: str, inbox: Inbox, store: Store) -> None:
        super().__init__(tokens, user, inbox, store)
        self._api, self._app = (SlackApi(api_base, token) for token in tokens)
        self._sender = Sender(self._api, self.outbox)
        self._conversation = ('', '')
        self._said: Queue[dict[str, Any] | None] = Queue()
        self._sockets: list[Socket] = []
        self._needs_socket = Event()
        self._is_shared = False
        for said in store.get('waiting', []):
            self._said.put(said)
        Thread(target=self._read, daemon=True).start()
        Thread(target=self._stay_connected, daemon=True).start()

    def send(self, action: str, payload: Payload) -> Payload:
        return self._sender.send(self.conversation, action, payload)

    def stop(self) -> None:
        super().stop()
        self._needs_socket.set()
        self._said.put(None)
        for socket in self._sockets:
            socket.close()

    def trouble(self) -> Trouble:
        return 'shared' if self._is_shared else ''

    def conversation(self) -> str:
        """The direct one with the owner."""
        if self._conversation[0] != self.owner:
            self._conversation = self.owner, self._api.call('conversations.open', users=self.owner)['channel']['id']
        return self._conversation[1]

    def people(self) -> list[Person]:
        """Slack tells of a message only by whose account it is."""
        for person in super().people():
            if not person['name']:
                try:
                    user = self._api.call_form('users.info', user=person['id'])['user']
                    person['name'] = str(user.get('real_name') or user.get('name') or '')
                except (SlackError, Busy, OSError, KeyError) as error:
                    logging.info('Slack: no name of %s: %s', person['id'], error)
        return super().people()

    def _stay_connected(self) -> None:
        """Slack renews its connections every few hours: the next one stands before the old one goes."""
        pause = 1.0
        while not self.stopped.is_set() and not self.failure:
            self._needs_socket.clear()
            # Taken before the next is heard, and kept until Slack has told what came between.
            heard_until = self._store.get('heard_until', '') or self._store.get('latest', '')
            self._store.set(heard_until=heard_until)
            try:
                self._open_socket()
                began = monotonic()
                self._catch_up(heard_until)
                self._store.set(heard_until='')
                self._needs_socket.wait(LONGEST_WITHOUT_COUNT)
                # Slack may close each one at once, as when there are too many.
                pause = 1.0 if monotonic() - began > EARLY else self.rest(pause, 'Slack: the connection ended early')
            except SlackError as error:
                if error.code in FINAL or error.code in ('missing_scope', 'link_disabled'):
                    return self.fail(f'Slack refuses the tokens ({error}).', error.code)
                pause = self.rest(pause, f'Slack: {error}')
            except Busy as error:
                self.rest(error.seconds, str(error))
            except (OSError, ValueError, KeyError) as error:
                pause = self.rest(pause, f'Slack: {str(error) or type(error).__name__}')

    def _open_socket(self) -> None:
        socket = Socket(self._app.call('apps.connections.open')['url'])
        try:
            hello = socket.receive()
            if hello.get('type') != 'hello':
                raise OSError(f'No greeting but {hello.get("type")}')
        except (OSError, ValueError):
            socket.close()
            raise
        older, self._sockets = self._sockets, [socket]
        self._is_shared = hello.get('num_connections', 1) > 1 + len(older)
        if self._is_shared:
            logging.warning('Another program uses the same Slack tokens and gets some of the messages')
        for previous in older:
            previous.close()
        if self.stopped.is_set():
            socket.close()
        Thread(target=self._listen, args=(socket,), daemon=True).start()

    def _listen(self, socket: Socket) -> None:
        try:
            while True:
                envelope = socket.receive()
                if envelope.get('type') == 'disconnect':
                    if envelope.get('reason') == 'link_disabled':
                        # What is said can still be sent.
                        return self.fail("Slack's Socket Mode is switched off for this app.", 'link_disabled')
                    if envelope.get('reason') in RENEWALS:
                        self._needs_socket.set()
                        continue
                    return
                if 'envelope_id' in envelope:
                    self._remember(read_envelope(envelope))
                    socket.send({'envelope_id': envelope['envelope_id']})
        except (OSError, ValueError) as error:
            if socket in self._sockets and not self.stopped.is_set():
                logging.info('Slack: the connection ended: %s', error)
        finally:
            socket.close()
            if socket in self._sockets:
                self._needs_socket.set()

    def _catch_up(self, heard_until: str) -> None:
        """What was said while no socket was open, oldest first. The answer doesn't hold what was said in threads."""
        if not self.owner or not heard_until:
            return
        wanted = {'channel': self.conversation(), 'oldest': heard_until, 'limit': 100}
        events: list[dict[str, Any]] = []
        page: str | None = None
        while page != '' and len(events) < REMEMBERED:
            found = self._api.call_form('conversations.history', **wanted, cursor=page)
            events += found.get('messages') or []
            page = (found.get('response_metadata') or {}).get('next_cursor') or ''
        for event in reversed(events):
            self._remember(read_event(event))

    def _remember(self, said: dict[str, Any] | None) -> None:
        if not said or not said.get('user'):
            return
        if said['user'] != self.owner:
            self.meet(said['user'], '', said.get('text') or '')
            if said.get('ts') and not self.owner:
                self._store.set(latest=said['ts'])
        elif self._inbox.remember(said := {**said, 'at': time()}):
            self._said.put(said)

    def _read(self) -> None:
        """Files are fetched here, one message after the other: Slack doesn't wait for that."""
        while (said := self._said.get()) and not self.stopped.is_set():
            try:
                conversation = self.conversation()
            except (SlackError, Busy, OSError, KeyError) as error:
                logging.warning('Slack: %s', error)
                conversation = ''
            message = to_message(said, conversation, self._api.download)
            sent_at = float(said['ts']) - self._api.clock_ahead if said.get('ts') else said['at']
            self._inbox.put([{**message, 'sent_at': round(sent_at * 1000), 'id': said['id']}])
