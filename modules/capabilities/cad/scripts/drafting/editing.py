"""Carries out all operations of an edit or none, and changes nothing that they don't name."""

from functools import cached_property

from ezdxf.entities import DXFTagStorage
from ezdxf.math import Vec2

from .draw_order import DrawOrder
from .drawing_file import MODERN_VERSION
from .entities import is_drafted_block, layer_of, set_layer, written_text
from .failure import CadFailure, counted, finding
from .layers import ensure_layer, label_style
from .outlines import Outlines
from .selection import select

# Some programs refuse older files that say which entities lie above others.
ORDERED_VERSION = "AC1018"
# The limits for the matches of one selector, and for all entities that one request may add.
MAX_MATCHED = 5_000
MAX_CREATED = 20_000
# An agent reads all of these and can ask for the rest.
MAX_SAMPLES = 100


class Editor:
    """The changes of one request and their result."""

    def __init__(self, document):
        self.document = document
        self.model = document.modelspace()
        self.outlines = Outlines(document)
        self.matched = 0
        self.touched = {}
        self.created = set()
        self.modified = set()
        self.moved = set()
        self.deleted = set()
        # Those that belong below lines and texts, with the one that each copies.
        self.areas = {}
        self.findings = []

    @cached_property
    def order(self):
        return DrawOrder(self.document)

    def apply(self, operations):
        for index, operation in enumerate(operations):
            try:
                getattr(self, OPERATIONS[operation["op"]])(operation)
            except CadFailure as failure:
                message = f"operations[{index}] ({operation['op']}): {failure} Nothing was changed."
                raise CadFailure(message, failure.code, failure.findings) from None
        self.free_hatches()
        self.check_places()
        self.arrange_areas()

    def plan(self, operation_count):
        return {
            "operationCount": operation_count,
            "matchedCount": self.matched,
            "sampleHandles": list(self.touched)[:MAX_SAMPLES],
            "wouldCreate": len(self.created),
            "wouldModify": len(self.modified),
            "wouldDelete": len(self.deleted),
        }

    def select(self, operation):
        entities = select(self.document, self.outlines, operation["selector"], self.findings)
        if not entities:
            raise CadFailure("No entity matches the selector.", "cad.selection")
        if len(entities) > MAX_MATCHED:
            message = (
                f"The selector matches {counted(len(entities), 'entity', 'entities')}; {MAX_MATCHED:,} is the most."
            )
            raise CadFailure(message, "cad.selection")
        self.matched += len(entities)
        self.touched.update((entity.dxf.handle, None) for entity in entities)
        self.tell_locked(entities)
        return entities

    def tell_locked(self, entities):
        for name in {layer_of(entity) for entity in entities}:
            if name in self.document.layers and self.document.layers.get(name).is_locked():
                self.findings.append(
                    finding("cad.locked_layer", "Entities of a locked layer were changed.", layer=name)
                )

    def move(self, operation):
        for entity in self.select(operation):
            shift(entity, operation["dx"], operation["dy"])
            self.moved.add(entity.dxf.handle)
            self.note_modified(entity)

    def copy(self, operation):
        # What lies below others is copied before them.
        entities = sorted(self.select(operation), key=self.order.place)
        count = operation.get("count", 1)
        self.expect(len(entities) * count)
        for step in range(1, count + 1):
            for entity in entities:
                twin = duplicate(entity, self.model)
                self.add(twin, operation["dx"] * step, operation["dy"] * step)
                if entity in self.areas or (entity.dxftype() == "HATCH" and self.order.is_sent_back(entity)):
                    self.areas[twin] = entity

    def delete(self, operation):
        for entity in self.select(operation):
            handle = entity.dxf.handle
            self.model.delete_entity(entity)
            self.modified.discard(handle)
            if handle in self.created:
                self.created.remove(handle)
            else:
                self.deleted.add(handle)

    def set_layer(self, operation):
        selector = operation["selector"]
        # People rename a layer by moving all that lies on it.
        is_renamed = selector["kind"] == "layer" and "entityType" not in selector
        self.use_layer(operation["layer"], selector["layer"] if is_renamed else "0")
        for entity in self.select(operation):
            set_layer(entity, operation["layer"])
            self.note_modified(entity)

    def draw_polyline(self, operation):
        self.use_modern_version()
        is_closed = operation.get("closed", False)
        self.add(self.model.add_lwpolyline(operation["points"], close=is_closed, dxfattribs=self.on_layer(operation)))

    def draw_text(self, operation):
        text = written_text("\n".join(operation["text"].splitlines()).replace("\t", " "))
        height = operation["height"]
        attributes = {**self.on_layer(operation), "style": label_style(self.document)}
        rotation = operation.get("rotationDeg", 0)
        if "\n" in text:
            self.use_modern_version()
            attributes |= {"char_height": height, "rotation": rotation, "attachment_point": 7}
            content = text.replace("\\", "\\\\").replace("{", "\\{").replace("}", "\\}").replace("\n", "\\P")
            label = self.model.add_mtext(content, dxfattribs=attributes)
            label.dxf.insert = operation["position"]
        else:
            label = self.model.add_text(text, height=height, rotation=rotation, dxfattribs=attributes)
            label.set_placement(operation["position"])
        self.add(label)

    def draw_hatch(self, operation):
        self.use_modern_version()
        if is_flat(operation["boundary"]):
            raise CadFailure("The boundary encloses no area.", "cad.geometry")
        hatch = self.model.add_hatch(color=256, dxfattribs=self.on_layer(operation))
        hatch.paths.add_polyline_path(operation["boundary"], is_closed=True)
        self.add(hatch)
        self.areas[hatch] = None

    def insert_block(self, operation):
        block = self.document.blocks.get(operation["name"])
        if block is None or not is_drafted_block(block):
            names = [found.name for found in self.document.blocks if is_drafted_block(found)]
            known = f"It has {', '.join(names[:20])}." if names else "It has none."
            raise CadFailure(f'The drawing has no block "{operation["name"]}". {known}', "cad.block_missing")
        scale = operation.get("scale", 1)
        attributes = {
            **self.on_layer(operation),
            "rotation": operation.get("rotationDeg", 0),
            "xscale": scale,
            "yscale": scale,
            "zscale": scale,
        }
        insert = self.model.add_blockref(block.name, operation["position"], dxfattribs=attributes)
        insert.add_auto_attribs({})
        for definition in block.get_const_attdefs():
            insert.delete_attrib(definition.dxf.tag, ignore=True)  # These are shown by the block itself.
        self.add(insert)

    def on_layer(self, operation):
        self.use_layer(operation["layer"])
        return {"layer": operation["layer"]}

    def use_layer(self, name, former="0"):
        if ensure_layer(self.document, name, former):
            self.findings.append(finding("cad.layer_created", "The layer is new and visible.", "info", layer=name))
        layer = self.document.layers.get(name)
        if layer.is_off() or layer.is_frozen():
            self.findings.append(
                finding("cad.hidden_layer", "The layer is hidden, and so is what lies on it.", layer=name)
            )

    def use_modern_version(self):
        if self.document.dxfversion == "AC1009":
            self.document.dxfversion = MODERN_VERSION
            message = "The drawing was of DXF R12, which has no such entity; it is now of DXF R2010."
            self.findings.append(finding("cad.version", message, "info"))

    def expect(self, number):
        if len(self.created) + number > MAX_CREATED:
            raise CadFailure(f"One edit can make {MAX_CREATED:,} entities at most.", "cad.too_many")

    def add(self, entity, dx=0.0, dy=0.0):
        self.expect(1)
        if dx or dy:
            shift(entity, dx, dy)
        self.created.add(entity.dxf.handle)
        self.touched[entity.dxf.handle] = None

    def note_modified(self, entity):
        if entity.dxf.handle not in self.created:
            self.modified.add(entity.dxf.handle)

    def check_places(self):
        for handle in self.created | self.moved:
            entity = self.document.entitydb.get(handle)
            if entity is not None and entity.is_alive and not self.outlines.points(entity) and handle in self.outlines.lost:
                message = f"{entity.dxftype()} {handle} would be more than 100,000 km away. Nothing was changed."
                raise CadFailure(message, "cad.coordinates")

    def arrange_areas(self):
        areas = {area: original for area, original in self.areas.items() if area.is_alive}
        if areas and DrawOrder(self.document).put_below_markings(areas) and self.document.dxfversion < ORDERED_VERSION:
            self.document.dxfversion = ORDERED_VERSION
            message = "So that the new areas cover nothing, the drawing is now of DXF R2004 instead of R2000."
            self.findings.append(finding("cad.version", message, "info"))

    def free_hatches(self):
        """Detaches a hatch from its boundary if only one of the two was changed."""
        for hatch in self.model.query("HATCH"):
            boundaries = {handle for path in hatch.paths for handle in path.source_boundary_objects}
            together = boundaries | {hatch.dxf.handle}
            if boundaries and (boundaries & self.deleted or (together & self.moved and not together <= self.moved)):
                hatch.remove_association()
                message = "The hatch no longer follows its boundary: only one of them was changed."
                self.findings.append(finding("cad.hatch", message, entity=hatch))


