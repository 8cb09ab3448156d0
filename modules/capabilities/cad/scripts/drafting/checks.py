"""The rules for checking a drawing. Each check names the entities at fault, so that they can be found."""

import re
from collections import Counter, defaultdict

from .audit import audit, external_references, without_picture
from .entities import TEXT_TYPES, layer_of, text_of
from .failure import counted, finding, shorten
from .linework import gaps, overlaps
from .outlines import enclosing
from .units import UNCERTAIN_UNITS, declared_units, doubtful_units, is_small, units_of

# If something lies apart from the rest by this many times the width of the rest, everything else is tiny on the screen.
STRAY_DISTANCE = 50
# With fewer entities, it is unclear which of them belong together.
FEWEST_FOR_STRAYS = 10
SINGLE_FINDINGS = 25
# Characters that appear where an encoding was lost.
LOST_CHARACTERS = re.compile("[\ufffd\udc80-\udcff]|\\?{3,}")
UNPLOTTED_LAYER = "defpoints"
SIMPLE_TYPES = frozenset(["LINE", "LWPOLYLINE", "CIRCLE", "ARC"])


class Report:
    """Collects checks and their findings."""

    def __init__(self, is_strict):
        self.is_strict = is_strict
        self.checks = []
        self.diagnostics = []

    def check(self, name, passed, found, message=None, is_failure=False):
        """`found` contains diagnostics, which `message` summarises in one sentence."""
        if not found:
            self.checks.append({"id": name, "status": "pass", "message": passed, "count": 0})
            return
        status = "fail" if is_failure or self.is_strict else "warning"
        self.checks.append({"id": name, "status": status, "message": shorten(message, 1_000), "count": len(found)})
        self.diagnostics += found[:SINGLE_FINDINGS]

    @property
    def is_passed(self):
        return all(check["status"] != "fail" for check in self.checks)


def check_drawing(document, outlines, policy, was_damaged):
    report = Report(policy == "strict")
    check_structure(report, document, was_damaged)
    measured = [(entity, outlines.bounds(entity)) for entity in document.modelspace()]
    extents = enclosing(bounds for _, bounds in measured)
    check_units(report, document, extents)
    check_content(report, measured, outlines)
    check_texts(report, document)
    if policy != "basic":
        check_layers(report, document)
        # Small drawings may be in metres, whatever they declare.
        tolerance = 1.0 if units_of(document) == "mm" and not is_small(extents) else 0.001
        check_overlaps(report, document, tolerance)
        check_gaps(report, document, tolerance)
    return report


def check_structure(report, document, was_damaged):
    state = audit(document, was_damaged)
    message = f"The file has {counted(len(state.faults), 'fault')} in its structure."
    report.check("structure", "The file is sound.", state.faults, message, is_failure=True)
    lost = [
        finding("cad.lost", f"{entity.cause}.", handle=entity.handle, layer=entity.layer) for entity in state.lost
    ]
    external, unseen = external_references(document), without_picture(document)
    told = [
        f"{counted(len(lost), 'entity', 'entities')} can't be drawn. {state.describe_loss()}" if lost else "",
        f"{counted(len(external), 'external reference is', 'external references are')} missing." if external else "",
        f"{counted(len(unseen), 'entity', 'entities')} can't be shown, but stay in the file." if unseen else "",
    ]
    found = [*lost, *external, *unseen]
    report.check("entities", "Every entity can be drawn.", found, " ".join(filter(None, told)), is_failure=bool(lost))


def check_units(report, document, extents):
    found = doubtful_units(document, extents)
    message = "The drawing is probably in m, not in mm."
    if document.units in UNCERTAIN_UNITS:
        found = [finding("cad.units", f"The drawing declares {declared_units(document)}.")]
        message = "The drawing is neither in m nor in mm."
    report.check("units", f"The drawing is in {declared_units(document)}.", found, message)


