"""Starts the service: `python web_api.py --port 58000`.

ZMBX_LOOPBACK_TOKEN   what every request must carry
ZMBX_STATE_DIR        where to remember what was handed over; without it that is forgotten at the end
ZMBX_TELEGRAM_API     where Telegram answers, for tests
ZMBX_SLACK_API        where Slack answers, for tests
"""

import os
import signal
import sys
from pathlib import Path

shared = Path(__file__).resolve().parent.parent / 'shared'
sys.path += [str(shared), str(shared / 'packages')]

from api import Api
from lan.channel import LanChannel
from loopback import serve
from slack.channel import SlackChannel
from store import Store
from telegram.channel import TelegramChannel


def main() -> None:
    folder = os.environ.get('ZMBX_STATE_DIR')
    store = lambda name: Store(Path(folder, f'{name}.json') if folder else None)
    api = Api(
        {
            'telegram': TelegramChannel(
                os.environ.get('ZMBX_TELEGRAM_API') or 'https://api.telegram.org', store('telegram')
            ),
            'slack': SlackChannel(os.environ.get('ZMBX_SLACK_API') or 'https://slack.com/api', store('slack')),
            'local-web': LanChannel(store('local-web')),
        }
    )
    signal.signal(signal.SIGTERM, lambda *_: end(api))
    serve('Carries messages between Zembrix and the channels of the Home Agent.', api.answer, api.end)


def end(api: Api) -> None:
    api.end()
    os._exit(0)


if __name__ == '__main__':
    main()
