"""The places of entities, as points whose convex hull encloses them."""

import math
import unicodedata

from ezdxf import path as paths
from ezdxf.math import OCS, Matrix44, Vec3, bulge_to_arc, convex_hull_2d

from .units import units_of

# Widths and heights relative to the height of the letters, as in common fonts.
WIDE_CHARACTER = 1.35
NARROW_CHARACTER = 0.85
LINE_HEIGHT = 5 / 3
ARC_STEP = math.radians(11.25)
DEEPEST_BLOCK = 32
MOST_BLOCK_POINTS = 64
# In metres. What lies farther away than this can't be a place.
FARTHEST = 1e8
STEERING_POINT = 16
INFINITE_TYPES = frozenset(["RAY", "XLINE"])


class Outlines:
    """Measures entities of one drawing. A block is measured once, however often and deeply it is inserted."""

    def __init__(self, document):
        self.document = document
        self.farthest = farthest(document)
        self.blocks = {}
        # The entities whose coordinates can't be those of a place.
        self.lost = set()

    def bounds(self, entity):
        """Returns left, bottom, right and top, or nothing if the entity is endless or can't be measured."""
        return box(self.points(entity))

    def extents(self, entities):
        return enclosing(self.bounds(entity) for entity in entities)

    def points(self, entity, depth=0):
        """Returns nothing for a damaged entity, which is reported by the audit or a verification."""
        try:
            points = self.measure(entity, depth)
            if all(abs(point.x) <= self.farthest and abs(point.y) <= self.farthest for point in points):
                return points
            self.lost.add(entity.dxf.handle)
            return []
        except MemoryError:
            raise
        except Exception:
            return []

    def measure(self, entity, depth):
        kind = entity.dxftype()
        dxf = entity.dxf
        if kind == "LINE":
            return [dxf.start, dxf.end]
        if kind == "LWPOLYLINE":
            corners = [(x, y, bulge) for x, y, bulge in entity.get_points("xyb")]
            return in_world(entity, bulged(corners, entity.closed, dxf.elevation))
        if kind == "POLYLINE" and entity.is_2d_polyline:
            corners = [(*vertex.dxf.location.vec2, vertex.dxf.bulge) for vertex in line_vertices(entity)]
            return in_world(entity, bulged(corners, entity.is_closed, dxf.elevation.z))
        if kind == "POLYLINE":
            return [vertex.dxf.location for vertex in entity.vertices]
        if kind == "CIRCLE":
            return in_world(entity, arc(dxf.center, dxf.radius, 0, math.tau))
        if kind == "ARC":
            start, end = math.radians(dxf.start_angle), math.radians(dxf.end_angle)
            return in_world(entity, arc(dxf.center, dxf.radius, start, end))
        if kind in ("TEXT", "ATTRIB", "ATTDEF"):
            return in_world(entity, text_corners(entity))
        if kind == "MTEXT":
            return mtext_corners(entity)
        if kind == "POINT":
            return [dxf.location]
        if kind == "INSERT":
            return self.insertion(entity, depth)
        if kind == "DIMENSION":
            return self.block(dxf.get("geometry", ""), depth) or [dxf.defpoint]
        if kind in ("SOLID", "TRACE"):
            return in_world(entity, entity.vertices())
        if kind == "HATCH":
            edges = paths.from_hatch(entity)
            return [point for edge in edges for point in edge.flattening(math.inf, segments=8)]
        if kind in INFINITE_TYPES:
            return []
        if kind in ("IMAGE", "WIPEOUT"):
            return entity.boundary_path_wcs()
        if kind in ("LEADER", "MLINE"):
            return Vec3.list(entity.vertices) if kind == "LEADER" else [vertex.location for vertex in entity.vertices]
        if hasattr(entity, "virtual_entities"):
            return [point for part in entity.virtual_entities() for point in self.points(part, depth + 1)]
        return list(paths.make_path(entity).flattening(math.inf, segments=8))

    def insertion(self, insert, depth):
        matrix = insert.matrix44()
        content = self.block(insert.dxf.name, depth)
        columns, rows = max(1, insert.dxf.column_count), max(1, insert.dxf.row_count)
        scale = (insert.dxf.xscale or 1, insert.dxf.yscale or 1)
        steps = [
            (column * insert.dxf.column_spacing / scale[0], row * insert.dxf.row_spacing / scale[1])
            for column in {0, columns - 1}
            for row in {0, rows - 1}
        ]
        points = [matrix.transform(point + Vec3(x, y)) for x, y in steps for point in content]
        return [*points, *(point for attribute in insert.attribs for point in self.points(attribute))]

    def block(self, name, depth):
        """Returns the hull of the block's content."""
        key = name.lower()
        if key in self.blocks:
            return self.blocks[key]
        block = self.document.blocks.get(name)
        if block is None or depth > DEEPEST_BLOCK:
            return []
        self.blocks[key] = []  # A block that contains itself adds nothing to its own size.
        points = [point for part in block if part.dxftype() != "ATTDEF" for point in self.points(part, depth + 1)]
        if len(points) > MOST_BLOCK_POINTS:
            points = Vec3.list(convex_hull_2d(points)) if has_area(points) else points[:: len(points) - 1]
        self.blocks[key] = points
        return points


