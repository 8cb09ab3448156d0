"""Finds the entities of the model that match a selector."""

from .entities import layer_of
from .failure import CadFailure, finding
from .outlines import INFINITE_TYPES

MOST_HANDLES_TOLD = 50


def select(document, outlines, selector, findings):
    """Returns the entities in the order of the drawing. Bounds match only what is completely inside, so that nothing
    that merely passes by is changed. Entities that can't be located are named in the findings."""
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
    measured = [(entity, outlines.bounds(entity)) for entity in found]
    tell_unmeasured([entity for entity, bounds in measured if bounds is None], findings)
    return [entity for entity, bounds in measured if bounds and is_inside(bounds, selector["min"], selector["max"])]


def tell_unmeasured(entities, findings):
    """Endless lines are never inside any bounds. Anything else that can't be measured might be."""
    unknown = [entity for entity in entities if entity.dxftype() not in INFINITE_TYPES]
    if unknown:
        kinds = ", ".join(sorted({entity.dxftype() for entity in unknown}))
        verb = "entity of the drawing wasn't" if len(unknown) == 1 else "entities of the drawing weren't"
        message = f"{len(unknown):,} {verb} looked for in the bounds, as nobody can tell where they lie: {kinds}."
        handles = [entity.dxf.handle for entity in unknown[:MOST_HANDLES_TOLD]]
        findings.append(finding("cad.unmeasured", f"{message} Select them by handle.", details={"handles": handles}))


def find(document, handle):
    entity = document.entitydb.get(handle)
    if entity is None or not entity.is_alive or entity.dxf.owner != document.modelspace().layout_key:
        return None
    return entity


def is_inside(bounds, lower, upper):
    left, bottom, right, top = bounds
    return left >= lower[0] and bottom >= lower[1] and right <= upper[0] and top <= upper[1]
