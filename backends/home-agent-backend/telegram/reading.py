"""Turns what Telegram tells into messages for the application."""

from base64 import b64encode
from collections.abc import Callable
from typing import Any

from inbox import Message
from markup import units
from outbox import Busy
from refusals import NOT_READ, UNREADABLE, too_large
from telegram.api import TelegramError

UNREADABLE_KINDS = ('video', 'video_note', 'animation', 'sticker', 'location', 'contact', 'poll', 'venue')
# Telegram's apps cut what is longer, and its servers take white space off the ends.
LONGEST_TEXT = 4096
CUT_TEXT = LONGEST_TEXT - 96
# Between the pieces, in seconds.
LONGEST_GAP = 3


def may_go_on(update: dict[str, Any]) -> bool:
    """A long text and an album come in pieces."""
    message = update.get('message') or {}
    return 'media_group_id' in message or units(message.get('text') or '') >= CUT_TEXT


def goes_on(earlier: dict[str, Any], later: dict[str, Any]) -> bool:
    first, second = (update.get('message') or {} for update in (earlier, later))
    if 'media_group_id' in first:
        return first['media_group_id'] == second.get('media_group_id')
    is_near = second.get('date', 0) - first.get('date', 0) <= LONGEST_GAP
    return is_near and may_go_on(earlier) and 'text' in second and not second['text'].startswith('/')


def joined(first: Message, second: Message) -> Message:
    texts = [message['text'] for message in (first, second) if message.get('text') not in (None, '[image]')]
    between = '' if len(texts) == 2 and units(texts[0]) % LONGEST_TEXT == 0 else '\n'
    files = {name: [*first.get(name, []), *second.get(name, [])] for name in ('images', 'audio', 'documents')}
    text = between.join(texts) or first.get('text')
    return {**second, **first, **({'text': text} if text else {}), **{name: all for name, all in files.items() if all}}


def read_update(update: dict[str, Any], download: Callable[[str], bytes]) -> Message | None:
    """Nothing for what isn't said to anybody, such as a pinned message."""
    if tap := update.get('callback_query'):
        message = tap.get('message') or {}
        return {'chat_id': str(tap['from']['id']), 'callback': tap.get('data', ''), 'reply_target': _id_of(message)}
    message = update.get('message') or {}
    text = message.get('text') or message.get('caption')
    found: Message = {
        'chat_id': str(message['chat']['id']) if message else '',
        'reply_target': _id_of(message),
        **({'text': text} if text else {}),
    }
    if answered := message.get('reply_to_message'):
        found['reply_to'] = _id_of(answered)
    try:
        found.update(_files(message, download))
    except TelegramError as error:
        found.update(too_large('20 MB') if error.says('too big') else NOT_READ)
    except (OSError, Busy):
        found.update(NOT_READ)
    if 'images' not in found and any(kind in message for kind in UNREADABLE_KINDS):
        found.update(UNREADABLE)
    if 'images' in found:
        found.setdefault('text', '[image]')
    return found if len(found) > 2 + ('reply_to' in found) else None


def sender_of(update: dict[str, Any]) -> str | None:
    """Nobody's in a group: whoever is paired could be overheard there."""
    tap = update.get('callback_query')
    message = (tap.get('message') if tap else update.get('message')) or {}
    chat, sender = message.get('chat') or {}, (tap or message).get('from') or {}
    is_private = chat.get('type') == 'private' and chat.get('id') == sender.get('id')
    return str(sender['id']) if is_private else None


def introduction_of(update: dict[str, Any]) -> tuple[str, str]:
    """The sender's name, and what was said."""
    message = update.get('callback_query') or update.get('message') or {}
    sender = message.get('from') or {}
    name = ' '.join(sender[part] for part in ('first_name', 'last_name') if sender.get(part))
    account = f'@{sender["username"]}' if sender.get('username') else ''
    return ' '.join(filter(None, (name, account))), message.get('text') or message.get('caption') or ''


def _id_of(message: dict[str, Any]) -> str:
    return str(message.get('message_id', ''))


def _files(message: dict[str, Any], download: Callable[[str], bytes]) -> Message:
    def content(file: dict[str, Any], mime: str) -> dict[str, str]:
        return {'mime': mime, 'data_base64': b64encode(download(file['file_id'])).decode()}

    if photo := message.get('photo'):
        return {'images': [content(photo[-1], 'image/jpeg')]}
    if voice := message.get('voice') or message.get('audio'):
        return {'audio': [content(voice, voice.get('mime_type') or 'audio/ogg')]}
    if not (document := message.get('document')):
        return {}
    mime = document.get('mime_type') or 'application/octet-stream'
    # The application looks at the picture itself, and says what it can't read.
    if mime.startswith('image/'):
        return {'images': [content(document, mime)]}
    # Also the voice messages of other messengers, when somebody hands them on.
    if mime.startswith('audio/'):
        return {'audio': [content(document, mime)]}
    if 'animation' in message:
        return {}
    return {'documents': [{'filename': document.get('file_name') or '', **content(document, mime)}]}