def farthest(document):
    """Returns the largest coordinate in the drawing's units. Without any that are known, they may be millimetres."""
    return FARTHEST if units_of(document) == "m" else 1000 * FARTHEST


def line_vertices(polyline):
    """Returns the vertices that are part of the line. Splines also list the points that steer them."""
    return [vertex for vertex in polyline.vertices if not vertex.dxf.flags & STEERING_POINT]


def box(points):
    if not points:
        return None
    horizontal, vertical = [point.x for point in points], [point.y for point in points]
    return min(horizontal), min(vertical), max(horizontal), max(vertical)


def enclosing(boxes):
    found = [bounds for bounds in boxes if bounds]
    if not found:
        return None
    left, bottom, right, top = zip(*found)
    return min(left), min(bottom), max(right), max(top)


def has_area(points):
    left, bottom, right, top = box(points)
    return right > left and top > bottom


def in_world(entity, points):
    extrusion = entity.dxf.get("extrusion")
    if extrusion is None or extrusion.isclose((0, 0, 1)):
        return points
    return list(OCS(extrusion).points_to_wcs(Vec3.generate(points)))


def bulged(corners, is_closed, elevation=0.0):
    """Returns the corners of a polyline, and additional points on its arcs."""
    points = [Vec3(x, y, elevation) for x, y, _ in corners]
    last = len(corners) if is_closed else len(corners) - 1
    for index, (x, y, bulge) in enumerate(corners[:last]):
        if bulge:
            following = corners[(index + 1) % len(corners)]
            if (x, y) != following[:2]:
                center, start, end, radius = bulge_to_arc((x, y), following[:2], bulge)
                points.extend(arc(Vec3(center.x, center.y, elevation), radius, start, end))
    return points


def arc(center, radius, start, end):
    """Returns points along the arc, including its outermost ones."""
    sweep = (end - start) % math.tau or math.tau
    quarters = (math.ceil(start / (math.pi / 2)) * math.pi / 2 + step * math.pi / 2 for step in range(4))
    angles = [start, start + sweep, *(angle for angle in quarters if angle - start <= sweep)]
    angles.extend(start + step * ARC_STEP for step in range(1, int(sweep / ARC_STEP) + 1))
    return [center + Vec3.from_angle(angle, radius) for angle in angles]


def text_width(text, height):
    """Estimates the width of one line of text, so that the result doesn't depend on this machine's fonts."""
    wide = sum(unicodedata.east_asian_width(character) in "WF" for character in text)
    return height * (wide * WIDE_CHARACTER + (len(text) - wide) * NARROW_CHARACTER)


def text_corners(text):
    dxf = text.dxf
    width = text_width(text.plain_text(), dxf.height) * dxf.get("width", 1)
    alignment, first, second = text.get_placement()
    if alignment.name in ("FIT", "ALIGNED"):
        return [first, second, first + Vec3(0, dxf.height), second + Vec3(0, dxf.height)]
    left = {"C": -width / 2, "M": -width / 2, "R": -width}.get(alignment.name.split("_")[-1][0], 0)
    bottom = {"TOP": -dxf.height, "MIDDLE": -dxf.height / 2}.get(alignment.name.split("_")[0], 0)
    return turned(first, dxf.rotation, left, bottom, width, dxf.height)


def mtext_corners(mtext):
    height = mtext.dxf.char_height
    lines = mtext.plain_text(split=True)
    width = max((text_width(line, height) for line in lines), default=0)
    if mtext.dxf.get("width", 0) > 0 and width > mtext.dxf.width:
        lines = lines * math.ceil(width / mtext.dxf.width)
        width = mtext.dxf.width
    tall = height * (1 + LINE_HEIGHT * (len(lines) - 1))
    row, column = divmod(mtext.dxf.attachment_point - 1, 3)
    left, bottom = -width * column / 2, -tall * (2 - row) / 2 if row else -tall
    return turned(mtext.dxf.insert, mtext.get_rotation(), left, bottom, width, tall)


def turned(position, degrees, left, bottom, width, height):
    matrix = Matrix44.z_rotate(math.radians(degrees))
    corners = [(left, bottom), (left + width, bottom), (left + width, bottom + height), (left, bottom + height)]
    return [position + matrix.transform(Vec3(x, y)) for x, y in corners]
