"""Pictures of a drawing on white paper: a PNG for the screen and a PDF for printing."""

from ezdxf.addons.drawing import RenderContext
from ezdxf.addons.drawing.config import Configuration, ImagePolicy
from ezdxf.addons.drawing.properties import LayoutProperties
from matplotlib.backends.backend_agg import FigureCanvasAgg
from matplotlib.backends.backend_pdf import FigureCanvasPdf
from matplotlib.figure import Figure

from .audit import audit
from .draughtsman import Draughtsman, harden
from .entities import layer_of
from .failure import CadFailure, finding
from .fonts import FontCabinet
from .outlines import Outlines, farthest
from .paper import Paper, Picture

LONG_SIDE = 2_400
SMALLEST_SIDE = 256
LARGEST_SIDE = 4_096
# Line weights refer to a sheet of this length, however many pixels show it.
SHEET_INCHES = 12
MARGIN = 0.03
# The limit for painted entities. Every insertion of a block counts with its whole content.
MOST_PARTS = 100_000
WHITE = "#ffffff"


def export_preview(document, job, name, options=None, is_audited=True):
    """Writes both files for the host. Returns the picture's size, if there is one, and any warnings, because a
    drawing that can't be shown is still a drawing."""
    try:
        if not is_audited:
            audit(document)  # This removes what would stop the painter.
        return draw_preview(document, job.output(f"{name}.png"), job.output(f"{name}.pdf"), options or {})
    except MemoryError:
        raise
    except Exception as problem:
        reason = problem if isinstance(problem, CadFailure) else f"The drawing can't be shown: {problem}"
        return None, [finding("cad.preview", str(reason))]


def draw_preview(document, png, pdf, options):
    region = region_of(options)
    outlines = Outlines(document)
    entities = wanted_entities(document, outlines, region and surroundings(region, options), options.get("layers"))
    if count_parts(document, entities) > MOST_PARTS:
        message = f"There is no preview: it would show more than {MOST_PARTS:,} parts."
        raise CadFailure(f"{message} Check a part of the drawing with previewOptions.bounds or layers.")
    view = region or outlines.extents(entities) or (0, 0, 1, 1)
    paper, findings = paint(document, pixel_size(view), entities, options.get("layers"))
    view = region or with_margin(paper.extents() or view)
    width, height = picture_size(view, options)
    dpi = max(24, round(max(width, height) / SHEET_INCHES))
    figure = Figure(figsize=(width / dpi, height / dpi), dpi=dpi, facecolor=WHITE)
    figure.add_artist(Picture(paper, view, width / height))
    FigureCanvasAgg(figure).print_png(png)
    FigureCanvasPdf(figure).print_pdf(pdf)
    if not paper.touches(view):
        findings.append(finding("cad.preview_empty", "The preview shows nothing of the drawing."))
    return {"width": width, "height": height, "dpi": dpi}, findings


def region_of(options):
    if "bounds" not in options:
        return None
    return (*options["bounds"]["min"], *options["bounds"]["max"])


def surroundings(region, options):
    """Returns the region that a picture can show, widened for its shape and for estimated measurements."""
    left, bottom, right, top = region
    width, height = picture_size(region, options)
    reach_x = max(right - left, (top - bottom) * width / height) * 0.6
    reach_y = max(top - bottom, (right - left) * height / width) * 0.6
    x, y = (left + right) / 2, (bottom + top) / 2
    return x - reach_x, y - reach_y, x + reach_x, y + reach_y


def wanted_entities(document, outlines, region, layers):
    shown = {name.lower() for name in layers or ()}
    found = [entity for entity in document.modelspace() if not shown or layer_of(entity).lower() in shown]
    return [entity for entity in found if region is None or touches(outlines.bounds(entity), region)]


def touches(bounds, region):
    """An entity without bounds may be anywhere."""
    if bounds is None:
        return True
    return bounds[0] <= region[2] and bounds[2] >= region[0] and bounds[1] <= region[3] and bounds[3] >= region[1]


def paint(document, pixel, entities, wanted_layers):
    cabinet = FontCabinet().install()
    paper = Paper(farthest(document))
    findings = []
    shown = set(map(id, entities))
    for name in wanted_layers or ():
        if name in document.layers:
            # If a layer is requested, it should be visible even if it is switched off in the drawing.
            document.layers.get(name).on()
            document.layers.get(name).thaw()
        else:
            findings.append(finding("cad.layer_missing", "The drawing has no such layer.", layer=name))
    harden(document)
    context = RenderContext(document)
    point_size = document.header.get("$PDSIZE", 0)
    configuration = Configuration(
        # Points without a size of their own take up a fixed share of the screen.
        pdsize=point_size if point_size > 0 else 20 * pixel,
        # The drawing decides from which file a picture would be read, so only its frame is drawn.
        image_policy=ImagePolicy.RECT,
        max_flattening_distance=pixel / 4,
        min_dash_length=pixel,
        min_hatch_line_distance=pixel,
        hatching_timeout=5,
    )
    properties = LayoutProperties.from_layout(document.modelspace())
    properties.set_colors(WHITE)
    draughtsman = Draughtsman(context, paper, configuration)
    draughtsman.draw_layout(
        document.modelspace(),
        filter_func=lambda entity: id(entity) in shown,
        layout_properties=properties,
    )
    if draughtsman.missing:
        kinds = ", ".join(f"{kind} ({count})" for kind, count in draughtsman.missing.items())
        findings.append(finding("cad.preview_missing", f"The preview can't show everything. It lacks: {kinds}."))
    if cabinet.lacks_characters:
        message = "This machine has no font for some characters, which are boxes in the preview. The drawing is right."
        findings.append(finding("cad.font", message))
    return paper, findings


def pixel_size(view):
    left, bottom, right, top = view
    return max(right - left, top - bottom, 1e-6) / LONG_SIDE


def with_margin(view):
    left, bottom, right, top = view
    margin = MARGIN * max(right - left, top - bottom) or 1
    return left - margin, bottom - margin, right + margin, top + margin


def picture_size(view, options):
    left, bottom, right, top = view
    ratio = (right - left) / (top - bottom)
    width, height = options.get("width"), options.get("height")
    if width is None and height is None:
        width, height = (LONG_SIDE, LONG_SIDE / ratio) if ratio > 1 else (LONG_SIDE * ratio, LONG_SIDE)
    elif width is None:
        width = height * ratio
    elif height is None:
        height = width / ratio
    return tuple(min(LARGEST_SIDE, max(SMALLEST_SIDE, round(side))) for side in (width, height))


def count_parts(document, entities):
    """Nested blocks multiply, so a small file can ask for more than any machine can paint."""
    counts = {}

    def parts(content):
        total = 0
        for entity in content:
            if entity.dxftype() != "INSERT":
                total += 1
                continue
            name = entity.dxf.name.lower()
            if name not in counts:
                counts[name] = 0
                block = document.blocks.get(name)
                counts[name] = parts(block) if block is not None else 0
            total += 1 + counts[name] * max(1, entity.mcount)
        return total

    return parts(entities)
