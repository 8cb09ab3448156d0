"""Draws geographic data: areas at the bottom, then lines, points, and labels on top."""

from collections import Counter

import ezdxf
import numpy
import shapely

from .coordinates import SheetCoordinates
from .failure import CadFailure, counted, finding, shorten
from .geojson import GeoJsonReader
from .labels import LabelWriter
from .layers import add_line_types, ensure_layer, style_for
from .units import UNIT_CODES

DXF_VERSION = "R2018"
MOST_ENTITIES = 20_000
OTHER_VALUES = ("*", "default", "other")
POINT_WITH_CIRCLE = 32
MOST_VALUES_TOLD = 20


def convert(path, request):
    """Returns a new drawing and the warnings about it."""
    reader = GeoJsonReader(request.get("repairInvalid", False))
    features = reader.read(path, request["sourcePath"])
    if not features:
        raise CadFailure(f"{request['sourcePath']} has nothing to draw.", "cad.empty")
    coordinates = SheetCoordinates(request["sourceCrs"], request["target"])
    place(features, coordinates)
    chooser = LayerChooser(request)
    drawing = Drawing(features, chooser, set(map(str.lower, request.get("fillLayers", []))))
    if "labelField" in request:
        drawing.add_labels(request["labelField"], request.get("labelLayer"))
    return drawing.finish(), [*reader.findings(), *coordinates.findings, *chooser.findings(), *drawing.findings]


def place(features, coordinates):
    shapes = numpy.array([shape for feature in features for shape in feature.shapes])
    placed = iter(shapely.transform(shapes, coordinates.place))
    for feature in features:
        feature.shapes = [next(placed) for _ in feature.shapes]


class LayerChooser:
    """Chooses the layer of a feature by its property, or by the kind of its shape if no property is named."""

    def __init__(self, request):
        self.key = request.get("layerKey")
        self.layers = request["layerMap"]
        self.others = next((self.layers[name] for name in OTHER_VALUES if name in self.layers), None)
        self.unknown = Counter()

    def layer(self, feature, shape):
        value = text_of(feature.properties.get(self.key)) if self.key else shape.geom_type
        if value in self.layers:
            return self.layers[value]
        if self.others:
            return self.others
        if self.key is None and len(set(self.layers.values())) == 1:
            return next(iter(self.layers.values()))
        self.unknown[value or "(nothing)"] += 1
        return "0"

    def findings(self):
        if not self.unknown:
            return []
        names = ", ".join(f"{value} ({count})" for value, count in self.unknown.most_common(MOST_VALUES_TOLD))
        message = f"{counted(self.unknown.total(), 'shape lies', 'shapes lie')} on layer 0"
        return [finding("cad.layer_unmapped", f"{message}: layerMap has no layer for {names}.", layer="0")]


class Drawing:
    def __init__(self, features, chooser, filled_layers):
        self.document = new_document()
        self.model = self.document.modelspace()
        self.features = features
        self.findings = []
        shapes = [(shape, chooser.layer(feature, shape)) for feature in features for shape in feature.shapes]
        self.extents = shapely.total_bounds([shape for shape, _ in shapes])
        for layer in dict.fromkeys(layer for _, layer in shapes):
            ensure_layer(self.document, layer)
        areas = [
            (shape, layer) for shape, layer in shapes if shape.geom_type == "Polygon" and layer.lower() in filled_layers
        ]
        # Large areas are filled first, so that a small one inside stays visible.
        for shape, layer in sorted(areas, key=lambda area: -area[0].area):
            self.fill(shape, layer)
        for kind, draw in (("Polygon", self.outline), ("LineString", self.line), ("Point", self.point)):
            for shape, layer in shapes:
                if shape.geom_type == kind:
                    draw(shape, layer)

    def attributes(self, layer):
        if len(self.model) >= MOST_ENTITIES:
            message = f"The data makes more than {MOST_ENTITIES:,} entities. Convert a part of it at a time."
            raise CadFailure(message, "cad.too_many")
        return {"layer": layer}

    def fill(self, area, layer):
        hatch = self.model.add_hatch(color=256, dxfattribs=self.attributes(layer))
        if color := style_for(layer).fill:
            hatch.rgb = color
        hatch.paths.add_polyline_path(corners(area.exterior), flags=ezdxf.const.BOUNDARY_PATH_EXTERNAL)
        for hole in area.interiors:
            hatch.paths.add_polyline_path(corners(hole), flags=ezdxf.const.BOUNDARY_PATH_OUTERMOST)

    def outline(self, area, layer):
        for ring in (area.exterior, *area.interiors):
            self.model.add_lwpolyline(corners(ring), close=True, dxfattribs=self.attributes(layer))

    def line(self, line, layer):
        is_closed = line.is_closed and len(line.coords) > 3
        points = corners(line) if is_closed else list(line.coords)
        self.model.add_lwpolyline(points, close=is_closed, dxfattribs=self.attributes(layer))

    def point(self, point, layer):
        self.model.add_point((point.x, point.y), dxfattribs=self.attributes(layer))

    def add_labels(self, field, layer):
        layer = layer or "LABEL"
        ensure_layer(self.document, layer)
        writer = LabelWriter(self.document, self.extents)
        for feature in self.features:
            if text := shorten(text_of(feature.properties.get(field)), 500):
                writer.write(text, feature.shapes, self.attributes(layer))
        if not writer.written:
            self.findings.append(finding("cad.labels", f'No feature has a text in its property "{field}".'))
        if writer.repeated:
            message = f"{counted(writer.repeated, 'label was', 'labels were')} left out next to one of the same text."
            self.findings.append(finding("cad.labels", message, "info"))

    def finish(self):
        """Makes the whole drawing visible when it is opened."""
        left, bottom, right, top = map(float, self.extents)
        size = max(right - left, top - bottom, 1)
        self.document.header["$PDMODE"] = POINT_WITH_CIRCLE
        self.document.header["$PDSIZE"] = size / 200
        self.document.set_modelspace_vport(size * 1.1, ((left + right) / 2, (bottom + top) / 2))
        self.model.reset_extents((left, bottom, 0), (right, top, 0))
        return self.document


def new_document():
    document = ezdxf.new(DXF_VERSION, units=UNIT_CODES["m"])
    add_line_types(document)
    return document


def corners(ring):
    """Returns the corners without the last one, which repeats the first."""
    return list(ring.coords)[:-1]


def text_of(value):
    if isinstance(value, bool):
        return str(value).lower()
    if isinstance(value, float) and value.is_integer():
        return str(int(value))
    return " ".join(str(value).split()) if isinstance(value, (str, int, float)) else ""
