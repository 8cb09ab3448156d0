"""Draws some entities as CAD programs show them, where the library does it differently."""

import math
import time
from collections import Counter

from ezdxf.addons.drawing import Frontend
from ezdxf.addons.drawing.properties import Filling
from ezdxf.entities import Dimension, Insert, LWPolyline
from ezdxf.math import Vec2, Vec3
from ezdxf.path import make_path
from ezdxf.render.hatching import DenseHatchingLinesError
from ezdxf.render.linetypes import LineTypeRenderer
from ezdxf.render.trace import TraceBuilder
from matplotlib.colors import to_hex

from .failure import CadFailure
from .outlines import line_vertices

# The host allows two minutes for a whole run, and the drawing must not be lost because of a picture.
LONGEST_SECONDS = 45
# Where a mirrored text hangs instead, by its horizontal or vertical alignment.
MIRRORED_SIDE = {0: 2, 2: 0}
MIRRORED_HEIGHT = {0: 3, 1: 3, 3: 0}


class Draughtsman(Frontend):
    def __init__(self, *arguments):
        super().__init__(*arguments)
        self._dispatch["HELIX"] = self.draw_curve_entity
        self.deadline = time.monotonic() + LONGEST_SECONDS
        # How many entities of each type are missing, because the library can't draw them.
        self.missing = Counter()

    def draw_entity(self, entity, properties):
        if time.monotonic() > self.deadline:
            raise CadFailure("There is no preview: the drawing takes too long to paint.")
        super().draw_entity(entity, properties)

    def skip_entity(self, entity, reason):
        if reason != "invisible":
            self.missing[entity.dxftype()] += 1

    def draw_composite_entity(self, entity, properties):
        """Dimensions pass their colour on to their parts, as blocks do."""
        if isinstance(entity, Insert):
            if entity.rgb is not None:
                properties.pen = 0  # Its parts may take its true colour, which has no number.
            return super().draw_composite_entity(entity, properties)
        self.ctx.push_state(properties)
        if isinstance(entity, Dimension) and entity.virtual_block_content:
            # In a block, the parts have their final place. The library would mirror them twice.
            self.draw_entities(entity.virtual_block_content)
        else:
            super().draw_composite_entity(entity, properties)
        self.ctx.pop_state()

    def draw_text_entity(self, entity, properties):
        super().draw_text_entity(readable_text(entity), properties)

    def draw_mtext_entity(self, entity, properties):
        super().draw_mtext_entity(readable_paragraph(entity), properties)

    def draw_hatch_entity(self, entity, properties, **options):
        """Areas with a gradient are shown in the colour between its ends. The library would take their own colour."""
        if properties.filling.type == Filling.GRADIENT:
            ends = zip(entity.gradient.color1, entity.gradient.color2)
            properties.color = to_hex([sum(end) / 510 for end in ends]) + properties.color[7:]
        elif properties.color[:7] == "#ffffff" and entity.rgb is None and properties.pen == 7:
            # Some programs store their layers' colour 7 as true white, too, even for layer 0. It stands for black.
            zero = entity.doc and entity.doc.layers.get("0")
            if zero and zero.color == 7 and zero.rgb == (255, 255, 255):
                properties.color = "#000000" + properties.color[7:]
        super().draw_hatch_entity(entity, properties, **options)

    def draw_hatch_pattern(self, polygon, paths, properties):
        """Areas with a pattern that is too fine to be seen are filled. The library would fill a mirrored one elsewhere."""
        try:
            super().draw_hatch_pattern(polygon, paths, properties)
        except DenseHatchingLinesError:
            if polygon.dxftype() != "HATCH":
                raise
            properties.filling = Filling()
            self.draw_hatch_entity(polygon, properties)

    def draw_polyline_entity(self, entity, properties):
        """Arrows are lines that end in a wide and pointed piece, for which the library draws nothing."""
        if entity.dxftype() == "POLYLINE" and not entity.is_2d_polyline:
            return super().draw_polyline_entity(entity, properties)
        for line, width in pieces(entity):
            if width and len(properties.linetype_pattern) > 1:
                self.draw_wide_dashes(line, width, properties)
            else:
                super().draw_polyline_entity(line, properties)

    def draw_wide_dashes(self, line, width, properties):
        """Road markings are both wide and dashed."""
        scale = properties.linetype_scale
        dashes = LineTypeRenderer(
            [max(part * scale, self.config.min_dash_length) for part in properties.linetype_pattern]
        )
        properties.filling = Filling()
        corners = make_path(line).flattening(self.config.max_flattening_distance)
        for start, end in dashes.line_segments(corners):
            start, end = Vec2(start), Vec2(end)
            if not start.isclose(end):
                side = (end - start).orthogonal().normalize(width / 2)
                self.pipeline.draw_filled_polygon([start + side, end + side, end - side, start - side], properties)


