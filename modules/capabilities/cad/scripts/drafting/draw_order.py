"""Knows which entities lie above others, and puts new areas where a draughtsman would."""

import math
from collections import defaultdict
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
# What has this share of an area's breadth is about as broad.
SIMILAR = 0.8


class DrawOrder:
    def __init__(self, document):
        self.document = document
        self.model = document.modelspace()
        self.outlines = FullOutlines(document)
        self.blocks = {}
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
        """Puts new areas below lines, texts and narrower areas, but above what is about as broad or broader, such as
        their road. Returns whether they would have covered anything."""
        former = dict(self.numbers)
        boxes = {entity: self.bounds(entity) for entity in self.model}
        entities = [entity for entity, box in boxes.items() if box]
        tree = shapely.STRtree([shapely.box(*boxes[entity]) for entity in entities])
        for area in areas:
            shape = shapely.union_all(self.shapes(area))
            near = [entities[index] for index in tree.query(shape)]
            self.insert(area, shape, [entity for entity in near if self.place(entity) < self.place(area)])
        if self.numbers == former:
            return False
        self.model.set_redraw_order({handle: f"{number:X}" for handle, number in self.numbers.items()})
        return True

    def insert(self, area, shape, lower):
        """Arranges one area and what lies below it so far."""
        inside = shape.buffer(-breadth(shape) / 100)  # Other areas may touch this one.
        fills, pieces = {}, defaultdict(list)
        for entity in lower:
            parts = self.shapes(entity)
            have_area = shapely.area(parts) > 0
            is_met = shapely.intersects(numpy.where(have_area, inside, shape), parts)
            if is_met.any():
                fills[entity] = shapely.union_all(parts[is_met & have_area])
        broad = SIMILAR * breadth(shape)
        grounds = {entity for entity, fill in fills.items() if breadth(fill) >= broad}
        for entity in fills.keys() - grounds:
            pieces[layer_of(entity)].append(entity)
        for layer in pieces.values():
            # A road may consist of many small areas.
            if breadth(shapely.union_all([fills[entity] for entity in layer])) >= broad:
                grounds.update(entity for entity in layer if fills[entity].area)

        covered = [entity for entity in fills.keys() - grounds if not self.is_hidden(entity, inside, grounds)]
        if covered:
            top, floor = self.place(area), max(map(self.place, grounds), default=0)
            ceiling = min((self.place(entity) for entity in covered if self.place(entity) > floor), default=top)
            self.numbers[area.dxf.handle] = (floor + ceiling) // 2
            # Some markings may have been drawn before another part of the road.
            self.numbers |= {entity.dxf.handle: top for entity in covered if self.place(entity) < floor}

    def is_hidden(self, entity, inside, grounds):
        place = self.place(entity)
        above = [ground for ground in grounds if self.place(ground) > place and not self.is_foreign(ground)]
        seen = shapely.union_all(self.shapes(entity)).intersection(inside) if above else None
        return any(shapely.union_all(self.shapes(ground)).covers(seen) for ground in above)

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
        kind = entity.dxftype()
        if kind == "INSERT":
            inserts = entity.multi_insert() if entity.mcount > 1 else [entity]
            return [shape for insert in inserts for shape in self.insertion(insert)]
        if is_wide(entity):
            return [shapely.union_all(polygons(faces(entity)))]
        if kind in AREA_TYPES:
            return [shapely.symmetric_difference_all(polygons(map(flattened, paths.make_path(entity).sub_paths())))]
        corners = flattened(paths.make_path(entity)) if kind in CURVED_TYPES else self.outlines.points(entity)
        return [shapely.LineString([corner.vec2 for corner in corners])]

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


def breadth(shape):
    """Returns the shorter side of the rectangle that has the same area and circumference."""
    side = shape.length / 4
    return side - math.sqrt(max(0, side**2 - shape.area))