def check_content(report, measured, outlines):
    """Reports an empty drawing, one without any extent, and entities far away from everything else."""
    if not measured:
        empty = [finding("cad.empty", "The drawing's model is empty.")]
        report.check("content", "", empty, "There is nothing in the drawing.", is_failure=True)
        return
    placed = [(entity, bounds) for entity, bounds in measured if bounds]
    found = [
        finding("cad.no_size", f"This {entity.dxftype()} has no length.", entity=entity)
        for entity, (left, bottom, right, top) in placed
        if entity.dxftype() in SIMPLE_TYPES and left == right and bottom == top
    ]
    found += [
        finding("cad.coordinates", "Its coordinates can't be a place.", entity=entity)
        for entity, bounds in measured
        if entity.dxf.handle in outlines.lost or (entity.dxftype() in SIMPLE_TYPES and not bounds)
    ]
    found += [
        finding("cad.stray", "It lies far away from everything else.", entity=entity) for entity in strays(placed)
    ]
    message = f"{counted(len(found), 'entity', 'entities')} without size or far away from the rest."
    passed = counted(len(measured), "entity", "entities")
    passed += ", all in one place." if len(placed) >= FEWEST_FOR_STRAYS else "."
    report.check("content", passed, found, message)


def strays(placed):
    """Returns what is outside the middle half by many times its width."""
    if len(placed) < FEWEST_FOR_STRAYS:
        return []
    centers = [((left + right) / 2, (bottom + top) / 2) for _, (left, bottom, right, top) in placed]
    limits = []
    for axis in (0, 1):
        ordered = sorted(center[axis] for center in centers)
        limits.append((ordered[len(ordered) // 4], ordered[-1 - len(ordered) // 4]))
    size = max(high - low for low, high in limits)
    if size == 0:
        return []
    reach = STRAY_DISTANCE * size
    return [
        entity
        for (entity, _), center in zip(placed, centers)
        if any(not low - reach <= part <= high + reach for part, (low, high) in zip(center, limits))
    ]


def check_texts(report, document):
    found = []
    for entity in document.modelspace():
        if entity.dxftype() not in TEXT_TYPES:
            continue
        text = text_of(entity)
        if not text.strip():
            found.append(finding("cad.text_missing", "The text is empty.", entity=entity))
        elif LOST_CHARACTERS.search(text):
            message = f'The text has lost its characters: "{text[:80]}".'
            found.append(finding("cad.text_lost", message, entity=entity))
    message = f"{counted(len(found), 'text is', 'texts are')} empty or unreadable."
    report.check("texts", "No text is empty or garbled.", found, message)


def check_layers(report, document):
    found = []
    for entity in document.modelspace():
        layer = layer_of(entity)
        if layer == "0":
            found.append(finding("cad.layer", "It lies on layer 0, which is for the content of blocks.", entity=entity))
        elif layer.lower() == UNPLOTTED_LAYER:
            found.append(finding("cad.layer", "It lies on a layer that is never printed.", entity=entity))
        elif layer not in document.layers:
            found.append(finding("cad.layer", "Its layer is not defined.", entity=entity))
    found += misplaced_texts(document)
    message = f"{counted(len(found), 'entity is', 'entities are')} on the wrong layer."
    report.check("layers", "Every entity has a layer of its kind.", found, message)


def misplaced_texts(document):
    """Returns a few texts among many lines, if the drawing has layers for texts."""
    kinds = defaultdict(Counter)
    for entity in document.modelspace():
        kinds[layer_of(entity).lower()][entity.dxftype() in TEXT_TYPES] += 1
    if not any(counts[True] > counts[False] for counts in kinds.values()):
        return []
    drawn = {layer for layer, counts in kinds.items() if layer != "0" and counts[False] >= 10 * counts[True]}
    return [
        finding("cad.layer", "A text on a layer of lines; others have layers of their own.", entity=entity)
        for entity in document.modelspace()
        if entity.dxftype() in TEXT_TYPES and layer_of(entity).lower() in drawn
    ]


def check_overlaps(report, document, tolerance):
    found = [
        finding("cad.overlap", f"It lies on {other.dxf.handle}, of the same layer.", entity=entity)
        for entity, other in overlaps(document.modelspace(), tolerance)
    ]
    message = f"{counted(len(found), 'entity lies', 'entities lie')} on top of another one."
    report.check("overlaps", "Nothing is drawn twice.", found, message)


def check_gaps(report, document, tolerance):
    found = [
        finding(
            "cad.gap",
            f"It ends {distance:.3g} drawing units before {other.dxf.handle}.",
            entity=entity,
            details={"position": [round(part, 6) for part in place], "other": other.dxf.handle},
        )
        for entity, other, place, distance in gaps(document.modelspace(), tolerance)
    ]
    message = f"{counted(len(found), 'line ends', 'lines end')} just before the next one."
    report.check("gaps", "Lines that should meet do meet.", found, message)
