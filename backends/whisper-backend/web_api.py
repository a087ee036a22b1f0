"""Starts the service: `python web_api.py --port 56000`. It never downloads a model.

ZMBX_LOOPBACK_TOKEN what every request must carry
WHISPER_MODEL_DIR   the folder that holds a folder for each model
WHISPER_DEVICE      such as "cuda:0" or "cpu"; without it the best there is
"""

import sys
from pathlib import Path

shared = Path(__file__).resolve().parent.parent / 'shared'
sys.path += [str(shared), str(shared / 'packages')]

from api import Api
from loopback import serve

if __name__ == '__main__':
    serve('Writes down speech.', Api().answer)
