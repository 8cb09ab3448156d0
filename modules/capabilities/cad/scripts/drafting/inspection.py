"""Describes the content of a drawing, in answers that leave the agent room to think."""

import hashlib
import json
import re
from collections import Counter

from .audit import audit
from .drawing_file import open_drawing
from .entities import LISTED_TYPES, is_drafted_block, layer_of, text_of
from .failure import MAX_LISTED, CadFailure, counted, finding, shorten
from .geometry import describe, number
from .job import sha256
from .outlines import Outlines
from .selection import MOST_HANDLES_TOLD, find, select
from .units import UNCERTAIN_UNITS, UNIT_CODES, declared_units, doubtful_units, told_units, units_of

MAX_RECORDS = 1_000
MAX_TEXT = 500
# A page ends at this size even if more entities were requested. The cursor leads to the next one.
PAGE_BYTES = 240_000
LAYER_NAME = re.compile(r'[^\x00-\x1f<>/\\":;?*|,=]{1,255}')


def inspect(job):
    request = job.request
    path = job.workspace_file(request["path"])
    digest = sha256(path)
    document, was_damaged = open_drawing(path, request["path"])
    warnings = audit(document, was_damaged).findings()
    outlines = Outlines(document)
    sections = set(request["include"])
    result = {
        "protocol": "brelk-cad",
        "version": "1.0",
        "summary": {**summarize(document, outlines, warnings), "sha256": digest},
    }
    if "layers" in sections:
        result["layers"] = layers(document, warnings)
    if sections & {"entities", "geometry"} or "selector" in request or "selectionHandles" in request:
        page = EntityPage(request, digest, "geometry" in sections)
        result["entities"] = page.read(chosen(document, outlines, request, warnings), outlines, warnings)
        if page.next_cursor:
            result["nextCursor"] = page.next_cursor
    if "blocks" in sections:
        drafted = [block for block in document.blocks if is_drafted_block(block)]
        records = [{"name": shorten(block.name, 255), "entityCount": len(block)} for block in drafted]
        result["blocks"] = first_records(records, "blocks", warnings)
    if "textStyles" in sections:
        styles = [
            {"name": shorten(style.dxf.name, 255), "font": shorten(style.dxf.font, 255) or "txt"}
            for style in document.styles
            if style.dxf.name.strip()
        ]
        result["textStyles"] = first_records(styles, "text styles", warnings)
    result["warnings"] = warnings[:MAX_LISTED]
    return result


def summarize(document, outlines, warnings):
    model = document.modelspace()
    units = units_of(document)
    if document.units in UNCERTAIN_UNITS:
        message = f"The drawing declares {declared_units(document)}; drawings here are in {' or '.join(UNIT_CODES)}."
        warnings.append(finding("cad.units", message, "info"))
    elif units is None:
        warnings.append(told_units(document))
    extents = measured_extents(document, outlines, warnings)
    warnings += doubtful_units(document, extents and (*extents["min"], *extents["max"]))
    return {
        "units": units,
        "extents": extents,
        "layerCount": len(document.layers),
        "entityCount": len(model),
        "blockCount": sum(is_drafted_block(block) for block in document.blocks),
    }


def measured_extents(document, outlines, warnings):
    """Returns the extents of everything that lies at a possible place, and names the rest."""
    extents = outlines.extents(document.modelspace())
    if outlines.lost:
        number = counted(len(outlines.lost), "entity", "entities")
        message = f"The extents leave out {number} with coordinates that can't be a place, more than 100,000 km away."
        handles = sorted(outlines.lost)[:MOST_HANDLES_TOLD]
        warnings.append(finding("cad.extents", f"{message} Delete them.", details={"handles": handles}))
    return told_extents(extents)


def told_extents(bounds):
    if bounds is None:
        return None
    left, bottom, right, top = map(number, bounds)
    return {"min": [left, bottom], "max": [right, top]}


