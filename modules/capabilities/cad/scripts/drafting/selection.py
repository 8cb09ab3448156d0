"""Finds the entities of the model that a selector means."""

from .entities import layer_of
from .failure import CadFailure


def select(document, outlines, selector):
    """In the order of the drawing. Bounds take what lies wholly inside, so that nothing passing by is touched."""
    model = document.modelspace()
    if selector["kind"] == "handle":
        entity = find(document, selector["handle"])
        if entity is None:
            message = (
                f"No entity of the drawing's model has the handle {selector['handle']}. Inspect the drawing again."
            )
            raise CadFailure(message, "cad.selection")
        return [entity]
    wanted_type = selector.get("entityType")
    wanted_layer = selector["layer"].lower() if "layer" in selector else None
    found = [
        entity
        for entity in model
        if (wanted_type is None or entity.dxftype() == wanted_type)
        and (wanted_layer is None or layer_of(entity).lower() == wanted_layer)
    ]
    if selector["kind"] == "layer":
        return found
    return [entity for entity in found if is_inside(outlines.bounds(entity), selector["min"], selector["max"])]


def find(document, handle):
    entity = document.entitydb.get(handle)
    if entity is None or not entity.is_alive or entity.dxf.owner != document.modelspace().layout_key:
        return None
    return entity


def is_inside(bounds, lower, upper):
    if bounds is None:
        return False
    left, bottom, right, top = bounds
    return left >= lower[0] and bottom >= lower[1] and right <= upper[0] and top <= upper[1]
