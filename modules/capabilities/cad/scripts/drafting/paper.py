"""Collects the marks that a drawing's entities leave on paper, and paints them onto a figure."""

from itertools import groupby

import numpy
from ezdxf.addons.drawing.backend import Backend
from ezdxf.npshapes import to_matplotlib_path
from matplotlib.artist import Artist
from matplotlib.backends.backend_agg import RendererAgg
from matplotlib.colors import to_rgb, to_rgba
from matplotlib.path import Path
from matplotlib.transforms import Affine2D


LINE, DOT, INK, WORD, AREA = range(5)
POINTS_PER_MILLIMETRE = 72 / 25.4
THINNEST_LINE = 0.13
DOT_SIZE = 0.6
WORD_EDGE = 0.35
TEXT_TYPES = frozenset(["TEXT", "MTEXT", "ATTRIB", "ATTDEF"])
GROUND_TYPES = TEXT_TYPES | {"WIPEOUT"}
BRIGHTNESS = (0.299, 0.587, 0.114)
WHITE_WORD = (WORD, "#ffffff")


class Paper(Backend):
    """Stores marks: lines, dots, filled shapes such as letters, and areas, which are painted behind everything else."""

    def __init__(self, farthest):
        super().__init__()
        self.farthest = farthest
        self.marks = []

    def set_background(self, color):
        pass

    def clear(self):
        self.marks.clear()

    def add(self, kind, path, properties):
        if len(path.vertices) and (numpy.abs(path.vertices) <= self.farthest).all():
            self.marks.append((kind, properties.color, properties.lineweight, path))

    def draw_point(self, position, properties):
        self.add(DOT, Path([(position.x, position.y)]), properties)

    def draw_line(self, start, end, properties):
        if start.isclose(end):
            self.draw_point(start, properties)
        else:
            self.add(LINE, Path([(start.x, start.y), (end.x, end.y)]), properties)

    def draw_solid_lines(self, lines, properties):
        ends = [(point.x, point.y) for line in lines for point in line]
        if ends:
            self.add(LINE, Path(ends, [Path.MOVETO, Path.LINETO] * (len(ends) // 2)), properties)

    def draw_path(self, path, properties):
        if len(path):
            self.add(LINE, to_matplotlib_path([path]), properties)

    def draw_filled_paths(self, paths, properties):
        paths = [path for path in paths if len(path)]
        if paths:
            # The outlines of letters already run in the direction that keeps their holes open.
            is_word = self.type_of_entity() in TEXT_TYPES
            self.add(WORD if is_word else AREA, to_matplotlib_path(paths, detect_holes=not is_word), properties)

    def draw_filled_polygon(self, points, properties):
        corners = [(point.x, point.y) for point in points.vertices()]
        if len(corners) > 2:
            # The grounds of texts and grey roads keep their colour, or they would hide the words on them. Markings and
            # arrows are white or have strong colours.
            parts = to_rgb(properties.color)
            is_ground = self.type_of_entity() in GROUND_TYPES or max(parts) / 2 < min(parts) < 0.95
            self.add(AREA if is_ground else INK, Path([*corners, corners[0]], closed=True), properties)

    def draw_image(self, image_data, properties):
        pass

    def type_of_entity(self):
        return self.current_entity.dxftype() if self.current_entity is not None else ""

    def extents(self):
        if not self.marks:
            return None
        lowest, highest = self.corners()
        return tuple(map(float, (*lowest.min(axis=0), *highest.max(axis=0))))

    def touches(self, view):
        """Whether any mark is within the view."""
        if not self.marks:
            return False
        lowest, highest = self.corners()
        return bool(((lowest <= view[2:]) & (highest >= view[:2])).all(axis=1).any())

    def corners(self):
        """Returns the lower left and the upper right corner of every mark."""
        return tuple(
            numpy.array([getattr(path.vertices, end)(axis=0) for *_, path in self.marks]) for end in ("min", "max")
        )


class Picture(Artist):
    """The marks within a view of the drawing, as large as a figure with this ratio allows."""

    def __init__(self, paper, view, ratio):
        super().__init__()
        left, bottom, right, top = view
        width = max(right - left, (top - bottom) * ratio)
        self.placement = Affine2D().translate(-(left + right) / 2, -(bottom + top) / 2)
        self.placement.scale(1 / width, ratio / width).translate(0.5, 0.5)
        self.marks = list(merged(paper.marks))
        self.keep_white_words()

    def keep_white_words(self):
        """White words keep their colour where the areas below them are dark. Elsewhere, they would vanish."""
        if all(mark[:2] != WHITE_WORD for mark in self.marks):
            return
        # A picture of the areas alone tells at once what lies below a word, however many and large they are.
        side = 2_400
        ground = RendererAgg(side, side, 72)
        pixels = numpy.asarray(ground.buffer_rgba())
        transform = self.placement + Affine2D().scale(side)
        context = ground.new_gc()
        context.set_linewidth(0)
        marks, self.marks = self.marks, []
        for kind, color, weight, path in marks:
            if kind in (INK, AREA):
                ground.draw_path(context, path, transform, shown(kind, color))
            elif (kind, color) == WHITE_WORD:
                x, y = numpy.clip(transform.transform(path.vertices), 0, side - 1).astype(int).T
                *parts, cover = pixels[-1 - y, x].T / 255
                darkness = cover * (1 - numpy.dot(BRIGHTNESS, parts))
                if darkness.mean() > 0.5:
                    kind = AREA
                    if darkness.min() < 0.5:
                        # It is longer than the dark area, and "12.50" must not read "2.5". The edge shows the rest.
                        self.marks.append((LINE, color, WORD_EDGE, path))
            self.marks.append((kind, color, weight, path))

    def draw(self, renderer):
        transform = self.placement + self.get_figure().transFigure
        dot = Affine2D().scale(renderer.points_to_pixels(DOT_SIZE / 2 * POINTS_PER_MILLIMETRE))
        context = renderer.new_gc()
        context.set_joinstyle("round")
        for kind, color, weight, path in self.marks:
            ink = shown(kind, color)
            context.set_alpha(ink[3])
            context.set_foreground(ink, isRGBA=True)
            context.set_linewidth(max(THINNEST_LINE, weight) * POINTS_PER_MILLIMETRE if kind == LINE else 0)
            if kind == DOT:
                renderer.draw_markers(context, Path.unit_circle(), dot, path, transform, ink)
            else:
                renderer.draw_path(context, path, transform, None if kind == LINE else ink)
        context.restore()


def merged(marks):
    """Joins neighbouring lines with the same look, so that large drawings need few strokes."""
    for (kind, color, weight), group in groupby(marks, key=lambda mark: mark[:3]):
        paths = [path for *_, path in group]
        if kind in (LINE, DOT) and len(paths) > 1:
            paths = [Path.make_compound_path(*paths)]
        yield from ((kind, color, weight, path) for path in paths)


def shown(kind, color):
    return to_rgba(color) if kind == AREA else readable(to_rgba(color), kind in (INK, WORD))


def readable(ink, is_filled):
    """Yellow, cyan and white are meant for dark screens. On paper they become darker and keep their hue. Pale grey
    lines, as in base maps, stay pale, but letters don't."""
    red, green, blue, alpha = ink
    brightness = sum(part * weight for part, weight in zip((red, green, blue), BRIGHTNESS))
    paleness = min(1, max(0, (brightness - 0.5) / 0.2))
    if not paleness:
        return ink
    hue = 1 - min(red, green, blue) / max(red, green, blue)
    turns_dark = is_filled or brightness > 0.95 or hue > 0.2
    dark = [(0.15 if turns_dark else part * 0.9) * (1 - hue) + part * 0.62 * hue for part in (red, green, blue)]
    return *(part + (goal - part) * paleness for part, goal in zip((red, green, blue), dark)), alpha
