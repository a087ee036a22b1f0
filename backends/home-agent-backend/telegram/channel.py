"""
The Telegram channel. Telegram keeps an update until it is asked for the next ones, and that is done only when the application
has collected it: so nothing is lost when either of the two ends meanwhile.
"""

import json
import logging
from collections.abc import Callable
from threading import Thread
from time import monotonic, time
from typing import Any

from channel import Fields, Payload, Trouble
from inbox import Inbox, Message
from messenger import Bot, Messenger
from outbox import Busy
from store import Store, Values
from telegram.api import TelegramApi, TelegramError
from telegram.reading import goes_on, introduction_of, joined, may_go_on, read_update, sender_of
from telegram.sending import Sender

Menu = list[dict[str, str]]

WAIT = 30
# For the rest of a message that comes in pieces, in seconds.
PIECES_WAIT = 1
# Whoever asks ends the other's wait. One conflict may be with the last run of this program; in seconds.
CONFLICTS_COUNT_FOR = 180
WANTED = ['message', 'callback_query']


class TelegramChannel(Messenger):
    name = 'Telegram'
    token_fields = ('token',)
    owner_field = 'chatId'

    def __init__(self, api_base: str, store: Store) -> None:
        super().__init__(Inbox(store, _handed), store)
        self._api_base = api_base
        # Of commands, in the user's language, which may change.
        self._menu: Menu = []

    def configure(self, fields: Fields) -> str:
        if menu := fields.get('menu'):
            self._menu = json.loads(menu)
        return super().configure(fields)

    def start(self, tokens: tuple[str, ...], owner: str) -> Bot:
        api = TelegramApi(self._api_base, *tokens)
        return TelegramBot(api, tokens, owner, self.inbox, self._store, lambda: self._menu)


def _handed(messages: list[Message], kept: Values) -> Values:
    handed = [number for message in messages for number in message['update_ids']]
    return {'handed': [*kept.get('handed', []), *handed][-200:]}


class TelegramBot(Bot):
    def __init__(
        self,
        api: TelegramApi,
        tokens: tuple[str, ...],
        chat_id: str,
        inbox: Inbox,
        store: Store,
        menu: Callable[[], Menu],
    ) -> None:
        super().__init__(tokens, chat_id, inbox, store)
        self._sender = Sender(api, self.outbox)
        self._api = api
        self._conflicts: list[float] = []
        self._menu = menu
        Thread(target=self._listen, daemon=True).start()

    def send(self, action: str, payload: Payload) -> Payload:
        return self._sender.send(self.owner, action, payload)

    def stop(self) -> None:
        super().stop()
        self._api.close()

    def trouble(self) -> Trouble:
        if self._sender.is_blocked:
            return 'blocked'
        return 'shared' if len([at for at in self._conflicts if monotonic() - at < CONFLICTS_COUNT_FOR]) > 1 else ''

    def _listen(self) -> None:
        offset: int | None = None
        pause, is_introduced, asked = 1.0, False, time()
        shown_menu: Menu = []
        while not self.stopped.is_set():
            try:
                if not is_introduced:
                    self._api.call('deleteWebhook')
                    is_introduced = True
                if shown_menu != (menu := self._menu()):
                    shown_menu = menu
                    self._show_menu(menu)
                before, began = asked, monotonic()
                updates = self._api.updates(offset, WAIT, WANTED)
                is_at_once = monotonic() - began < 1
                while updates and may_go_on(updates[-1]) and not self.stopped.wait(PIECES_WAIT):
                    # With the same offset all of them come again.
                    count, updates = len(updates), self._api.updates(offset, 0, WANTED) or updates
                    if len(updates) == count:
                        break
                # What came at once had waited; a tap doesn't tell for how long.
                asked = time()
                self._take(updates, before if is_at_once else asked)
                # Also downwards: after a quiet week the ids begin anew.
                offset, pause = updates[-1]['update_id'] + 1 if updates else offset, 1.0
            except TelegramError as error:
                if error.is_final:
                    return self.fail('Telegram refuses the bot token. Copy it again from BotFather.')
                is_introduced = not error.says('webhook')
                if error.code == 409 and is_introduced:
                    logging.warning('Another program reads the messages of this Telegram bot')
                    self._conflicts = [*self._conflicts[-1:], monotonic()]
                pause = self.rest(pause, f'Telegram: {error}')
            except Busy as error:
                self.stopped.wait(error.seconds)
            except Exception as error:  # Also one in an update that nobody foresaw: the next ones still count.
                pause = self.rest(pause, f'Telegram: {str(error) or type(error).__name__}')

    def _show_menu(self, menu: Menu) -> None:
        """Telegram can refuse one for hours when it has changed often, and what is said matters more."""
        try:
            self._api.call('setMyCommands', commands=menu)
        except (TelegramError, Busy) as error:
            logging.warning('Telegram took no menu: %s', error)

    def _take(self, updates: list[dict[str, Any]], tapped_after: float) -> None:
        known = set(self._store.get('handed', []))
        messages: list[Message] = []
        latest: dict[str, Any] = {}
        for update in updates:
            sender = sender_of(update)
            if update['update_id'] in known or not sender:
                continue
            if sender != self.owner:
                self.meet(sender, *introduction_of(update))
            else:
                self._sender.is_blocked = False
                if tap := update.get('callback_query'):
                    Thread(target=self._acknowledge, args=(tap['id'],), daemon=True).start()
                if message := self._read(update):
                    sent = (update.get('message') or {}).get('date')
                    # In whole seconds, so up to one later.
                    sent_at = sent + 1 - self._api.clock_ahead if sent else tapped_after
                    message = {**message, 'sent_at': round(sent_at * 1000), 'update_ids': [update['update_id']]}
                    if messages and goes_on(latest, update):
                        numbers = [*messages[-1]['update_ids'], update['update_id']]
                        message = {**joined(messages.pop(), message), 'update_ids': numbers}
                    messages.append(message)
                    latest = update
        if messages and not self.stopped.is_set():
            self._inbox.put(messages)
            self._inbox.wait_until_empty(self.stopped.is_set)

    def _read(self, update: dict[str, Any]) -> Message | None:
        try:
            return read_update(update, self._api.download)
        except (KeyError, TypeError, AttributeError) as error:
            logging.warning('Telegram sent a message of an unknown form: %r', error)
            return None

    def _acknowledge(self, tap: str) -> None:
        """Else the button keeps turning."""
        try:
            self._api.call('answerCallbackQuery', callback_query_id=tap)
        except (TelegramError, Busy, OSError):
            pass
