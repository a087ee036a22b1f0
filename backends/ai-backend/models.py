"""What callers ask for: one model each, named as on the hub."""

import re
from dataclasses import dataclass
from functools import cached_property

from hub import NotOnHub, Repository

# The same weights once more, for other programs: a speech model would take three times its size.
COPIED_WEIGHTS = re.compile(r'(.*/)?[^/]*(pytorch|tf|flax)_model[^/]*\.(bin|h5|msgpack)(\.index\.json)?')
SPLIT_MODEL = re.compile(r'(?P<name>.+)-\d{5}-of-(?P<parts>(?!00000)\d{5})\.gguf')


class BadName(Exception):
    """No name of a model, or one that would lead out of the model folder."""


@dataclass(frozen=True)
class Model:
    repo_id: str
    """ "owner/name" for a whole repository, "owner/name/path" for a file or folder in it."""
    kind: str
    folder: str = ''
    """Where models of this kind belong; empty while the user has set no such folder."""

    @property
    def repository(self) -> str:
        return '/'.join(self._parts[:2])

    @property
    def path(self) -> str:
        return '/'.join(self._parts[2:])

    @cached_property
    def files(self) -> list[str]:
        """The files that `path` stands for, if it names a file. A split GGUF model is named by one of its parts."""
        split = SPLIT_MODEL.fullmatch(self.path)
        if not split:
            return [self.path]
        parts = int(split['parts'])
        return [f'{split["name"]}-{part:05}-of-{parts:05}.gguf' for part in range(1, parts + 1)]

    def choose(self, repository: Repository) -> list[str]:
        """The files of the repository that make up this model."""
        if all(file in repository.files for file in self.files):
            return self.files
        folder = f'{self.path}/' if self.path else ''
        inside = [file for file in repository.files if file.startswith(folder)]
        if not inside:
            raise NotOnHub(f'{repository.name} has no {self.path or "files"}')
        with_weights = {file.rpartition('/')[0] for file in inside if file.endswith('.safetensors')}
        return [
            file
            for file in inside
            if not (COPIED_WEIGHTS.fullmatch(file) and file.rpartition('/')[0] in with_weights)
        ]

    @cached_property
    def _parts(self) -> list[str]:
        parts = safe_parts(self.repo_id)
        if len(parts) < 2:
            raise BadName(f'"{self.repo_id}" does not name an owner and a model')
        return parts


def safe_parts(path: str) -> list[str]:
    """The parts of a path that stays below the folder it is put into, on every system."""
    parts = path.split('/')
    for part in parts:
        # Windows drops dots and blanks at the end of a name, and gives "\" and ":" a meaning.
        if not part.strip('. ') or re.search(r'[\\:\x00-\x1f]', part):
            raise BadName(f'"{path}" can not be used as a path')
    return parts
