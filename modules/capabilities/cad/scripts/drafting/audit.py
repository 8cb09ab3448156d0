"""Finds faults in a document. The library repairs what it can, in memory, and deletes what it can't keep."""

import re
from collections import defaultdict
from dataclasses import dataclass, field

from ezdxf.audit import AuditError
from ezdxf.entities import DXFGraphic, DXFTagStorage

from .dimensions import draw_missing
from .entities import layer_of
from .failure import CadFailure, counted, finding

MOST_FAULTS_TOLD = 50
MOST_CAUSES_TOLD = 10
MOST_HANDLES_TOLD = 10
MAX_HANDLES = 500
# The flags of a block that stands for another file.
EXTERNAL = 4 | 8
UNKNOWN_LOOKS = frozenset(["SHAPE", "TOLERANCE", "OLEFRAME", "OLE2FRAME"])
# The form in which the library names an entity in its messages.
NAMED_ENTITY = re.compile(r"\(#([0-9A-Fa-f]+)\)")


@dataclass(frozen=True)
class LostEntity:
    """An entity that an audit deleted, with its content."""

    kind: str
    handle: str
    layer: str
    missing_block: str | None

    @property
    def cause(self):
        if self.missing_block is not None:
            return f'The block "{self.missing_block}" is missing'
        # Scripts often forget to draw the lines of a dimension.
        return "Dimension without its lines, call render()" if self.kind == "DIMENSION" else f"Damaged {self.kind}"


@dataclass
class Audit:
    faults: list = field(default_factory=list)
    lost: list = field(default_factory=list)
    # The messages about faults that were repaired without losing anything.
    mended: list = field(default_factory=list)
    # The message about dimensions that were drawn, because they had no lines.
    drawn: list = field(default_factory=list)

    def findings(self):
        found = [*self.faults, *self.loss(), *self.drawn]
        if self.mended:
            number = counted(len(self.mended), "small fault")
            message = f"{number} that importing or saving the file puts right, such as: {self.mended[0]}"
            found.append(finding("cad.mendable", message, "info"))
        return found

    def loss(self):
        """Returns one warning for all losses, so that it can't be overlooked among the others."""
        if not self.lost:
            return []
        verb = "entity can't be drawn and is" if len(self.lost) == 1 else "entities can't be drawn and are"
        message = f"{len(self.lost):,} {verb} left out. {self.describe_loss()}"
        if any(entity.missing_block is not None for entity in self.lost):
            message += " Define the missing blocks in the file and submit it again."
        return [finding("cad.lost", message, details={"handles": [entity.handle for entity in self.lost[:MAX_HANDLES]]})]

    def describe_loss(self):
        by_cause = defaultdict(list)
        for entity in self.lost:
            by_cause[entity.cause].append(entity.handle)
        told = [f"{cause}: {listed(handles)}." for cause, handles in list(by_cause.items())[:MOST_CAUSES_TOLD]]
        if len(by_cause) > MOST_CAUSES_TOLD:
            told.append(f"There are {len(by_cause) - MOST_CAUSES_TOLD} more causes.")
        return " ".join(told)


def listed(handles):
    named = ", ".join(handles[:MOST_HANDLES_TOLD])
    return named if len(handles) <= MOST_HANDLES_TOLD else f"{named} and {len(handles) - MOST_HANDLES_TOLD} more"


def audit(document, was_damaged=False, earlier=None):
    """Repairs the document. To keep its earlier state, save it before this call. `earlier` is the revision that it was
    made from."""
    drawn = draw_missing(document, earlier)
    # A deleted entity no longer knows what it was.
    known = [(entity, entity.dxf.handle, layer_of(entity), inserted_block(entity)) for entity in contents(document)]
    try:
        auditor = document.audit()
    except RecursionError:
        raise CadFailure("The drawing's blocks are nested too deeply.", "cad.too_deep") from None
    result = Audit(drawn=drawn)
    if was_damaged:
        message = "The file's structure is damaged. What could be read was recovered; importing it makes a sound copy."
        result.faults.append(finding("cad.audit", message))
    # An empty style for parallel lines harms nobody.
    errors = [error for error in auditor.errors if error.code != AuditError.INVALID_MLINESTYLE_ELEMENT_COUNT]
    for problem in errors[:MOST_FAULTS_TOLD]:
        result.faults.append(finding("cad.audit", problem.message or "Unnamed fault.", entity=alive(problem.entity)))
    result.lost = [
        LostEntity(entity.dxftype(), handle or "?", layer, block if is_missing(document, block) else None)
        for entity, handle, layer, block in known
        if not entity.is_alive
    ]
    lost = {entity.handle for entity in result.lost}
    result.mended = [fix.message for fix in auditor.fixes if lost.isdisjoint(NAMED_ENTITY.findall(fix.message))]
    for block in document.blocks:
        block.purge()  # Otherwise the deleted ones would still be counted.
    return result


def external_references(document):
    """Returns one warning for each inserted file, because its content isn't in the drawing."""
    found = []
    for entity in shown_contents(document):
        block = document.blocks.get(inserted_block(entity) or "")
        if block is not None and not len(block) and block.block.dxf.flags & EXTERNAL:
            file = block.block.dxf.get("xref_path") or block.name
            message = f'"{file}" is an external reference: its content is missing. Bind it in your CAD program first.'
            found.append(finding("cad.external", message, entity=entity))
    return found


def without_picture(document):
    """Returns a warning for each entity that neither the canvas nor a preview shows."""
    return [
        finding("cad.invisible", f"{entity.dxftype()} is in the file but can't be shown.", entity=entity)
        for entity in shown_contents(document)
        if entity.dxftype() in UNKNOWN_LOOKS or (isinstance(entity, DXFTagStorage) and not entity.proxy_graphic)
    ]


def shown_contents(document):
    """Returns what the model and its blocks contain, without the sheets."""
    return [entity for block in document.blocks if not block.is_any_paperspace for entity in block]


def contents(document):
    return [entity for block in document.blocks for entity in block]


def inserted_block(entity):
    return entity.dxf.get("name", "") if entity.dxftype() == "INSERT" else None


def is_missing(document, block):
    return block is not None and block not in document.blocks


def alive(entity):
    return entity if isinstance(entity, DXFGraphic) and entity.is_alive else None
