"""Knows which entities lie above others, and puts new areas where a draughtsman would."""

import math
from collections import defaultdict
from functools import cache
from itertools import islice

import numpy
import shapely
from ezdxf import path as paths
from ezdxf.render import TraceBuilder

from .audit import EXTERNAL, inserted_block
from .entities import layer_of
from .outlines import Outlines

AREA_TYPES = frozenset(["HATCH", "MPOLYGON", "SOLID", "TRACE", "IMAGE", "WIPEOUT"])
CURVED_TYPES = frozenset(["ARC", "CIRCLE", "ELLIPSE", "SPLINE", "HELIX", "LWPOLYLINE", "POLYLINE"])
# Nested blocks multiply, so a small file may have more than anybody could compare.
MOST_PARTS = 100_000
# Nobody can tell how large another file is that the drawing shows.
EVERYWHERE = (-1e12, -1e12, 1e12, 1e12)
# What has this share of an area's breadth is about as broad, and what covers this share of it hides it.
SIMILAR = 0.8


class DrawOrder:
    def __init__(self, document):
        self.document = document
        self.model = document.modelspace()
        self.outlines = FullOutlines(document)
        self.blocks = {}
        # A long line meets many others, and would be measured again for each. Insertions have too many parts to keep.
        self.measure_part = cache(self.measure_part)
        # The numbers by which entities that somebody has sent elsewhere are ordered, by their handles.
        self.numbers = {handle: int(number, 16) for handle, number in self.model.get_redraw_order()}
        if not self.numbers:
            # Without them, entities lie in the order of the file.
            places = sorted(map(own_number, self.model))
            self.numbers = {
                entity.dxf.handle: place for entity, place in zip(self.model, places) if place != own_number(entity)
            }

    def place(self, entity):
        """Returns a number that is higher the further up the entity lies."""
        return self.numbers.get(entity.dxf.handle) or own_number(entity)

    def is_sent_back(self, entity):
        return self.place(entity) < own_number(entity)

    def put_below_markings(self, areas):
        """Puts new areas below lines, texts and smaller areas, but above what is about as broad or goes on beyond them,
        such as their road. Returns whether they would have covered anything. Each comes with the area that it copies, if
        any: if that one hides something on purpose, so does its copy."""
        former = dict(self.numbers)
        boxes = {entity: box for entity in self.model if (box := self.bounds(entity))}
        tree = shapely.STRtree(shapely.box(*numpy.transpose(list(boxes.values()))))
        entities = list(boxes)
        for area, original in areas.items():
            if original is None or not self.compare(original, entities, tree)[1]:
                grounds, covered = self.compare(area, entities, tree)
                self.insert(area, grounds, self.liftable(covered, grounds, area, entities, tree))
        if self.numbers == former:
            return False
        self.model.set_redraw_order({handle: f"{number:X}" for handle, number in self.numbers.items()})
        return True

    def insert(self, area, grounds, covered):
        if not covered:
            return
        # Of two entities with the same number, the later one lies above.
        number = max(self.place(covered[0]) - 1, *map(self.place, grounds), 1)
        top, self.numbers[area.dxf.handle] = self.place(area), number
        former = math.inf
        for entity in covered:
            if self.place(entity) > number:
                break
            # Some markings may have been drawn before another part of the road. They share a number, so that they pass
            # nothing that lies above it.
            number = min(number + (own_number(entity) < former), top)
            self.numbers[entity.dxf.handle], former = number, own_number(entity)

    def compare(self, area, entities, tree):
        """Returns what belongs below the area, and what it covers although that belongs above, from the lowest up."""
        shape = shapely.union_all(self.shapes(area))
        # Other areas may touch this one, but lines along its edge are to be seen whole.
        inside, surroundings = (shape.buffer(share * breadth(shape)) for share in (-0.01, 0.01))
        near = [entities[index] for index in sorted(tree.query(surroundings))]
        met, fills = [], {}
        for entity in sorted(near, key=self.place):
            if self.place(entity) >= self.place(area):
                break
            parts = self.shapes(entity)
            have_area = shapely.area(parts) > 0
            is_met = shapely.intersects(numpy.where(have_area, inside, surroundings), parts)
            if is_met.any():
                met.append(entity)
            if (is_met & have_area).any():
                fills[entity] = shapely.union_all(parts[is_met & have_area])
        grounds = grounds_of(shape, fills)
        roofs = [entity for entity in grounds if not self.is_foreign(entity)]
        roof_tree = shapely.STRtree([fills[entity] for entity in roofs])
        highest = max(map(self.place, roofs), default=0)

        def is_hidden(entity):
            if self.place(entity) > highest:
                return False
            seen = shapely.union_all(self.shapes(entity)).intersection(inside)
            near = [roofs[index] for index in roof_tree.query(seen)]
            hiding = [fills[roof] for roof in near if self.place(roof) > self.place(entity)]
            return seen.difference(shapely.union_all(hiding)).length < seen.length / 100

        return grounds, [entity for entity in met if entity not in grounds and not is_hidden(entity)]

    def liftable(self, covered, grounds, area, entities, tree):
        """Returns what can be put above the area. A pavement would hide its trees and its road elsewhere, so it stays.
        Lines take along what is written on them."""
        highest = max(map(self.place, grounds), default=0)
        surroundings = shapely.union_all(self.shapes(area)).buffer(0.01)
        lifted, taken_along = dict.fromkeys(covered), set()

        def above(lower, shape):
            """Yields what stays below the area, and either hides a part of this shape or would be hidden by it."""
            for upper in (entities[index] for index in tree.query(shape, "intersects")):
                is_between = self.place(lower) < self.place(upper) <= highest
                if is_between and upper not in lifted and not self.is_foreign(upper) and self.meets(shape, upper):
                    yield upper

        for lower in reversed(covered):
            if self.place(lower) > highest:
                continue
            beyond = shapely.union_all(self.shapes(lower)).difference(surroundings)
            upon = set()
            for upper in above(lower, beyond):
                if not is_narrow(lower, beyond, surroundings) or shapely.area(self.shapes(upper)).any():
                    del lifted[lower]
                    break
                upon.add(upper)
            else:
                taken_along |= upon
        for upper in taken_along:
            # A line that a house hides elsewhere would cross it.
            if next(above(upper, shapely.union_all(self.shapes(upper))), None) is None:
                lifted[upper] = None
        return sorted(lifted, key=lambda entity: (self.place(entity), own_number(entity)))

    def meets(self, shape, entity):
        """Whether one of the two would hide something of the other. Areas may touch."""
        other = shapely.union_all(self.shapes(entity))
        if other.area > 0:
            return shape.intersects(other.buffer(-0.01 * breadth(other)))
        return shape.area > 0 and shape.intersects(other)

    def is_foreign(self, entity):
        """Whether the entity shows another file."""
        block = self.document.blocks.get(inserted_block(entity) or "")
        return entity.dxftype().endswith("UNDERLAY") or (block is not None and bool(block.block.dxf.flags & EXTERNAL))

    def bounds(self, entity):
        return EVERYWHERE if self.is_foreign(entity) else self.outlines.bounds(entity)

    def shapes(self, entity):
        """Returns what the entity consists of: its areas, and lines for everything else. What is damaged is left out,
        because the audit or a verification reports it."""
        try:
            found = [shapely.box(*EVERYWHERE)] if self.is_foreign(entity) else self.measure(entity)
        except MemoryError:
            raise
        except Exception:
            found = []
        return numpy.array(found, dtype=object)

    def measure(self, entity):
        if entity.dxftype() == "INSERT":
            inserts = entity.multi_insert() if entity.mcount > 1 else [entity]
            return [shape for insert in inserts for shape in self.insertion(insert)]
        return self.measure_part(entity)

    def measure_part(self, entity):
        kind = entity.dxftype()
        if is_wide(entity):
            return [shapely.union_all(polygons(faces(entity)))]
        if kind in AREA_TYPES:
            return [shapely.symmetric_difference_all(polygons(map(flattened, paths.make_path(entity).sub_paths())))]
        points = flattened(paths.make_path(entity)) if kind in CURVED_TYPES else self.outlines.points(entity)
        corners = [point.vec2 for point in points]
        return [shapely.LineString(corners) if len(corners) > 1 else shapely.Point(corners)]

    def insertion(self, insert):
        matrix = numpy.reshape(insert.matrix44().get_2d_transformation(), (3, 3))
        content = shapely.transform(self.block(insert.dxf.name), lambda points: points @ matrix[:2, :2] + matrix[2, :2])
        return [*content, *(shape for attribute in insert.attribs for shape in self.shapes(attribute))]

    def block(self, name):
        key = name.lower()
        if key not in self.blocks:
            self.blocks[key] = numpy.array([], dtype=object)  # A block may contain itself.
            shapes = (shape for part in self.document.blocks.get(name) or () for shape in self.shapes(part))
            self.blocks[key] = numpy.array(list(islice(shapes, MOST_PARTS)), dtype=object)
        return self.blocks[key]


