"""Tells in which units a drawing is, and declares others if a template's are wrong."""

from .drawing_file import MODERN_VERSION
from .failure import CadFailure, finding

UNIT_CODES = {"mm": 4, "m": 6}
UNIT_NAMES = {
    **{1: "inches", 2: "feet", 3: "miles", 4: "mm", 5: "centimetres", 6: "m", 7: "kilometres", 10: "yards"},
    **{14: "decimetres", 21: "US survey feet"},
}
# None, or inches, which templates declare whatever is drawn.
UNCERTAIN_UNITS = (0, 1)
# A smaller drawing in millimetres is a detail, or a plan in metres with the units of a template.
SMALL_SIZE = 2_000
# How far from zero surveyed plans in metres lie. Those in millimetres lie beyond.
SURVEYED_PLACES = (200_000, 100_000_000)


def units_of(document):
    """Returns metres or millimetres, or nothing if the drawing declares neither."""
    return next((name for name, code in UNIT_CODES.items() if document.units == code), None)


def declared_units(document):
    """Names the units in messages."""
    return UNIT_NAMES.get(document.units, "no units" if document.units == 0 else "unusual units")


def told_units(document):
    message = f"All coordinates and lengths are in {declared_units(document)}, as the drawing declares."
    return finding("cad.units", message, "info")


def is_small(bounds):
    return bounds is not None and max(bounds[2] - bounds[0], bounds[3] - bounds[1]) < SMALL_SIZE


def doubtful_units(document, bounds):
    """Returns a warning if the place of the drawing shows that it is in metres. Nobody draws a detail that far away."""
    nearest, farthest = SURVEYED_PLACES
    if units_of(document) != "mm" or not is_small(bounds) or not nearest <= max(map(abs, bounds)) < farthest:
        return []
    message = "The drawing declares mm, but lies where surveyed plans in m do. Templates often declare other units."
    return [finding("cad.units", f'{message} If its lengths make sense in m, give units "m" with the next edit.')]


def declare_units(document, wanted):
    """Declares the unit of the coordinates without converting them, because files often declare a template's units."""
    before = declared_units(document)
    if wanted is None and document.units in UNCERTAIN_UNITS:
        message = (
            f'The drawing declares {before}. Repeat the call with units "m" or "mm": '
            "what one unit of its coordinates is."
        )
        raise CadFailure(message, "cad.units_missing")
    if wanted is None and units_of(document) is None:
        return [told_units(document)]
    if wanted in (None, before):
        return []
    if document.dxfversion == "AC1009":
        document.dxfversion = MODERN_VERSION
    document.units = UNIT_CODES[wanted]
    if document.units == 0 or before == "no units":
        return []
    return [
        finding("cad.units_declared", f"The drawing declared {before}; now {wanted}. Its coordinates are unchanged.")
    ]
