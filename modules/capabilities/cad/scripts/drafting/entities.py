"""What all entities have in common, including those that the library keeps without understanding them."""

import re

from ezdxf.entities import DXFTagStorage
from ezdxf.lldxf.types import dxftag
from ezdxf.render.arrows import ARROWS

# The types that the host's contracts can name.
LISTED_TYPES = frozenset(
    ["LINE", "LWPOLYLINE", "POLYLINE", "CIRCLE", "ARC", "TEXT", "MTEXT", "POINT", "INSERT", "HATCH"]
)
TEXT_TYPES = frozenset(["TEXT", "MTEXT"])
CONTROL_CHARACTERS = re.compile("[\x00-\x09\x0b-\x1f\x7f-\x9f]")


def layer_of(entity):
    if isinstance(entity, DXFTagStorage):
        return entity.graphic_properties().get("layer", "0")
    return entity.dxf.get("layer", "0")


def set_layer(entity, name):
    if not isinstance(entity, DXFTagStorage):
        entity.dxf.layer = name
        return
    tags = entity.xtags.get_subclass("AcDbEntity")
    tags.set_first(dxftag(8, name))


def text_of(entity):
    """Returns what people read: the text itself, or the attributes of an inserted block."""
    kind = entity.dxftype()
    if kind == "TEXT":
        return entity.plain_text()
    if kind == "MTEXT":
        return entity.all_columns_plain_text()
    if kind == "INSERT":
        return "; ".join(f"{attribute.dxf.tag}: {attribute.plain_text()}" for attribute in entity.attribs)
    return ""


def written_text(text):
    """Returns the text as a drawing stores it, where a caret begins a control character unless a space follows."""
    return CONTROL_CHARACTERS.sub("", text).replace("^", "^ ")


def is_drafted_block(block):
    """Whether a person created the block, which excludes sheets and the parts of dimensions."""
    is_arrow = block.name.startswith("_") and ARROWS.is_acad_arrow(ARROWS.arrow_name(block.name))
    return not block.is_any_layout and not block.name.startswith("*") and not is_arrow
