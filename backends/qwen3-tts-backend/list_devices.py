"""Prints the devices that this service can run on, as JSON. Imports no engine: those print too."""

import sys
from pathlib import Path

sys.path.append(str(Path(__file__).resolve().parent.parent / 'shared'))

from devices import print_devices

print_devices()
