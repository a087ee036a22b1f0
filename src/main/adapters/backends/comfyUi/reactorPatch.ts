/**
 * The face-swap node judges pictures by itself, and too strictly for faces. In the one version that presets pin, its judge
 * is replaced by this one, which blocks only what it is sure of.
 */

/** In lower case, as it is compared. */
export const REACTOR_NODE = 'gourieff/comfyui-reactor@d2318ad140582c6d0b68c51df342319b502006ed'

export const SFW_MODULE = `from PIL import Image
from transformers import pipeline
from transformers import logging as transformers_logging

from scripts.reactor_logger import logger

transformers_logging.set_verbosity_error()

SURE = 0.965


def nsfw_image(img_path: str, model_path: str) -> bool:
    with Image.open(img_path) as image:
        labels = pipeline("image-classification", model=model_path)(image)
    logger.status(f"Safety check: {labels}")
    return any(entry["label"] == "nsfw" and entry["score"] > SURE for entry in labels)
`