def layers(document, warnings):
    counts = Counter(layer_of(entity).lower() for entity in document.modelspace())
    records = []
    for layer in document.layers:
        name = layer.dxf.name
        if not LAYER_NAME.fullmatch(name):
            warnings.append(
                finding("cad.layer_name", f'The layer "{name}" has no usable name and is not listed.', "info")
            )
            counts.pop(name.lower(), None)
            continue
        records.append(
            {
                "name": name,
                "entityCount": counts.pop(name.lower(), 0),
                "color": min(256, abs(layer.dxf.color)),
                "linetype": shorten(layer.dxf.linetype, 120) or "Continuous",
            }
        )
    for state, names in (
        ("hidden", [layer.dxf.name for layer in document.layers if layer.is_off() or layer.is_frozen()]),
        ("locked", [layer.dxf.name for layer in document.layers if layer.is_locked()]),
    ):
        if names:
            warnings.append(finding("cad.layer_state", f"These layers are {state}: {', '.join(names[:50])}.", "info"))
    for name, count in counts.items():
        message = f"{counted(count, 'entity', 'entities')} on a layer without definition."
        warnings.append(finding("cad.layer_missing", message, layer=name))
    return first_records(records, "layers", warnings)


def first_records(records, what, warnings):
    if len(records) > MAX_RECORDS:
        warnings.append(finding("cad.shortened", f"Only the first {MAX_RECORDS} of {len(records)} {what} are listed."))
    return records[:MAX_RECORDS]


def chosen(document, outlines, request, warnings):
    if "selector" in request:
        return select(document, outlines, request["selector"], warnings)
    if "selectionHandles" not in request:
        return list(document.modelspace())
    found = {handle: find(document, handle) for handle in request["selectionHandles"]}
    missing = [handle for handle, entity in found.items() if entity is None]
    if missing:
        message = f"{counted(len(missing), 'selected entity is', 'selected entities are')} not in the drawing."
        warnings.append(finding("cad.selection", message, details={"handles": missing}))
    return [entity for entity in found.values() if entity is not None]


class EntityPage:
    """One page of entities. Its cursor is valid only for the same question about the same file."""

    def __init__(self, request, digest, has_geometry):
        question = json.dumps([digest, request.get("selector"), request.get("selectionHandles")])
        self.question = hashlib.sha256(question.encode()).hexdigest()[:16]
        self.start = self.position(request["cursor"]) if "cursor" in request else 0
        self.limit = request["limit"]
        self.has_geometry = has_geometry
        self.next_cursor = None

    def position(self, cursor):
        offset, _, question = cursor.partition("-")
        if question != self.question or not offset.isdecimal():
            raise CadFailure("The cursor belongs to another version of the drawing or another selection. Begin again.")
        return int(offset)

    def read(self, entities, outlines, warnings):
        listed = [entity for entity in entities if entity.dxftype() in LISTED_TYPES]
        if self.start == 0:
            tell_unlisted([entity for entity in entities if entity.dxftype() not in LISTED_TYPES], warnings)
        records, size = [], 0
        for entity in listed[self.start : self.start + self.limit]:
            record = self.record(entity, outlines)
            size += len(json.dumps(record))
            if records and size > PAGE_BYTES:
                break
            records.append(record)
        end = self.start + len(records)
        if end < len(listed):
            self.next_cursor = f"{end}-{self.question}"
        return records

    def record(self, entity, outlines):
        layer = layer_of(entity)
        record = {
            "handle": entity.dxf.handle,
            "type": entity.dxftype(),
            "layer": layer if LAYER_NAME.fullmatch(layer) else "0",
        }
        if bounds := told_extents(outlines.bounds(entity)):
            record["bounds"] = bounds
        if text := shorten(text_of(entity), MAX_TEXT):
            record["text"] = text
        if self.has_geometry:
            geometry, is_part = describe(entity)
            if geometry:
                record["geometry"] = geometry
            if is_part:
                record["geometryTruncated"] = True
        return record


def tell_unlisted(entities, warnings):
    """Reports dimensions, splines and the like, which can be edited but have no description in the answer."""
    for kind, count in Counter(entity.dxftype() for entity in entities).items():
        handles = [entity.dxf.handle for entity in entities if entity.dxftype() == kind][:50]
        message = (
            f"{counted(count, 'entity', 'entities')} of the type {kind} can be edited by handle but are not listed."
        )
        warnings.append(finding("cad.unlisted", message, "info", details={"type": kind, "handles": handles}))