class FullOutlines(Outlines):
    """Measures lines with their width."""

    def measure(self, entity, depth):
        if is_wide(entity):
            return [corner for face in faces(entity) for corner in face]
        return super().measure(entity, depth)


def own_number(entity):
    return int(entity.dxf.handle, 16)


def is_wide(entity):
    return entity.dxftype() in ("LWPOLYLINE", "POLYLINE") and entity.has_width


def faces(polyline):
    height = polyline.dxf.elevation if polyline.dxftype() == "LWPOLYLINE" else polyline.dxf.elevation.z
    return TraceBuilder.from_polyline(polyline).faces_wcs(polyline.ocs(), height)


def flattened(path):
    return path.flattening(math.inf, segments=16)


def polygons(loops):
    return shapely.make_valid([shapely.Polygon([corner.vec2 for corner in loop]) for loop in loops])


def grounds_of(shape, fills):
    """Returns the entities on which an area of this shape lies. `fills` has what each entity fills near it."""
    broad = SIMILAR * breadth(shape)
    grounds = {entity for entity, fill in fills.items() if breadth(fill) >= broad} | narrow_grounds(shape, fills)
    layers = defaultdict(list)
    for entity in fills.keys() - grounds:
        layers[layer_of(entity)].append(entity)
    groups = [(shapely.union_all([fills[entity] for entity in group]), group) for group in layers.values()]
    above = shapely.Polygon()
    for fill, group in sorted(groups, key=lambda item: item[0].area):
        together = above.union(fill)
        # A road may consist of many small areas, and the narrow roads of a junction would hide its new colour.
        if breadth(fill) >= broad or together.intersection(shape).area >= SIMILAR * shape.area:
            grounds.update(group)
        else:
            above = together
    return grounds


