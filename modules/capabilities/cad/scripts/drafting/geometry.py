"""The geometry of single entities, as an inspection reports it."""

import math

from ezdxf.math import OCS

from .outlines import line_vertices

# Enough to understand a shape. The rest is in the file.
MOST_POINTS = 500
# In millimetres. Whoever lists an entity has checked its place in the drawing's own units.
LARGEST_COORDINATE = 1e11
DECIMALS = 6


def describe(entity):
    """Returns the geometry and whether it is incomplete, or nothing if there is no simple description of it."""
    reader = READERS.get(entity.dxftype())
    frame = flat_frame(entity) if reader else None
    if frame is None:
        return None, False
    geometry, is_part = reader(entity, frame)
    has_size = geometry is not None and all(geometry.get(size, 1) > 0 for size in ("radius", "height"))
    return (geometry, is_part) if has_size and is_sound(geometry) else (None, False)


def is_sound(value):
    """Whether all numbers are finite, which isn't so in damaged and hostile files."""
    if isinstance(value, dict):
        return all(is_sound(member) for member in value.values())
    if isinstance(value, list):
        return all(is_sound(member) for member in value)
    return not isinstance(value, float) or (math.isfinite(value) and abs(value) <= LARGEST_COORDINATE)


class Frame:
    """Converts an entity's own plane to that of the drawing. A mirrored one runs in the opposite direction."""

    def __init__(self, extrusion):
        self.is_mirrored = extrusion is not None and extrusion.z < 0
        self.system = OCS(extrusion) if self.is_mirrored else None

    def point(self, point):
        placed = self.system.to_wcs(point) if self.system else point
        return [number(placed[0]), number(placed[1])]

    def angle(self, degrees):
        return number((180 - degrees if self.is_mirrored else degrees) % 360)


def flat_frame(entity):
    extrusion = entity.dxf.get("extrusion")
    is_flat = extrusion is None or (abs(extrusion.x) < 1e-9 and abs(extrusion.y) < 1e-9)
    return Frame(extrusion) if is_flat else None


def number(value):
    return round(float(value), DECIMALS)


def polyline(frame, corners, is_closed):
    is_part = len(corners) > MOST_POINTS
    corners = corners[:MOST_POINTS]
    geometry = {
        "kind": "polyline",
        "points": [frame.point((x, y, 0)) for x, y, _ in corners],
        "closed": bool(is_closed),
    }
    if any(bulge for *_, bulge in corners):
        geometry["bulges"] = [number(-bulge if frame.is_mirrored else bulge) for *_, bulge in corners]
    return (geometry if corners else None), is_part


def read_line(line, _):
    frame = Frame(None)
    return {"kind": "line", "start": frame.point(line.dxf.start), "end": frame.point(line.dxf.end)}, False


def read_light_polyline(entity, frame):
    return polyline(frame, entity.get_points("xyb"), entity.closed)


def read_polyline(entity, frame):
    if entity.is_poly_face_mesh or entity.is_polygon_mesh:
        return None, False
    corners = [(*vertex.dxf.location.vec2, vertex.dxf.bulge) for vertex in line_vertices(entity)]
    return polyline(frame, corners, entity.is_closed)


def read_circle(circle, frame):
    return {"kind": "circle", "center": frame.point(circle.dxf.center), "radius": number(circle.dxf.radius)}, False


def read_arc(arc, frame):
    angles = [frame.angle(arc.dxf.start_angle), frame.angle(arc.dxf.end_angle)]
    start, end = reversed(angles) if frame.is_mirrored else angles
    center, radius = frame.point(arc.dxf.center), number(arc.dxf.radius)
    return {"kind": "arc", "center": center, "radius": radius, "startAngle": start, "endAngle": end}, False


def read_point(point, _):
    return {"kind": "point", "position": Frame(None).point(point.dxf.location)}, False


def read_text(text, frame):
    _, position, _ = text.get_placement()
    return {
        "kind": "text",
        "position": frame.point(position),
        "height": number(text.dxf.height),
        "rotationDeg": frame.angle(text.dxf.rotation),
    }, False


def read_mtext(text, _):
    return {
        "kind": "text",
        "position": Frame(None).point(text.dxf.insert),
        "height": number(text.dxf.char_height),
        "rotationDeg": number(text.get_rotation()),
    }, False


def read_insert(insert, frame):
    dxf = insert.dxf
    height = -dxf.yscale if frame.is_mirrored else dxf.yscale
    return {
        "kind": "insert",
        "name": dxf.name,
        "position": frame.point(dxf.insert),
        "rotationDeg": frame.angle(dxf.rotation),
        "scale": [number(dxf.xscale), number(height), number(dxf.zscale)],
    }, False


def read_hatch(hatch, frame):
    """Returns the first boundary as a polyline."""
    boundary = next(iter(hatch.paths), None)
    if boundary is None or not hasattr(boundary, "vertices"):
        return None, False
    geometry, is_part = polyline(frame, boundary.vertices, True)
    return geometry, is_part or len(hatch.paths) > 1


READERS = {
    "LINE": read_line,
    "LWPOLYLINE": read_light_polyline,
    "POLYLINE": read_polyline,
    "CIRCLE": read_circle,
    "ARC": read_arc,
    "POINT": read_point,
    "TEXT": read_text,
    "MTEXT": read_mtext,
    "INSERT": read_insert,
    "HATCH": read_hatch,
}
