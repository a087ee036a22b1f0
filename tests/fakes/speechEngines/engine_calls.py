"""What the stand-ins were asked to do: one JSON object a line in the file that FAKE_ENGINE_CALLS names."""

import json
import os


def note(**call: object) -> None:
    if path := os.environ.get('FAKE_ENGINE_CALLS'):
        with open(path, 'a') as file:
            file.write(json.dumps(call) + '\n')
