"""Starts the service: `python web_api.py --port 58000`.

ZMBX_LOOPBACK_TOKEN   what every request must carry
ZMBX_STATE_DIR        where to remember what was handed over; without it that is forgotten at the end
ZMBX_TELEGRAM_API     where Telegram answers, for tests
ZMBX_SLACK_API        where Slack answers, for tests
"""

import logging
import os
import signal
import stat
import sys
from argparse import ArgumentParser
from pathlib import Path
from threading import Thread

from channel import Channel
from lan.channel import LanChannel
from server import Server
from slack.channel import SlackChannel
from store import Store
from telegram.channel import TelegramChannel


def main() -> None:
    parser = ArgumentParser(description='Carries messages between Zembrix and the channels of the Home Agent.')
    parser.add_argument('--port', type=int, required=True)
    port = parser.parse_args().port
    token = os.environ.get('ZMBX_LOOPBACK_TOKEN')
    if not token:
        sys.exit('ZMBX_LOOPBACK_TOKEN is not set')
    # The application takes the level of a message from the first word of its line.
    logging.basicConfig(stream=sys.stdout, format='%(levelname)s %(message)s', level=logging.INFO)

    folder = os.environ.get('ZMBX_STATE_DIR')
    store = lambda name: Store(Path(folder, f'{name}.json') if folder else None)
    channels = {
        'telegram': TelegramChannel(os.environ.get('ZMBX_TELEGRAM_API') or 'https://api.telegram.org', store('telegram')),
        'slack': SlackChannel(os.environ.get('ZMBX_SLACK_API') or 'https://slack.com/api', store('slack')),
        'local-web': LanChannel(store('local-web')),
    }
    signal.signal(signal.SIGTERM, lambda *_: end(channels))
    with Server(port, token, channels) as server:
        logging.info('Serving on port %d', server.server_address[1])
        Thread(target=end_with_application, args=(channels,), daemon=True).start()
        server.serve_forever()


def end_with_application(channels: dict[str, Channel]) -> None:
    """The application holds the other end of the standard input, which closes even when it is killed."""
    if sys.stdin and stat.S_IFMT(os.fstat(0).st_mode) in (stat.S_IFIFO, stat.S_IFSOCK):
        sys.stdin.buffer.read()
        end(channels)


def end(channels: dict[str, Channel]) -> None:
    """What the application has just collected is noted first, or it would come again."""
    for channel in channels.values():
        channel.inbox.close()
    os._exit(0)


if __name__ == '__main__':
    main()
