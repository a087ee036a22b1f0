"""Where a model lies on this machine, finished or not. The application's scans and the backends rely on this layout."""

import hashlib
import logging
import os
import shutil
from collections.abc import Iterable
from contextlib import suppress
from functools import partial
from pathlib import Path

from downloads.partial_file import bytes_here
from hub import HubFile
from models import BadName, Model, safe_parts
from patience import patiently

# Kinds that ComfyUI's nodes load as plain files, and from ComfyUI's own tree: the kind, and its folder in that tree.
COMFYUI_KINDS = {'faceswap': 'insightface', 'facerestore': 'facerestore_models'}
COMFYUI_MODELS = Path(__file__).resolve().parent.parent / 'ComfyUI' / 'models'


class ModelPlace:
    def __init__(self, model: Model) -> None:
        self.folder = Path(model.folder)
        if not model.folder or not self.folder.is_absolute():
            raise BadName(f'No folder is set for models of the kind "{model.kind}"')
        self._model = model
        self._repository = self.folder / model.repository.replace('/', '---')
        # Holds an unfinished model. The application knows such folders by the form of their names.
        self._workspace = self.folder / f'{hashlib.sha256(model.repo_id.encode()).hexdigest()[:16]}_tmp'

    def holds_model(self) -> bool:
        """Whether the whole model is here. The hub isn't asked: the answer must come offline too."""
        if self._model.path and all(self.target(file).is_file() for file in self._model.files):
            self._copy_for_comfyui()
            return True
        folder = self._repository / self._model.path
        return folder.is_dir() and any(folder.iterdir()) and not self._workspace.exists()

    def target(self, file: str) -> Path:
        parts = safe_parts(file)
        if self._model.kind in COMFYUI_KINDS and file in self._model.files:
            return self.folder / '---'.join([self._repository.name, *parts])
        return self._repository.joinpath(*parts)

    def begin(self) -> None:
        """Notes whose parts lie here, so that the application can offer to delete them."""
        self._workspace.mkdir(parents=True, exist_ok=True)
        patiently(lambda: (self._workspace / 'name.txt').write_text(self._model.repo_id, encoding='utf-8'))

    def finished(self, file: HubFile) -> Path:
        """Where a complete and checked file waits for the rest of its model."""
        name = f'{file.path}\n{file.size}\n{file.content_id}'
        return self._workspace / hashlib.sha256(name.encode()).hexdigest()[:32]

    def unfinished(self, file: HubFile) -> Path:
        return self.finished(file).with_suffix('.part')

    def bytes_missing(self, files: Iterable[HubFile]) -> int:
        return sum(file.size - self._bytes_here(file) for file in files)

    def _bytes_here(self, file: HubFile) -> int:
        target, unfinished = self.target(file.path), self.unfinished(file)
        if self.finished(file).exists() or (target.is_file() and target.stat().st_size == file.size):
            return file.size
        return bytes_here(unfinished)

    def publish(self, files: Iterable[HubFile]) -> None:
        """Puts the finished files where the model belongs."""
        for file in files:
            finished, target = self.finished(file), self.target(file.path)
            if finished.exists():
                target.parent.mkdir(parents=True, exist_ok=True)
                patiently(partial(finished.replace, target))
        # While it is there, the model counts as unfinished.
        with suppress(OSError):
            patiently(lambda: shutil.rmtree(self._workspace))
        self._copy_for_comfyui()

    def _copy_for_comfyui(self) -> None:
        """Done at every check too: a new installation of ComfyUI begins without these copies."""
        kind = COMFYUI_KINDS.get(self._model.kind)
        if not kind or not COMFYUI_MODELS.is_dir():
            return
        for source in map(self.target, self._model.files):
            copy = COMFYUI_MODELS / kind / source.name
            try:
                if source.is_file() and not copy.exists():
                    copy.parent.mkdir(parents=True, exist_ok=True)
                    _link_or_copy(source, copy)
            except OSError as error:
                logging.warning('ComfyUI got no copy of %s: %s', source, error)


def is_placed_by_hand(model: Model) -> bool:
    """A file that the user put into the folder is named by its path there."""
    folder = Path(model.folder)
    return folder.is_absolute() and folder.joinpath(*safe_parts(model.repo_id)).is_file()


def _link_or_copy(source: Path, copy: Path) -> None:
    try:
        os.link(source, copy)
    except OSError:  # Another drive, or a file system without links.
        unfinished = copy.with_name(f'{copy.name}.part')
        shutil.copyfile(source, unfinished)
        patiently(lambda: unfinished.replace(copy))
