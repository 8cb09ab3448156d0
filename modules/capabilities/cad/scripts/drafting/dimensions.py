"""Keeps dimensions true: their styles, their lines, and the numbers that they read."""

import re

from ezdxf import units
from ezdxf.entities import Dimension, DimStyle
from ezdxf.math import Vec3

from .entities import TEXT_TYPES, text_of
from .failure import counted, finding

# Styles with feet and inches.
IMPERIAL = frozenset([3, 4, 5])
LENGTHS = frozenset([Dimension.LINEAR, Dimension.ALIGNED, Dimension.DIAMETER, Dimension.RADIUS])
# For an angle, the library often takes the other side of its arc.
DRAWN = LENGTHS | {Dimension.ORDINATE}
# What a style means by leaving it out. The library would save other values.
LEFT_OUT = {
    **{"dimtxt": 0.18, "dimasz": 0.18, "dimexo": 0.0625, "dimexe": 0.18, "dimgap": 0.09},
    **{"dimdli": 0.38, "dimcen": 0.09, "dimtad": 0, "dimtih": 1, "dimtoh": 1, "dimtofl": 0, "dimtolj": 1},
    **{"dimdsep": ord("."), "dimdec": 4, "dimzin": 0, "dimadec": 0, "dimazin": 0, "dimtdec": 4, "dimtzin": 0},
    **{"dimaltf": 25.4, "dimaltd": 2, "dimalttd": 2},
}
NUMBER = re.compile(r"\d+(?:[.,'’]\d+|[ \u00a0\u202f]\d{3}(?!\d))*")
MOST_TOLD = 50


def complete_styles(document):
    for style in document.dimstyles:
        for name, value in LEFT_OUT.items():
            if not style.dxf.hasattr(name):
                style.dxf.set(name, value)


def restore_styles(document, earlier):
    """Takes back what the library has added while a script saved the drawing. Returns whether there was anything. Without
    dimensions this isn't worth writing a large drawing once more."""
    if not any(isinstance(entity, Dimension) for entity in document.entitydb.values()):
        return False
    added = [
        (style, name)
        for style in document.dimstyles
        if earlier.dimstyles.has_entry(style.dxf.name)
        for name, value in LEFT_OUT.items()
        if earlier.dimstyles.get(style.dxf.name).dxf.get(name) == value != style.dxf.get(name)
        and style.dxf.get(name) == DimStyle.DXFATTRIBS.get(name).default
    ]
    for style, name in added:
        style.dxf.set(name, LEFT_OUT[name])
    return bool(added)


def draw_missing(document, earlier=None):
    """Draws the dimensions without lines and tells what they read. The number is written as in the earlier revision.
    What can't be drawn is left to the audit."""
    found = [entity for block in document.blocks for entity in block if entity.dxftype() == "DIMENSION"]
    missing = [
        entity
        for entity in found
        if entity.dimtype in DRAWN and not entity.is_dimensional_constraint and not entity.get_geometry_block()
    ]
    drawn = [entity for entity in missing if draw(entity, earlier and earlier.entitydb.get(entity.dxf.handle))]
    if not drawn:
        return []
    numbers = ", ".join(f'{entity.dxf.handle} reads "{shown_text(entity)}"' for entity in drawn[:MOST_TOLD])
    number = counted(len(drawn), "dimension")
    message = f"Importing or submitting the file draws the missing lines of {number}: {numbers}."
    return [finding("cad.dimension", message, "info")]


def draw(dimension, twin):
    """Returns whether the library can draw it. Only the lines and the number change, while CAD programs keep to the
    dimension's own style."""
    try:
        picture = dimension.copy()
        former = isinstance(twin, Dimension) and text_part(twin)
        style = picture.override()
        # Where a style says that nothing is rounded, the library would round to whole units.
        style["dimrnd"] = style.get("dimrnd") or None
        if former and not style.get("dimscale", 1):
            # The size depends on the scale at which the drawing is printed.
            height = former.dxf.char_height if former.dxftype() == "MTEXT" else former.dxf.height
            style["dimscale"] = height / style["dimtxt"]
        if "<>" not in style.get("dimpost", "<>"):
            style["dimpost"] = "<>" + style["dimpost"]
        if former and picture.dxf.get("text", "") in ("", "<>") and length_of(dimension) is not None:
            picture.dxf.text = rewritten(text_of(former), length_of(twin), length_of(dimension), style)
        if dimension.dimtype in (Dimension.LINEAR, Dimension.ALIGNED):
            make_readable(picture.dxf, dimension.dimtype == Dimension.ALIGNED)
        renderer = style.get_renderer()
        block = dimension.doc.blocks.new_anonymous_block(type_char="D")
        renderer.render(block)
        renderer.finalize()
    except MemoryError:
        raise
    except Exception:
        return False
    dimension.dxf.geometry = block.name
    dimension.dxf.text_midpoint = picture.dxf.get("text_midpoint", picture.dxf.defpoint)
    dimension.dxf.discard("actual_measurement")
    return True


