"""Writes names beside the things they belong to, readably and without overlaps."""

import math

import shapely
from ezdxf.enums import TextEntityAlignment

from .entities import written_text
from .layers import label_style
from .outlines import text_width

# As a share of the drawing's longer side.
TEXT_SHARE = 0.008
SMALLEST_PART = 0.45
# If a road consists of several pieces, its name is repeated only after this many times its height.
REPEAT_DISTANCE = 25


class LabelWriter:
    def __init__(self, document, extents):
        left, bottom, right, top = map(float, extents)
        self.model = document.modelspace()
        self.style = label_style(document)
        self.height = round_height(max(right - left, top - bottom) * TEXT_SHARE)
        self.places = set()
        self.written = 0
        self.repeated = 0

    def write(self, text, shapes, attributes):
        """Writes one label for all shapes of a feature, at the largest of them."""
        shape = max(shapes, key=lambda shape: (shape.area, shape.length))
        position, rotation, room, alignment = PLACES[shape.geom_type](shape, self.height)
        if shape.geom_type == "LineString" and self.is_repeated(text, position):
            self.repeated += 1
            return
        needed = text_width(text, self.height)
        height = self.height * max(SMALLEST_PART, min(1, room / needed if needed else 1))
        label = self.model.add_text(
            written_text(text), height=height, rotation=rotation, dxfattribs={**attributes, "style": self.style}
        )
        label.set_placement(position, align=alignment)
        self.written += 1

    def is_repeated(self, text, position):
        size = self.height * REPEAT_DISTANCE
        column, row = (int(part // size) for part in position)
        if any((text, column + x, row + y) in self.places for x in (-1, 0, 1) for y in (-1, 0, 1)):
            return True
        self.places.add((text, column, row))
        return False


def along_line(line, height):
    """Places the label over the middle of the line, readable from below or from the right."""
    middle = line.interpolate(0.5, normalized=True)
    reach = min(0.5, 2 * height / line.length)
    before, after = (line.interpolate(0.5 + side * reach, normalized=True) for side in (-1, 1))
    angle = math.degrees(math.atan2(after.y - before.y, after.x - before.x))
    angle = (angle + 80) % 180 - 80
    up = math.radians(angle + 90)
    position = middle.x + math.cos(up) * height * 0.5, middle.y + math.sin(up) * height * 0.5
    return position, angle, line.length, TextEntityAlignment.BOTTOM_CENTER


def within_area(area, height):
    center = area.centroid
    if area.interiors or not area.contains(center):
        # The place with the most room.
        center = shapely.Point(shapely.maximum_inscribed_circle(area, height / 2).coords[0])
    left, _, right, _ = area.bounds
    return (center.x, center.y), 0, 0.9 * (right - left), TextEntityAlignment.MIDDLE_CENTER


def beside_point(point, height):
    return (point.x + height, point.y), 0, math.inf, TextEntityAlignment.MIDDLE_LEFT


PLACES = {"Point": beside_point, "LineString": along_line, "Polygon": within_area}


def round_height(height):
    """Rounds to 1, 1.5, 2, 3, 5 or 7 times a power of ten, as draughtspeople do."""
    power = 10 ** math.floor(math.log10(height)) if height > 0 else 1
    return next((step * power for step in (1, 1.5, 2, 3, 5, 7) if height <= step * power), 10 * power)
