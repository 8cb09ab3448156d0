"""Finds lines that are drawn twice and lines that nearly meet."""

import json

import numpy
import shapely
from ezdxf import path as paths

from .entities import layer_of, text_of
from .geometry import describe

LINE_TYPES = frozenset(["LINE", "ARC", "LWPOLYLINE", "POLYLINE", "SPLINE", "ELLIPSE"])
# In tolerances of one millimetre each. Shorter overlaps are joints, and wider gaps are intended.
SHORTEST_OVERLAP = 50
WIDEST_GAP = 300
# Gaps wider than this share of the drawing's longer side are intended too.
WIDEST_SHARE = 0.02
# A line is continued by what lies ahead of it, not by a parallel one.
AHEAD = 0.5
MOST_FOUND = 500
CHUNK = 1_000


def overlaps(entities, tolerance):
    """Returns pairs of an entity and another one of the same layer that it overlaps. Each entity occurs once."""
    originals, twins = {}, {}
    for entity in entities:
        original = originals.setdefault(signature(entity, tolerance), entity)
        if original is not entity:
            twins[entity.dxf.handle] = entity, original
    found = [pair for pair in twins.values() if pair[0].dxftype() != "HATCH"]
    return [*found, *partial_overlaps(list(originals.values()), tolerance)][:MOST_FOUND]


def signature(entity, tolerance):
    geometry, is_part = describe(entity)
    if geometry is None or is_part:
        return entity.dxf.handle
    points = geometry.get("points") or [geometry[end] for end in ("start", "end") if end in geometry]
    if points and "bulges" not in geometry:
        # A line drawn in the opposite direction is still the same line.
        points = [[round(part / tolerance) for part in point] for point in points]
        geometry = {"points": min(points, points[::-1]), "closed": geometry.get("closed", False)}
    return json.dumps([entity.dxftype(), layer_of(entity).lower(), text_of(entity), geometry], sort_keys=True)


def partial_overlaps(entities, tolerance):
    lines = [(entity, corners) for entity in entities if len(corners := straight_corners(entity)) > 1]
    if not lines:
        return []
    owners = numpy.repeat(numpy.arange(len(lines)), [len(corners) - 1 for _, corners in lines])
    starts = numpy.concatenate([corners[:-1] for _, corners in lines])
    ends = numpy.concatenate([corners[1:] for _, corners in lines])
    lengths = numpy.linalg.norm(ends - starts, axis=1)
    long = lengths > SHORTEST_OVERLAP * tolerance
    owners, starts, ends, lengths = owners[long], starts[long], ends[long], lengths[long]
    directions = (ends - starts) / lengths[:, None]
    layer_numbers = {}
    layers = numpy.array(
        [layer_numbers.setdefault(layer_of(entity).lower(), len(layer_numbers)) for entity, _ in lines]
    )
    segments = shapely.linestrings(numpy.stack([starts, ends], axis=1))
    tree = shapely.STRtree(segments)
    found = {}
    for begin in range(0, len(segments), CHUNK):
        first, second = tree.query(segments[begin : begin + CHUNK], predicate="dwithin", distance=tolerance)
        first = first + begin
        # Keeps each pair once, if it consists of two entities on the same layer.
        apart = (owners[first] > owners[second]) & (layers[owners[first]] == layers[owners[second]])
        first, second = first[apart], second[apart]
        along = [((point[second] - starts[first]) * directions[first]).sum(axis=1) for point in (starts, ends)]
        aside = [cross(directions[first], point[second] - starts[first]) for point in (starts, ends)]
        shared = numpy.minimum(lengths[first], numpy.maximum(*along)) - numpy.maximum(0, numpy.minimum(*along))
        straight = numpy.maximum(*numpy.abs(aside)) <= numpy.maximum(2 * tolerance, 1e-4 * lengths[second])
        for one, other in zip(
            *(owners[part[straight & (shared > SHORTEST_OVERLAP * tolerance)]] for part in (first, second))
        ):
            found.setdefault(one, (lines[one][0], lines[other][0]))
        if len(found) >= MOST_FOUND:
            break
    return list(found.values())


