"""Starts the service: `python web_api.py --port 59000`.

ZMBX_LOOPBACK_TOKEN     what every request must carry
HF_ENDPOINT             the address of the model hub, or of a mirror
HF_HUB_DOWNLOAD_TIMEOUT after how many seconds without an answer a connection to the hub counts as broken
ZMBX_HUB_PATIENCE       how many seconds a download waits for a hub that has gone, before it fails
"""

import logging
import os
import stat
import sys
from argparse import ArgumentParser
from threading import Thread

from api import Api
from hub import HubSettings
from server import Server


def main() -> None:
    parser = ArgumentParser(description='Finds, sizes, checks and downloads models.')
    parser.add_argument('--port', type=int, required=True)
    port = parser.parse_args().port
    token = os.environ.get('ZMBX_LOOPBACK_TOKEN')
    if not token:
        sys.exit('ZMBX_LOOPBACK_TOKEN is not set')
    hub = HubSettings(
        address=os.environ.get('HF_ENDPOINT') or 'https://huggingface.co',
        silence=float(os.environ.get('HF_HUB_DOWNLOAD_TIMEOUT') or 10),
        patience=float(os.environ.get('ZMBX_HUB_PATIENCE') or 300),
    )
    # The application takes the level of a message from the first word of its line.
    logging.basicConfig(stream=sys.stdout, format='%(levelname)s %(message)s', level=logging.INFO)
    with Server(port, token, Api(hub)) as server:
        logging.info('Serving on port %d', server.server_address[1])
        Thread(target=end_with_application, daemon=True).start()
        server.serve_forever()


def end_with_application() -> None:
    """The application holds the other end of the standard input, which closes even when it is killed."""
    if sys.stdin and stat.S_IFMT(os.fstat(0).st_mode) in (stat.S_IFIFO, stat.S_IFSOCK):
        sys.stdin.buffer.read()
        os._exit(0)


if __name__ == '__main__':
    main()
