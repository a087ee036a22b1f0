"""Models as the hub has them: their files, their size, and whether this user may have them."""

from collections.abc import Callable
from concurrent.futures import ThreadPoolExecutor
from functools import cached_property
from itertools import chain
from typing import TypeVar

from hub import Hub, HubFile, NotOnHub
from models import BadName, Model

T = TypeVar('T')


class HubModel:
    def __init__(self, hub: Hub, model: Model) -> None:
        """Fails when the hub doesn't have the model."""
        self._hub = hub
        self.model = model
        self.repository = hub.repository(model.repository)
        self._paths = model.choose(self.repository)

    @cached_property
    def files(self) -> list[HubFile]:
        return [self._hub.file(self.repository, path) for path in self._paths]

    @property
    def size(self) -> int:
        return sum(file.size for file in self.files)

    def is_readable(self) -> bool:
        """Whether a download with this token would get it."""
        if not self.repository.gated:
            return True
        # Everybody may read a gated model's description, so the largest file tells.
        largest = max(self._paths, key=lambda path: self.repository.files[path].get('size') or 0)
        return self._hub.can_read(self.repository, largest)


def ask_about(hub: Hub, models: list[Model], question: Callable[[HubModel], T]) -> list[tuple[Model, T]]:
    """The models with the answers. Those that the hub doesn't have, or keeps from this user, are left out."""

    def ask(model: Model) -> list[tuple[Model, T]]:
        try:
            return [(model, question(HubModel(hub, model)))]
        except (NotOnHub, BadName):
            return []

    with ThreadPoolExecutor(8) as pool:
        return list(chain.from_iterable(pool.map(ask, models)))
