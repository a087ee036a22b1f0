"""Prints the devices that the maker's toolkit can run models on, as one JSON object."""

import importlib
import json

TOOLKIT = "karvex"


def devices():
    toolkit = importlib.import_module(TOOLKIT)
    return [{"id": device_id, "name": name} for device_id, name in toolkit.list_devices()]


def answer():
    try:
        return {"success": True, "devices": devices()}
    except Exception as error:  # whatever the toolkit fails with, the caller asks elsewhere
        return {"success": False, "error": f"{type(error).__name__}: {error}"}


if __name__ == "__main__":
    print(json.dumps(answer()))
