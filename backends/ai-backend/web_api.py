"""Starts the service: `python web_api.py --port 59000`.

ZMBX_LOOPBACK_TOKEN     what every request must carry
HF_ENDPOINT             the address of the model hub, or of a mirror
HF_HUB_DOWNLOAD_TIMEOUT after how many seconds without an answer a connection to the hub counts as broken
ZMBX_HUB_PATIENCE       how many seconds a download waits for a hub that has gone, before it fails
"""

import os
import sys
from pathlib import Path

shared = Path(__file__).resolve().parent.parent / 'shared'
sys.path += [str(shared), str(shared / 'packages')]

from api import Api
from hub import HubSettings
from loopback import serve

if __name__ == '__main__':
    hub = HubSettings(
        address=os.environ.get('HF_ENDPOINT') or 'https://huggingface.co',
        silence=float(os.environ.get('HF_HUB_DOWNLOAD_TIMEOUT') or 10),
        patience=float(os.environ.get('ZMBX_HUB_PATIENCE') or 300),
    )
    serve('Finds, sizes, checks and downloads models.', Api(hub).answer)
