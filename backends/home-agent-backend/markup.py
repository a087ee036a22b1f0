"""
Cuts messages that are too long for a messenger: at a paragraph, a line or a word where there is one, never inside a sign,
and so that every part has its own markup. Lengths are those of UTF-16, as the messengers count.
"""

import re
from html import unescape

# An opening or closing tag, an entity, or one sign.
HTML_PIECE = re.compile(r'<(/?)([a-z]+)[^>]*>|&(?:lt|gt|amp|quot|#\d+);|.', re.DOTALL | re.IGNORECASE)
# What stands between two signs of Slack's markup, a link, or an entity.
MRKDWN_SPAN = re.compile(r'<[^<>]*>|&(?:lt|gt|amp);|`[^`\n]+`|(?<!\w)([*_~])(?=\S)[^\n]*?\S\1(?!\w)')
BREAKS = ('\n\n', '\n', ' ')
FENCE = '```'


def units(text: str) -> int:
    return len(text) + sum(character > '\uffff' for character in text)


def plain_text(html: str) -> str:
    return unescape(re.sub(r'<[^>]*>', '', re.sub(r'<br\s*/?>', '\n', html)))


def clip(text: str, limit: int) -> str:
    """The first signs that fit."""
    while units(text) > limit:
        text = text[: len(text) - max(1, (units(text) - limit) // 2)]
    return text


def split_html(html: str, limit: int, most_tags: int | None = None) -> list[str]:
    """Counts what is read: no tags, and an entity as one sign. Tags have a limit of their own."""
    parts: list[str] = []
    while True:
        head, rest = _cut_html(html, limit, most_tags or len(html))
        parts.append(head)
        if not rest:
            return [part for part in parts if plain_text(part).strip()] or [html[:0]]
        html = rest


def _cut_html(html: str, limit: int, most_tags: int) -> tuple[str, str]:
    length, tags, open_tags = 0, 0, []
    # For each kind of break the last place behind it, with the tags that are open there.
    places: dict[str, tuple[int, list[tuple[str, str]]]] = {}
    for piece in HTML_PIECE.finditer(html):
        closes, tag = piece[1], piece[2]
        if tag and closes:
            if open_tags:
                open_tags.pop()
            continue
        if tag:
            tags += 1
            if tags <= most_tags:
                open_tags.append((tag, piece[0]))
                continue
        else:
            length += units(unescape(piece[0]))
        if length > limit or tags > most_tags:
            for kind in BREAKS:
                # A part that is nearly empty is worse than a break inside a paragraph.
                if kind in places and places[kind][0] > piece.start() // 2:
                    return _close(html, *places[kind])
            return _close(html, piece.start(), open_tags)
        for kind in BREAKS:
            if html.endswith(kind, 0, piece.end()):
                places[kind] = piece.end(), list(open_tags)
    return html, ''


def _close(html: str, at: int, open_tags: list[tuple[str, str]]) -> tuple[str, str]:
    closing = ''.join(f'</{tag}>' for tag, _ in reversed(open_tags))
    opening = ''.join(whole for _, whole in open_tags)
    return html[:at].rstrip() + closing, opening + (html[at:] if opening else html[at:].lstrip('\n'))


def split_mrkdwn(text: str, limit: int) -> list[str]:
    """Only blocks of code reach over lines in Slack's markup: they are closed and opened again, the others not cut."""
    parts: list[str] = []
    while units(text) > limit:
        at = _place_to_cut(text, len(clip(text, limit - 2 * len(FENCE))))
        head, text = text[:at].rstrip(), text[at:].lstrip('\n')
        if head.count(FENCE) % 2:
            head, text = f'{head}\n{FENCE}', f'{FENCE}\n{text}'
        parts.append(head)
    return [*parts, text] if text.strip() or not parts else parts


def _place_to_cut(text: str, room: int) -> int:
    # What is longer than a part has to be cut anyway, and a line with many single signs is slow to look through.
    marked = [(span.start(), span.end()) for span in MRKDWN_SPAN.finditer(text, 0, 2 * room) if span.start() < room]
    for kind in BREAKS:
        at = room
        while (at := text.rfind(kind, room // 2, at)) >= 0:
            if not any(start < at < end for start, end in marked):
                return at + len(kind)
    # A cut right behind the opening of a block of code would leave the same text again.
    return next((start for start, end in marked if len(FENCE) + 1 < start < room < end), room)
