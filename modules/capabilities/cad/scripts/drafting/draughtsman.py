"""Draws some entities as CAD programs show them, where the library does it differently."""

import time

from ezdxf.addons.drawing import Frontend
from ezdxf.addons.drawing.properties import Filling
from ezdxf.entities import Insert
from ezdxf.math import Vec2
from ezdxf.path import make_path
from ezdxf.render.linetypes import LineTypeRenderer

from .failure import CadFailure

# The host allows two minutes for a whole run, and the drawing must not be lost because of a picture.
LONGEST_SECONDS = 45


class Draughtsman(Frontend):
    def __init__(self, *arguments):
        super().__init__(*arguments)
        self.deadline = time.monotonic() + LONGEST_SECONDS

    def draw_entity(self, entity, properties):
        if time.monotonic() > self.deadline:
            raise CadFailure("There is no preview: the drawing takes too long to paint.")
        super().draw_entity(entity, properties)

    def draw_composite_entity(self, entity, properties):
        """Dimensions pass their colour on to their parts, as blocks do."""
        if isinstance(entity, Insert):
            return super().draw_composite_entity(entity, properties)
        self.ctx.push_state(properties)
        super().draw_composite_entity(entity, properties)
        self.ctx.pop_state()

    def draw_polyline_entity(self, entity, properties):
        """Road markings are both wide and dashed."""
        width = dashed_width(entity) if len(properties.linetype_pattern) > 1 else 0
        if not width:
            return super().draw_polyline_entity(entity, properties)
        scale = properties.linetype_scale
        dashes = LineTypeRenderer(
            [max(part * scale, self.config.min_dash_length) for part in properties.linetype_pattern]
        )
        properties.filling = Filling()
        corners = make_path(entity).flattening(self.config.max_flattening_distance)
        for start, end in dashes.line_segments(corners):
            start, end = Vec2(start), Vec2(end)
            if not start.isclose(end):
                side = (end - start).orthogonal().normalize(width / 2)
                self.pipeline.draw_filled_polygon([start + side, end + side, end - side, start - side], properties)


def dashed_width(entity):
    """Returns the width of the line if it is the same everywhere."""
    if entity.dxftype() == "LWPOLYLINE":
        widths = {entity.dxf.const_width} if entity.dxf.const_width else {*sum(entity.get_points("se"), ())}
    elif entity.is_2d_polyline:
        widths = {entity.dxf.default_start_width, entity.dxf.default_end_width}
    else:
        return 0
    return widths.pop() if len(widths) == 1 else 0