def harden(document):
    """Replaces scales of zero, by which the library would divide, and fills the wide lines of blocks that are inserted
    with different scales for x and y. The library would draw them without their width or with a wrong one."""
    # Some programs write zero where a scale has no effect.
    for insert in document.query("INSERT[zscale==0]"):
        insert.dxf.zscale = 1
    for area in document.query("HATCH MPOLYGON[pattern_scale==0]"):
        area.dxf.pattern_scale = 1
    inserts = [part for block in document.blocks for part in block if part.dxftype() == "INSERT"]
    stretched = {insert.dxf.name.lower() for insert in inserts if abs(insert.dxf.xscale) != abs(insert.dxf.yscale)}
    for block in document.blocks:
        if block.name.lower() not in stretched:
            continue
        for entity in block.query("LWPOLYLINE POLYLINE"):
            if entity.dxftype() == "LWPOLYLINE" or entity.is_2d_polyline:
                fill_wide(block, entity)


def fill_wide(block, entity):
    parts = list(pieces(entity))
    if not any(width != 0 for _, width in parts):
        return
    look = entity.graphic_properties()
    for line, width in parts:
        place = {**look, "extrusion": line.dxf.extrusion}
        if width == 0:
            place["elevation"] = line.dxf.elevation
            block.add_lwpolyline(line.get_points("xyb"), format="xyb", close=line.closed, dxfattribs=place)
            continue
        for first, second, third, fourth in TraceBuilder.from_polyline(line).faces():
            block.add_solid([first, second, fourth, third], dxfattribs=place)
    block.delete_entity(entity)


def pieces(entity):
    """Divides a flat polyline where its width changes. Yields each piece with its width, or without one if the piece is
    pointed."""
    corners, is_closed = corners_of(entity)
    widths = [start if start == end else None for _, _, start, end, _ in (corners if is_closed else corners[:-1])]
    if not widths:
        return
    breaks = [index for index in range(1, len(widths)) if widths[index] is None or widths[index] != widths[index - 1]]
    is_whole = is_closed and not breaks
    corners = corners if is_whole else [*corners, *corners[:1]]
    for first, last in zip([0, *breaks], [*breaks, len(widths)]):
        line = LWPolyline.new(dxfattribs={"extrusion": entity.dxf.extrusion, "elevation": height_of(entity)})
        line.append_points(corners[first:last], format="xyseb")
        if not is_whole:
            line.append_points([corners[last][:2]], format="xy")
        line.closed = is_whole
        yield line, widths[first]


def corners_of(entity):
    """Returns x, y, the width at the start and the end, and the bulge of each corner, and whether the line is closed."""
    if entity.dxftype() == "LWPOLYLINE":
        constant = entity.dxf.const_width
        corners = entity.get_points("xyseb")
        return [(x, y, constant or start, constant or end, bulge) for x, y, start, end, bulge in corners], entity.closed
    start, end = entity.dxf.default_start_width, entity.dxf.default_end_width
    corners = [
        (*vertex.dxf.location.vec2, vertex.dxf.get("start_width", start), vertex.dxf.get("end_width", end), vertex.dxf.bulge)
        for vertex in line_vertices(entity)
    ]
    return corners, entity.is_closed


def height_of(entity):
    return entity.dxf.elevation if entity.dxftype() == "LWPOLYLINE" else entity.dxf.elevation.z


def readable_text(text):
    """Returns a text in its place, but legible if that place is mirrored, as in many blocks of road signs."""
    if text.dxf.extrusion.z >= 0:
        return text
    system = text.ocs()
    copy = text.copy()
    first, second = (system.to_wcs(text.dxf.get(name, text.dxf.insert)) for name in ("insert", "align_point"))
    is_fitted = text.dxf.halign in (3, 5)
    is_turned, angle = reading_direction(system.to_wcs(Vec3.from_deg_angle(text.dxf.rotation)))
    if is_fitted and is_turned:
        first, second = second, first
    if not is_fitted:
        if text.dxf.halign == 0 and text.dxf.valign == 0:
            second = first
        if is_turned:
            copy.dxf.halign = MIRRORED_SIDE.get(text.dxf.halign, text.dxf.halign)
        elif text.dxf.halign != 4:
            copy.dxf.valign = MIRRORED_HEIGHT.get(text.dxf.valign, text.dxf.valign)
    copy.dxf.update({"extrusion": Vec3(0, 0, 1), "insert": first, "align_point": second, "rotation": angle})
    return copy


def readable_paragraph(text):
    if text.dxf.extrusion.z >= 0:
        return text
    copy = text.copy()
    direction = text.dxf.get("text_direction", Vec3.from_deg_angle(text.dxf.rotation))
    is_turned, angle = reading_direction(direction)
    row, column = divmod(text.dxf.attachment_point - 1, 3)
    row, column = (row, 2 - column) if is_turned else (2 - row, column)
    copy.dxf.discard("text_direction")
    copy.dxf.update({"extrusion": Vec3(0, 0, 1), "rotation": angle, "attachment_point": 3 * row + column + 1})
    return copy


def reading_direction(direction):
    """Returns whether a mirrored text has to run the other way to be read from below or from the right, and its angle."""
    angle = math.degrees(math.atan2(direction.y, direction.x))
    is_turned = not -89.9 < angle <= 90.1
    return is_turned, angle + 180 if is_turned else angle
