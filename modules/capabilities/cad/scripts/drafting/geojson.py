"""Reads the features of a GeoJSON file as shapes, and reports what is wrong with the file."""

import json
from dataclasses import dataclass

import shapely
from shapely.geometry import shape

from .failure import CadFailure, counted, finding

MOST_FEATURES = 20_000
SINGLE_TYPES = {"Point", "LineString", "Polygon"}


@dataclass
class Feature:
    number: int
    properties: dict
    shapes: list


class GeoJsonReader:
    """With `repair`, invalid shapes are repaired or left out. Without it, they end the conversion."""

    def __init__(self, repair):
        self.repair = repair
        self.invalid = []
        self.repaired = 0
        self.empty = 0
        self.has_heights = False

    def read(self, path, name):
        records = feature_records(load(path, name), name)
        if len(records) > MOST_FEATURES:
            message = f"{name} has {counted(len(records), 'feature')}; a drawing can take {MOST_FEATURES:,}."
            raise CadFailure(message, "cad.too_many")
        features = [self.feature(number, record) for number, record in enumerate(records, 1)]
        if self.invalid and not self.repair:
            message = f"{counted(len(self.invalid), 'feature has', 'features have')} an invalid shape. "
            raise CadFailure(message + "Correct them or set repairInvalid.", "cad.geometry", self.invalid)
        return [feature for feature in features if feature.shapes]

    def feature(self, number, record):
        properties = record.get("properties")
        properties = properties if isinstance(properties, dict) else {}
        geometry = record.get("geometry")
        if geometry is None:
            self.empty += 1
            return Feature(number, properties, [])
        try:
            whole = shape(geometry)
            is_finite = all(map(is_number, whole.bounds))
        except Exception:
            return Feature(number, properties, self.refuse(number, "its coordinates can't be read"))
        if whole.is_empty:
            self.empty += 1
            return Feature(number, properties, [])
        if not is_finite:
            return Feature(number, properties, self.refuse(number, "it has coordinates without end"))
        self.has_heights = self.has_heights or whole.has_z
        flat = shapely.force_2d(whole)
        return Feature(number, properties, [sound for part in parts(flat) for sound in self.sound(number, part)])

    def sound(self, number, part):
        if part.geom_type == "LineString" and part.length == 0:
            return self.refuse(number, "its line has no length")
        if part.is_valid:
            return [part]
        self.refuse(number, shapely.is_valid_reason(part))
        if not self.repair:
            return []
        areas = [piece for piece in parts(shapely.make_valid(part)) if piece.geom_type == part.geom_type]
        self.repaired += bool(areas)
        return areas

    def refuse(self, number, reason):
        self.invalid.append(finding("cad.geometry", f"Feature {number}: {reason}.", details={"feature": number}))
        return []

    def findings(self):
        found = []
        if self.repaired:
            found.append(
                finding("cad.repaired", f"{counted(self.repaired, 'invalid area was', 'invalid areas were')} mended.")
            )
        if lost := len(self.invalid) - self.repaired:
            found.append(
                finding("cad.left_out", f"{counted(lost, 'invalid shape was', 'invalid shapes were')} left out.")
            )
        if self.empty:
            found.append(
                finding("cad.left_out", f"{counted(self.empty, 'feature has', 'features have')} no geometry.", "info")
            )
        if self.has_heights:
            found.append(finding("cad.heights", "The drawing is flat: the heights of the data were left out.", "info"))
        return found


def load(path, name):
    try:
        with open(path, encoding="utf-8-sig") as file:
            return json.load(file)
    except UnicodeDecodeError:
        raise CadFailure(f"{name} is not written in UTF-8, as GeoJSON must be.", "cad.geojson") from None
    except RecursionError:
        raise CadFailure(f"{name} is nested too deeply.", "cad.geojson") from None
    except ValueError as problem:
        raise CadFailure(f"{name} is not JSON: {problem}", "cad.geojson") from None


def feature_records(content, name):
    kind = content.get("type") if isinstance(content, dict) else None
    if kind == "FeatureCollection" and isinstance(content.get("features"), list):
        records = content["features"]
    elif kind == "Feature":
        records = [content]
    elif kind in SINGLE_TYPES or kind in ("MultiPoint", "MultiLineString", "MultiPolygon", "GeometryCollection"):
        records = [{"geometry": content}]
    else:
        raise CadFailure(f"{name} is not GeoJSON: it has no features.", "cad.geojson")
    if not all(isinstance(record, dict) for record in records):
        raise CadFailure(f"{name} has features that are none.", "cad.geojson")
    return records


def parts(geometry):
    """Yields points, lines and areas one by one."""
    if hasattr(geometry, "geoms"):
        return [part for child in geometry.geoms for part in parts(child)]
    if geometry.geom_type == "LinearRing":
        return [shapely.LineString(geometry)]
    return [] if geometry.is_empty else [geometry]


def is_number(value):
    return value == value and abs(value) != float("inf")
