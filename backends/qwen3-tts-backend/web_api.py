"""Starts the service: `python web_api.py --port 57000`. It never downloads a model.

ZMBX_LOOPBACK_TOKEN          what every request must carry
QWEN3_TTS_MODEL              the folder of the model with the built-in speakers
QWEN3_TTS_VOICE_DESIGN_MODEL the folder of the model that invents a speaker from a description
QWEN3_TTS_VOICE_CLONE_MODEL  the folder of the model that speaks like a recording
QWEN3_TTS_DEVICE             such as "cuda:0" or "cpu"; without it the best there is
QWEN3_TTS_ATTN               how the models compute attention
"""

import sys
from pathlib import Path

shared = Path(__file__).resolve().parent.parent / 'shared'
sys.path += [str(shared), str(shared / 'packages')]

from api import Api
from loopback import serve

if __name__ == '__main__':
    serve('Turns text into speech.', Api().answer)
