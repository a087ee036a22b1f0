"""Nodes that leave the picture to another server of the application, which tells them where it listens."""

import json

from .image_api import png_of, post_form, post_json, to_tensor

DESCRIPTION = {
    "base_url": ("STRING", {"default": ""}),
    "text": ("STRING", {"multiline": True, "default": ""}),
    "seed": ("INT", {"default": 0, "min": 0, "max": 0xFFFFFFFF}),
    "steps": ("INT", {"default": 6, "min": 1, "max": 200}),
    # The servers work on blocks of 16 pixels.
    "width": ("INT", {"default": 512, "min": 64, "max": 4096, "step": 16}),
    "height": ("INT", {"default": 512, "min": 64, "max": 4096, "step": 16}),
}


class ServerNode:
    CATEGORY = "image/Zembrix"
    FUNCTION = "generate"
    RETURN_TYPES = ("IMAGE",)
    INPUTS = DESCRIPTION

    @classmethod
    def INPUT_TYPES(cls):
        return {"required": cls.INPUTS}


def model_server_request(model, text, seed, steps, width, height):
    return {
        "model": model,
        "prompt": text,
        "size": f"{width}x{height}",
        "rng_seed": seed,
        "num_inference_steps": steps,
        "response_format": "b64_json",
    }


class OpenAICompatibleImageGeneration(ServerNode):
    INPUTS = {"model": ("STRING", {"default": ""}), **DESCRIPTION}

    def generate(self, base_url, **description):
        return (to_tensor(post_json(f"{base_url}/images/generations", model_server_request(**description))),)


class OpenAICompatibleImageEdit(ServerNode):
    INPUTS = {"image": ("IMAGE",), **OpenAICompatibleImageGeneration.INPUTS}

    def generate(self, image, base_url, **description):
        answer = post_form(f"{base_url}/images/edits", model_server_request(**description), png_of(image))
        return (to_tensor(answer),)


class ZavavivEvEvuzudImageGeneration(ServerNode):
    def generate(self, base_url, text, seed, steps, width, height):
        # What the server's image endpoint has no field for travels in the prompt.
        more = json.dumps({"seed": seed, "sample_params": {"sample_steps": steps}})
        body = {"prompt": f"{text}<sd_cpp_extra_args>{more}</sd_cpp_extra_args>", "size": f"{width}x{height}", "n": 1}
        return (to_tensor(post_json(f"{base_url}/v1/images/generations", body)),)


NODE_CLASS_MAPPINGS = {
    "OpenAICompatibleImageGeneration": OpenAICompatibleImageGeneration,
    "OpenAICompatibleImageEdit": OpenAICompatibleImageEdit,
    "ZavavivEvEvuzudImageGeneration": ZavavivEvEvuzudImageGeneration,
}
NODE_DISPLAY_NAME_MAPPINGS = {
    "OpenAICompatibleImageGeneration": "Image from the model server",
    "OpenAICompatibleImageEdit": "Edited image from the model server",
    "ZavavivEvEvuzudImageGeneration": "Image from sd-server",
}
