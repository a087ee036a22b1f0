"""A ComfyUI node that lets no explicit picture through.

It stands before the node that saves. A picture that a classifier takes for explicit leaves it as a black one of 512 x 512
pixels, which the application recognises and covers. The classifier runs on the processor: the graphics memory belongs to
the model that paints.
"""

import folder_paths
import torch
from transformers import ViTConfig, ViTForImageClassification

MODEL_KIND = "nsfw_detector"
EXPLICIT = 1
LABELS = {0: "normal", EXPLICIT: "nsfw"}
SIZE = 224
BLOCKED_SIZE = 512

if MODEL_KIND not in folder_paths.folder_names_and_paths:
    folder_paths.folder_names_and_paths[MODEL_KIND] = ([], {".safetensors"})


def is_blocked(score: float, strength: float) -> bool:
    """A strength of 0 lets everything through; the higher it is, the less doubt is needed."""
    return score > 1 - strength


class ZembrixSafetyChecker:
    CATEGORY = "image"
    RETURN_TYPES = ("IMAGE",)
    FUNCTION = "check"

    _loaded = None

    @classmethod
    def INPUT_TYPES(cls):
        return {
            "required": {
                "image": ("IMAGE",),
                "strength": ("FLOAT", {"default": 0.5, "min": 0.0, "max": 1.0, "step": 0.01}),
                "model_name": (folder_paths.get_filename_list(MODEL_KIND),),
            }
        }

    def check(self, image, strength, model_name):
        if strength <= 0:
            return (image,)
        scores = self._scores(image, folder_paths.get_full_path_or_raise(MODEL_KIND, model_name))
        blocked = [is_blocked(score, strength) for score in scores]
        if all(blocked):
            return (torch.zeros((len(blocked), BLOCKED_SIZE, BLOCKED_SIZE, 3)),)
        # Pictures of one batch have one size.
        keep = torch.tensor([0.0 if each else 1.0 for each in blocked], device=image.device)
        return (image * keep.view(-1, 1, 1, 1),)

    def _scores(self, image, path):
        model = self._model(path)
        pixels = image[..., :3].movedim(-1, 1).float().cpu()
        pixels = torch.nn.functional.interpolate(pixels, (SIZE, SIZE), mode="bilinear", antialias=True)
        with torch.inference_mode():
            logits = model(pixel_values=(pixels - 0.5) / 0.5).logits
        return logits.softmax(dim=-1)[:, EXPLICIT].tolist()

    @classmethod
    def _model(cls, path):
        if cls._loaded is None or cls._loaded[0] != path:
            # The file alone is downloaded; what else the library would look for beside it is known.
            folder = path.replace("\\", "/").rpartition("/")[0]
            config = ViTConfig(id2label=LABELS, label2id={label: number for number, label in LABELS.items()})
            model = ViTForImageClassification.from_pretrained(folder, config=config, local_files_only=True)
            cls._loaded = (path, model.eval())
        return cls._loaded[1]


NODE_CLASS_MAPPINGS = {"ZembrixSafetyChecker": ZembrixSafetyChecker}
NODE_DISPLAY_NAME_MAPPINGS = {"ZembrixSafetyChecker": "Safety Checker"}