OPERATIONS = {
    "move": "move",
    "copy": "copy",
    "delete": "delete",
    "setLayer": "set_layer",
    "drawPolyline": "draw_polyline",
    "drawText": "draw_text",
    "drawHatch": "draw_hatch",
    "insertBlock": "insert_block",
}


def is_flat(corners):
    first, *others = Vec2.list(corners)
    arms = [corner - first for corner in others]
    longest = max(arms, key=lambda arm: arm.magnitude)
    return all(abs(longest.det(arm)) <= 1e-9 * longest.magnitude for arm in arms)


def shift(entity, dx, dy):
    try:
        if isinstance(entity, DXFTagStorage):
            raise NotImplementedError
        entity.translate(dx, dy, 0)
    except (NotImplementedError, AttributeError, TypeError):
        raise fixed(entity, "moved") from None


def duplicate(entity, model):
    try:
        twin = entity.copy()
    except Exception:
        raise fixed(entity, "copied") from None
    if twin.dxftype() == "HATCH":
        # Otherwise the copy would follow the boundary of the original.
        twin.remove_association()
    model.add_entity(twin)
    return twin


def fixed(entity, done):
    message = f"An entity of the type {entity.dxftype()} can't be {done} here (handle {entity.dxf.handle})."
    return CadFailure(message, "cad.unsupported")