def straight_corners(entity):
    """Returns the corners of a line that has no arcs."""
    kind = entity.dxftype()
    if kind == "LINE":
        corners = [entity.dxf.start.vec2, entity.dxf.end.vec2]
    elif kind == "LWPOLYLINE" and not entity.has_arc and len(entity) > 1:
        corners = list(entity.vertices())
        corners += corners[:1] if entity.closed else []
    else:
        return ()
    array = numpy.array([tuple(corner) for corner in corners], dtype=float)
    return array if numpy.isfinite(array).all() else ()


def gaps(entities, tolerance):
    """Returns line ends just short of another line in their layer: both entities, the place and the distance."""
    lines = [(entity, line) for entity in entities if (line := flattened(entity, tolerance)) is not None]
    open_lines = [index for index, (_, line) in enumerate(lines) if not line.is_closed]
    if not open_lines:
        return []
    coordinates = [numpy.asarray(lines[index][1].coords) for index in open_lines]
    owners = numpy.repeat(open_lines, 2)
    tips = numpy.concatenate([[line[0], line[-1]] for line in coordinates])
    outward = numpy.concatenate([[line[0] - line[1], line[-1] - line[-2]] for line in coordinates])
    shapes = numpy.array([line for _, line in lines])
    found = []
    for ends, others, distances in nearest_lines(shapely.points(tips), owners, shapes, tolerance):
        for end, other, distance in zip(ends, others, distances):
            entity, neighbour = lines[owners[end]][0], lines[other][0]
            goal = numpy.asarray(shapely.shortest_line(shapely.points(tips[end]), shapes[other]).coords)[-1]
            way = (goal - tips[end]) @ outward[end] / (distance * numpy.linalg.norm(outward[end]))
            if way > AHEAD and layer_of(entity).lower() == layer_of(neighbour).lower():
                found.append((entity, neighbour, tips[end].tolist(), float(distance)))
        if len(found) >= MOST_FOUND:
            break
    return found


def nearest_lines(points, owners, shapes, tolerance):
    """Yields the nearest line for each end that touches no other one. The search widens step by step, because on a
    small or dense sheet all lines may be within the widest gap."""
    tree = shapely.STRtree(shapes)
    left, bottom, right, top = shapely.total_bounds(shapes)
    widest = min(WIDEST_GAP * tolerance, WIDEST_SHARE * max(right - left, top - bottom))
    for begin in range(0, len(points), CHUNK):
        waiting = numpy.arange(begin, min(begin + CHUNK, len(points)))
        reach = tolerance
        while len(waiting) > 0 and reach <= widest:
            asked, others = tree.query(points[waiting], predicate="dwithin", distance=reach)
            ends = waiting[asked]
            foreign = owners[ends] != others
            ends, others = ends[foreign], others[foreign]
            waiting = numpy.setdiff1d(waiting, ends)
            if reach > tolerance and len(ends) > 0:
                distances = shapely.distance(points[ends], shapes[others])
                order = numpy.lexsort((distances, ends))
                _, first = numpy.unique(ends[order], return_index=True)
                chosen = order[first]
                yield ends[chosen], others[chosen], distances[chosen]
            reach = min(2 * reach, widest) if reach < widest else numpy.inf


def flattened(entity, tolerance):
    if entity.dxftype() not in LINE_TYPES:
        return None
    try:
        points = [tuple(point.vec2) for point in paths.make_path(entity).flattening(10 * tolerance)]
        points = [point for point, before in zip(points, [None, *points]) if point != before]
        line = shapely.LineString(points) if len(points) > 1 else None
    except MemoryError:
        raise
    except Exception:
        return None  # This is reported by the audit or by the check of sizes.
    return line if line is not None and numpy.isfinite(line.bounds).all() else None


def cross(first, second):
    return first[:, 0] * second[:, 1] - first[:, 1] * second[:, 0]