def make_readable(dxf, is_aligned):
    """Lets a number be read from below or from the right, and puts it on the upper side of its line."""
    measured = dxf.defpoint3 - dxf.defpoint2
    dxf.angle = ((measured.angle_deg if is_aligned else dxf.get("angle", 0)) + 89.9) % 180 - 89.9
    if measured.dot(Vec3.from_deg_angle(dxf.angle)) < 0:
        dxf.defpoint2, dxf.defpoint3 = dxf.defpoint3, dxf.defpoint2


def rewritten(text, former, length, style):
    """Returns the text with another length, written as the former one was."""
    found = min(readings(text), key=lambda reading: abs(reading[0] - former), default=None)
    if found is None:
        return "<>"
    value, decimals, mark, separator, number = found
    # Old files don't say how many decimals a style has.
    places = style["dimdec"]
    is_rounded = 10**-places < abs(value - former) <= 0.501 * 10**-decimals
    if places <= decimals or (decimals and (is_rounded or number.endswith("0"))):
        written = f"{length:,.{decimals}f}"
    else:
        written = f"{length:,.{places}f}".rstrip("0").rstrip(".")
    return text.replace(number, written.translate({ord(","): separator, ord("."): mark or chr(style["dimdsep"])}), 1)


def misread(document, handles):
    """Returns a warning about those of the dimensions whose number can't be their length."""
    entities = [document.entitydb.get(handle) for handle in handles]
    wrong = [entity for entity in entities if isinstance(entity, Dimension) and not reads_its_length(entity)]
    if not wrong:
        return []
    told = ", ".join(
        f'{entity.dxf.handle} reads "{shown_text(entity)}" but measures {length_of(entity):.3f}'
        for entity in wrong[:MOST_TOLD]
    )
    message = (
        f"{counted(len(wrong), 'dimension')} with a wrong number: {told}. In the new revision, take away the lines of "
        'each with dxf.discard("geometry") and submit it again: they are drawn anew with the true length.'
    )
    return [finding("cad.dimension", message, details={"handles": [entity.dxf.handle for entity in wrong]})]


def reads_its_length(dimension):
    """Whether the number can be read as the length. Texts that people write themselves are their own affair."""
    length = length_of(dimension)
    numbers = list(readings(shown_text(dimension)))
    if length is None or not numbers or "<>" not in (dimension.dxf.get("text") or "<>"):
        return True
    # A number without decimals may be one whose zeros were left out.
    places = 0 if dimension.doc.units == units.MM else dimension.override()["dimdec"]
    return any(abs(value - length) <= 0.501 * 10 ** -(decimals or places) for value, decimals, *_ in numbers)


def readings(text):
    """Yields each number in the text with its decimals, the marks for decimals and thousands, and as it is written.
    "2,000" may be two or two thousand."""
    if "^" in text:
        return  # Tolerances are stacked behind the number, without a space.
    for number in NUMBER.findall(text):
        marks, digits = re.sub(r"\d", "", number), int(re.sub(r"\D", "", number))
        yield digits, 0, "", marks[:1], number
        if marks:
            decimals = len(number) - number.rindex(marks[-1]) - 1
            yield digits / 10**decimals, decimals, marks[-1], marks[:-1][:1], number


def length_of(dimension):
    """Returns the length that a dimension should read, or nothing if it is about an angle or a place."""
    style = dimension.override()
    if dimension.dxftype() != "DIMENSION" or dimension.dimtype not in LENGTHS or style.get("dimlunit") in IMPERIAL:
        return None
    first, second = dimension.dxf.get("defpoint2"), dimension.dxf.get("defpoint3")
    is_aligned = dimension.dimtype == Dimension.ALIGNED
    length = (second - first).vec2.magnitude if is_aligned else dimension.get_measurement()
    return length * abs(style.get("dimlfac") or 1)


def shown_text(dimension):
    part = text_part(dimension)
    return text_of(part) if part else ""


def text_part(dimension):
    return next((part for part in dimension.get_geometry_block() or () if part.dxftype() in TEXT_TYPES), None)