def narrow_grounds(shape, fills):
    """Returns the entities that go on beyond an area of this shape although they are narrower, such as its road."""
    # A road may consist of many pieces. What is to be seen on it looks different.
    looks, surroundings = defaultdict(list), shape.buffer(0.01 * breadth(shape))
    for entity, fill in fills.items():
        # The new colour is seen through a pattern. Narrow blocks are markings, and so are narrow lines that end here.
        is_pattern = entity.dxftype() == "HATCH" and not entity.dxf.solid_fill
        is_thin, block = is_narrow(entity, fill, shape), inserted_block(entity) and entity
        if is_pattern or (is_thin and (block or surroundings.covers(fill))):
            continue
        # Trees in a row are no road, and neither are stripes that an edge line joins.
        looks[layer_of(entity), block, is_thin, entity.dxf.color, entity.rgb, entity.transparency].append(entity)
    grounds = set()
    for group in looks.values():
        for part in shapely.get_parts(shapely.union_all([fills[entity] for entity in group])):
            # Markings cover less than a tenth. Houses are smaller, and cross one side at most.
            is_through = part.area > shape.area or len(shapely.get_parts(part.difference(surroundings))) > 1
            if is_through and part.intersection(shape).area > shape.area / 10:
                grounds.update(entity for entity in group if part.intersects(fills[entity]))
    return grounds


def is_narrow(entity, fill, shape):
    """Whether a line or block is as narrow as the markings in an area of this shape."""
    return entity.dxftype() not in AREA_TYPES and breadth(fill) < breadth(shape) / 10


def breadth(shape):
    """Returns the shorter side of the rectangle that has the same area and circumference."""
    side = shape.length / 4
    return side - math.sqrt(max(0, side**2 - shape.area))
