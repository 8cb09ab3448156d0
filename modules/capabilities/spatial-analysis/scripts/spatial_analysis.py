"""Runs one spatial analysis of GeoJSON files: reads its request, writes the resulting collection in WGS84 and prints a
description of the result.

Distances are always metres on the ground. The coordinate system that the request names for them is used if its lengths
are accurate at the features; otherwise these are measured in planes of their own. No feature is lost: those without a
usable geometry or a match stay in the result and in the counts. A failure is reported as one sentence on standard error.
"""

import argparse
import gc
import hashlib
import json
import os
import sys
import threading
import time
from contextlib import suppress
from datetime import datetime, timezone
from warnings import simplefilter

try:
    import numpy as np
    import shapely
    from pyproj import CRS, Geod, Transformer
    from pyproj.exceptions import CRSError, ProjError
    from shapely.geometry import mapping, shape
except ImportError as missing:
    sys.exit(f"Spatial analysis needs Python libraries that are not installed: {missing}")

MAXIMUM_FEATURES = 50_000
MAXIMUM_OUTPUT_BYTES = 100 * 1024 * 1024

WORLD = CRS("EPSG:4326")
ELLIPSOID = Geod(ellps="WGS84")
EARTH_RADIUS = 6_371_000
# All systems that share this radius agree with WGS 84 to within a few metres, even if no conversion is known.
MODERN_RADIUS = 6_378_137
METRES_A_DEGREE = 111_195

# The tolerated error of lengths in a coordinate system. The usual national grids stay within it up to the edges of
# their zones.
LENGTH_TOLERANCE = 0.0015
# A straight edge bends when its coordinate system changes. With points at this distance, it stays within two
# centimetres.
EDGE_DEGREES, EDGE_METRES = 0.01, 1_000
# Whatever lies within one degree fits a plane of its own with an error of some parts in a hundred thousand.
WIDEST_PART = 1.0
# In degrees.
FARTHEST_BEYOND_AREA = 5
# In metres. Nobody would see less on a map.
TOLERATED_OFFSET = 5
# The number of segments for a quarter of a circle, which then stays within 0.12 % of the distance.
QUARTER_CIRCLE = 16
# In metres. By so much, the same border can differ between two files.
RIM = 1
# One centimetre, in degrees.
OUTPUT_GRID = 1e-7
# How many geometries look for their matches at once, so that even the largest results fit in memory.
QUERY_SIZE = 64


def main():
    started = time.monotonic()
    end_with_host()
    # A file becomes hundreds of thousands of objects, all of which are kept, so garbage collection would only take
    # time.
    gc.disable()
    # Standard error is reserved for the one sentence of a failure.
    simplefilter("ignore")
    parser = argparse.ArgumentParser(description=__doc__)
    parser.add_argument("--request", required=True)
    with open(parser.parse_args().request, encoding="utf-8") as file:
        request = json.load(file)
    parameters = request["parameters"]
    layers = [Layer(source, parameters["repairInvalid"]) for source in request["inputs"]]
    result = OPERATIONS[request["operation"]](*layers, parameters)
    if len(result.features) > MAXIMUM_FEATURES:
        sys.exit(f"The result would have {len(result.features):,} features; at most {MAXIMUM_FEATURES:,} are possible.")
    digest = write_collection(request["resultPath"], result, layers[0])
    described = {
        "protocol": "orbanquel-spatial-analysis",
        "schemaVersion": 1,
        "analysisId": request["analysisId"],
        "operation": request["operation"],
        "inputs": [{key: value for key, value in source.items() if key != "absolutePath"} for source in request["inputs"]],
        "parameters": parameters,
        "counts": {
            "input": len(layers[0].features),
            "output": len(result.features),
            "unmatched": result.unmatched,
            "invalidGeometry": sum(layer.invalid_count for layer in layers),
            "emptyGeometry": sum(layer.empty_count for layer in layers),
        },
        "output": {
            "relativePath": request["resultRelativePath"],
            "sha256": digest,
            "crs": "EPSG:4326",
            "geometryTypes": sorted({geometry.geom_type for geometry in result.shapes if geometry is not None}),
            "featureCount": len(result.features),
        },
        "warnings": [warning[:1_000] for layer in layers for warning in layer.warnings] + result.warnings,
        "durationMs": round((time.monotonic() - started) * 1_000),
        "createdAt": datetime.now(timezone.utc).isoformat(timespec="milliseconds"),
    }
    print(json.dumps(described))


def end_with_host():
    """If the host is gone, nobody would read the answer, and the conversation can't be opened until this run ends."""
    host = os.getppid()

    def watch():
        while os.getppid() == host:
            time.sleep(0.5)
        os._exit(1)

    threading.Thread(target=watch, daemon=True).start()


class Layer:
    """One input file: its features, and their geometries in the file's own coordinate system."""

    def __init__(self, source, repairs):
        self.path = source["relativePath"]
        self.crs = coordinate_system(source["crs"])
        self.features = read_features(source["absolutePath"], self.path)
        self.shapes = np.empty(len(self.features), dtype=object)
        self.warnings = []
        unreadable = {}
        for index, feature in enumerate(self.features):
            geometry = feature.pop("geometry")
            if isinstance(geometry, str):
                unreadable[index] = geometry
            elif geometry is not None and not geometry.is_empty:
                self.shapes[index] = geometry
        self.empty_count = int(np.count_nonzero(shapely.is_missing(self.shapes))) - len(unreadable)
        self.mend(unreadable, repairs)
        self.check_place()

    def mend(self, unreadable, repairs):
        invalid = np.flatnonzero(~shapely.is_missing(self.shapes) & ~shapely.is_valid(self.shapes))
        self.invalid_count = len(invalid) + len(unreadable)
        if self.invalid_count == 0:
            return
        if not repairs:
            reasons = {**unreadable, **dict(zip(invalid.tolist(), shapely.is_valid_reason(self.shapes[invalid])))}
            first = min(reasons)
            sys.exit(
                f"{self.path}: {self.invalid_count} of {len(self.features)} features have an invalid geometry, the first "
                f"is feature {first + 1} ({reasons[first]}). Correct the file, or have them mended with repairInvalid."
            )
        self.shapes[invalid] = shapely.make_valid(self.shapes[invalid], method="structure", keep_collapsed=True)
        if unreadable:
            self.warnings.append(
                f"{self.path}: {len(unreadable)} geometries could not be mended; their features stay without one."
            )

    def check_place(self):
        """The most common mistake is to name the wrong coordinate system, and the outcome still looks like a result."""
        # The result gets these coordinates. They are precise to the millimetre, because more digits would make a
        # projected file half as large again.
        self.world = reproject(self.shapes, self.crs, WORLD, decimals=8)
        points = shapely.get_coordinates(self.world)
        if len(points) == 0:
            return
        name = self.crs.to_string()
        if not np.all(np.abs(points) <= (360, 90)):
            sys.exit(f"{self.path}: the coordinates are not those of {name}. Name the file's own coordinate system.")
        self.check_datum()
        area = self.crs.area_of_use
        west, south, east, north = shapely.total_bounds(self.world)
        # Many grids are accurate well beyond the area for which they were made.
        beyond = max(area.west - east, west - area.east, area.south - north, south - area.north) if area else 0
        if beyond > FARTHEST_BEYOND_AREA and area.west < area.east:
            self.warnings.append(
                f"{self.path} lies outside the area of {name} ({area.name}). Check that this is the file's own system."
            )

    def check_datum(self):
        if self.crs.is_bound or self.crs.ellipsoid.semi_major_metre == MODERN_RADIUS:
            return
        change = Transformer.from_crs(self.crs, WORLD, always_xy=True)
        change.transform(*shapely.get_coordinates(self.shapes)[0])
        with suppress(ProjError):  # There is only one conversion.
            change = change.get_last_used_operation()
        accuracy = change.accuracy
        if 0 <= accuracy <= TOLERATED_OFFSET:
            return
        offset = f"{accuracy:g} m" if accuracy > 0 else "a hundred metres"
        self.warnings.append(
            f"{self.path}: Positions can be off by up to {offset} between {self.crs.geodetic_crs.datum.name} and WGS 84, "
            "on the map and beside data in other systems; distances are right."
        )

    def in_system(self, crs):
        """Returns the geometries in another system, with enough points to keep their edges in place."""
        if self.crs.equals(crs):
            return self.shapes
        return reproject(with_points_along(self.shapes, self.crs), self.crs, crs)


class Result:
    def __init__(self, features, shapes, unmatched=0, warnings=()):
        self.features = features
        self.shapes = shapes
        self.unmatched = unmatched
        self.warnings = list(warnings)


# --- Operations ---


def buffer(layer, parameters):
    distance = parameters["distanceMeters"]
    metric = metric_system(parameters["metricCrs"])
    world = layer.in_system(WORLD)
    assert_below_poles(world, distance)
    warnings = length_warnings(metric, world, distance)
    if warnings:
        grown = buffer_on_ground(world, distance)
    else:
        grown = grow(layer.in_system(metric), distance, unit_metres(metric))
        grown = beside(reproject(grown, metric, WORLD), centres_of(world))
    grown = cut_at_date_line(grown)
    if not parameters["dissolve"]:
        return Result(layer.features, shapely.set_precision(grown, OUTPUT_GRID), warnings=warnings)
    # Rounding comes last, because joining on the grid takes six times as long.
    merged = shapely.get_parts(shapely.set_precision(shapely.get_parts(shapely.union_all(grown)), OUTPUT_GRID))
    return Result([{"properties": {}} for _ in merged], merged, warnings=warnings)


def assert_below_poles(world, distance):
    """An area around a pole, or around the globe, has no outline that a map could show."""
    latitudes = np.abs(shapely.bounds(world)[:, [1, 3]])
    room = (90 - np.nanmax(latitudes, initial=0)) * METRES_A_DEGREE
    if distance > room:
        sys.exit("The buffer would reach over a pole of the earth. Choose a smaller distance.")


def grow(shapes, distance, unit=1.0):
    """Returns the buffers in a plane, with additional points along straight sides, so that they can be reprojected."""
    grown = shapely.buffer(shapes, distance / unit, quad_segs=QUARTER_CIRCLE)
    # Circles already have enough points.
    return shapely.segmentize(grown, max(EDGE_METRES, distance / 10) / unit)


def nearest(left, right, parameters):
    limit = parameters.get("maxDistanceMeters")
    metric = metric_system(parameters["metricCrs"])
    worlds = left.in_system(WORLD), right.in_system(WORLD)
    warnings = length_warnings(metric, np.concatenate(worlds), 1_000)
    if warnings:
        found, distances = nearest_on_ground(*worlds, limit)
    else:
        metres = unit_metres(metric)
        found, distances = nearest_in_plane(left.in_system(metric), right.in_system(metric), limit and limit / metres)
        distances = distances * metres
    properties = Added(left, right, parameters, "distanceMeters")
    features = [
        properties.of(index, match, round(float(distance), 2) if match >= 0 else None)
        for index, (match, distance) in enumerate(zip(found.tolist(), distances))
    ]
    return Result(features, left.world, int(np.count_nonzero(found < 0)), warnings + properties.warnings)


def spatial_join(left, right, parameters):
    count = len(left.features)
    numbers = np.zeros(count, dtype=int)
    first = np.full(count, len(right.features))
    pairs = []
    is_single = parameters["cardinality"] == "one-to-one"
    predicate = parameters["predicate"]
    shapes = {left: left.shapes, right: right.in_system(left.crs)}
    inner, outer = (left, right) if predicate == "within" else (right, left)
    are_lost = np.full(len(inner.features), predicate != "intersects")
    for lefts, rights in matches(*shapes.values(), predicate, left.crs):
        are_lost[lefts if inner is left else rights] = False
        numbers += np.bincount(lefts, minlength=count)
        np.minimum.at(first, lefts, rights)
        if is_single:
            continue
        pairs.append(np.column_stack([lefts, rights]))
        if numbers.sum() > MAXIMUM_FEATURES:
            sys.exit(f"There are more than {MAXIMUM_FEATURES:,} matches. Join fewer features, or one-to-one.")
    several = np.flatnonzero(numbers > 1)
    if is_single and len(several) > 0 and parameters["multipleMatchStrategy"] == "error":
        sys.exit(
            f"{len(several)} of {count} features of {left.path} match several features of {right.path}, the first is "
            f"feature {several[0] + 1} with {numbers[several[0]]} matches. Join one-to-many, or take the first match."
        )
    unmatched = np.flatnonzero(numbers == 0)
    if is_single:
        pairs = [np.column_stack([np.flatnonzero(numbers), first[numbers > 0]])]
    pairs = np.concatenate([*pairs, np.column_stack([unmatched, np.full(len(unmatched), -1)])]).astype(int)
    pairs = pairs[np.lexsort((pairs[:, 1], pairs[:, 0]))]
    properties = Added(left, right, parameters, "matchCount")
    features = [properties.of(index, match, int(numbers[index])) for index, match in pairs.tolist()]
    if lost := count_on_borders(shapes[inner][are_lost], shapes[outer], left.crs):
        number = f"{lost} of {len(inner.features)} features"
        text = f"{number} of {inner.path} lie on or across a border of {outer.path} and match nothing."
        properties.warnings.append(text[:1_000])
    return Result(features, left.world[pairs[:, 0]], len(unmatched), properties.warnings)


OPERATIONS = {"buffer": buffer, "nearest": nearest, "spatial_join": spatial_join}


class Added:
    """The members that left features get in addition to their own properties, none of which is overwritten."""

    def __init__(self, left, right, parameters, measure):
        self.left = left
        self.right = right
        self.warnings = []
        taken = {name for feature in left.features for name in feature["properties"]}
        self.fields = {}
        for field in requested_fields(parameters.get("rightFields", ""), right):
            self.fields[field] = self.free_name(field, taken)
        self.measure = self.free_name(measure, taken)

    def free_name(self, name, taken):
        free = next(candidate for candidate in numbered(name) if candidate not in taken)
        taken.add(free)
        if free != name:
            self.warnings.append(f"{self.left.path} has a property '{name}' already; the added one is '{free}'."[:1_000])
        return free

    def of(self, index, match, measured):
        feature = self.left.features[index]
        source = self.right.features[match]["properties"] if match >= 0 else {}
        added = {name: source.get(field) for field, name in self.fields.items()}
        return {**feature, "properties": {**feature["properties"], **added, self.measure: measured}}


def numbered(name):
    yield name
    number = 2
    while True:
        yield f"{name}_{number}"
        number += 1


def requested_fields(text, right):
    """The names are separated by commas, but a name may contain commas itself."""
    known = {name for feature in right.features for name in feature["properties"]}
    words = text.split(",") if text else []
    while words:
        lengths = range(len(words), 0, -1)
        length = next((length for length in lengths if ",".join(words[:length]) in known), 1)
        field = ",".join(words[:length])
        if field not in known and right.features:
            sys.exit(f"{right.path} has no property '{field}'. It has: {', '.join(sorted(known)[:40])}.")
        yield field
        del words[:length]


def matches(left, right, predicate, crs):
    """Yields pairs of matching features, some at a time. The larger geometries are prepared for a fast search."""
    asks_left = predicate == "contains" or (predicate == "intersects" and point_count(left) > point_count(right))
    asking, asked = (left, right) if asks_left else (right, left)
    tree = shapely.STRtree(asked)
    if predicate != "intersects":
        rims = rims_of(asked, crs)
        middles = shapely.STRtree(np.where(shapely.get_dimensions(asked) == 2, shapely.point_on_surface(asked), None))
    for start in range(0, len(asking), QUERY_SIZE):
        part = asking[start : start + QUERY_SIZE]
        shapely.prepare(part)
        if predicate == "intersects":
            askers, found = tree.query(part, predicate="intersects")
        else:
            exact = tree.query(part, predicate="contains")
            askers, found = np.hstack([exact, contained_but_for_rim(part, asked, middles, rims, crs)])
        askers = askers + start
        yield (askers, found) if asks_left else (found, askers)


def point_count(shapes):
    return shapely.get_num_coordinates(shapes).sum() / max(len(shapes), 1)


def contained_but_for_rim(outer, inner, middles, rims, crs):
    """
    Returns pairs of areas of which the first contains the inner part of the second, but not all of its rim. No corner
    may lie farther outside than the rim is wide.
    """
    # This quickly rules out most pairs.
    owners, found = middles.query(outer, predicate="dwithin", distance=np.max(rims, initial=0))
    room = (shapely.bounds(inner[found]) - shapely.bounds(outer[owners])) * (1, 1, -1, -1)
    chosen = np.all(room >= -rims[found, None], axis=1) & ~shapely.contains(outer[owners], inner[found])
    owners, found = owners[chosen], found[chosen]
    if len(found) == 0:
        return owners, found
    rims = rims[found]
    outer, inner = conformal(outer, crs), conformal(inner[found], crs)
    shapely.prepare(outer)
    do_match = shapely.contains(outer[owners], shapely.buffer(inner, -rims))
    corners, indexes = shapely.get_coordinates(inner, return_index=True)
    are_near = shapely.dwithin(outer[owners[indexes]], shapely.points(corners), rims[indexes])
    do_match[indexes[~are_near]] = False
    return owners[do_match], found[do_match]


def count_on_borders(inner, outer, crs):
    """Areas beyond a border don't count, although their rims may overlap it."""
    sides = [inner, outer]
    # Very detailed areas take long to shrink. If there are any, the others can be shrunk instead.
    chosen = int(point_count(inner) > max(point_count(outer), 1_000))
    shapes = sides[chosen]
    # By rounding, a point on a border may lie up to a centimetre beside it.
    growth = np.where(shapely.get_dimensions(shapes) == 0, 0.01, -1) * rims_of(shapes, crs)
    changed = shapely.buffer(shapes, growth, quad_segs=1)
    sides[chosen] = np.where(shapely.is_empty(changed), shapes, changed)
    return len({index for inners, _ in matches(*sides, "intersects", crs) for index in inners.tolist()})


# --- Lengths on the ground ---


def length_warnings(metric, world, reach):
    """Returns a warning if lengths in this system would be wrong at the features. The system isn't used then."""
    corners = shapely.bounds(world[~shapely.is_missing(world)])
    corners = np.concatenate([corners[:, [0, 1]], corners[:, [0, 3]], corners[:, [2, 1]], corners[:, [2, 3]]])
    longitudes, latitudes = np.unique(np.round(corners, 2), axis=0).T
    change = Transformer.from_crs(WORLD, metric, always_xy=True).transform
    length = np.full(len(longitudes), float(np.clip(reach, 100, 100_000)))
    origin = np.array(change(longitudes, latitudes))
    worst = 0.0
    for azimuth in (0.0, 90.0):
        ends = ELLIPSOID.fwd(longitudes, latitudes, np.full(len(length), azimuth), length)[:2]
        with np.errstate(invalid="ignore"):
            measured = np.hypot(*(np.array(change(*ends)) - origin)) * unit_metres(metric)
        worst = max(worst, np.max(np.nan_to_num(np.abs(measured / length - 1), nan=np.inf), initial=0))
    if worst <= LENGTH_TOLERANCE:
        return []
    fault = f"is off by up to {worst:.1%}" if worst < 10 else "is not usable"
    return [f"{metric.to_string()} {fault} where some of the features lie. Distances were measured on the ellipsoid."]


def buffer_on_ground(world, distance):
    parts, owners = narrow_parts(world)
    centres = centres_of(parts)
    grown = grow(to_plane(parts, centres), distance)
    points, indexes = shapely.get_coordinates(grown, return_index=True)
    azimuths = np.degrees(np.arctan2(points[:, 0], points[:, 1]))
    ends = ELLIPSOID.fwd(*centres[indexes].T, azimuths, np.hypot(*points.T))[:2]
    grown = beside(shapely.set_coordinates(grown, np.column_stack(ends)), centres)
    result = np.full(len(world), None, dtype=object)
    result[owners] = grown
    # If a feature has several parts, their buffers overlap and together form the buffer of the whole.
    order = np.argsort(owners, kind="stable")
    for group in np.split(order, np.flatnonzero(np.diff(owners[order])) + 1):
        if len(group) > 1:
            owner = owners[group[0]]
            result[owner] = shapely.union_all(beside(grown[group], np.tile(centres[group[0]], (len(group), 1))))
    return result


def nearest_in_plane(left, right, limit):
    found = np.full(len(left), -1)
    distances = np.full(len(left), np.inf)
    (lefts, rights), lengths = shapely.STRtree(right).query_nearest(
        left, max_distance=limit, return_distance=True, all_matches=False
    )
    found[lefts] = rights
    distances[lefts] = lengths
    return found, distances


def nearest_on_ground(left, right, limit):
    """Projects neighbouring left features into one plane, with all right features that may be nearest to one."""
    found = np.full(len(left), -1)
    distances = np.full(len(left), np.inf)
    lefts, left_owners = narrow_parts(left)
    rights, right_owners = narrow_parts(right)
    if len(lefts) == 0 or len(rights) == 0:
        return found, distances
    places, radii = directions(centres_of(rights)), radii_of(rights)
    cells = np.floor(centres_of(lefts) / WIDEST_PART)
    order = np.lexsort(cells.T)
    for group in np.split(order, np.flatnonzero(np.any(np.diff(cells[order], axis=0), axis=1)) + 1):
        centre = centres_of(lefts[group]).mean(axis=0)
        away = np.arccos(np.clip(directions(centres_of(lefts[group])) @ directions(centre), -1, 1))
        reach = np.max(away + radii_of(lefts[group]))
        gaps = np.arccos(np.clip(places @ directions(centre), -1, 1))
        farthest = np.min(gaps + radii) + reach
        if limit:
            farthest = min(farthest, limit / EARTH_RADIUS)
        # The sphere differs from the ellipsoid by up to half a percent.
        near = np.flatnonzero(gaps - radii <= (farthest + reach) * 1.02 + 1e-6)
        matches, lengths = nearest_in_plane(to_plane(lefts[group], centre), to_plane(rights[near], centre), limit)
        for owner, match, length in zip(left_owners[group], matches, lengths):
            if match >= 0 and length < distances[owner]:
                found[owner], distances[owner] = right_owners[near[match]], length
    return found, distances


def narrow_parts(shapes):
    """Halves wide geometries until each part fits a plane. Returns the parts and the geometry to which each belongs."""
    owners = np.flatnonzero(~shapely.is_missing(shapes))
    parts = shapes[owners]
    while True:
        bounds = shapely.bounds(parts)
        sizes = bounds[:, 2:] - bounds[:, :2]
        wide = np.max(sizes, axis=1, initial=0) > WIDEST_PART
        if not wide.any():
            return parts, owners
        west, south, east, north = bounds[wide].T
        across = sizes[wide, 0] >= sizes[wide, 1]
        middle_x, middle_y = np.where(across, (west + east) / 2, east), np.where(across, north, (south + north) / 2)
        first = shapely.box(west, south, middle_x, middle_y)
        second = shapely.box(np.where(across, middle_x, west), np.where(across, south, middle_y), east, north)
        halves = np.concatenate([shapely.intersection(parts[wide], first), shapely.intersection(parts[wide], second)])
        kept = ~shapely.is_empty(halves)
        parts = np.concatenate([parts[~wide], halves[kept]])
        owners = np.concatenate([owners[~wide], np.tile(owners[wide], 2)[kept]])


def to_plane(shapes, centres):
    """Returns metres east and north of a common centre, or one for each shape, with exact distances from it."""
    shapes = with_points_along(shapes, WORLD)
    points, indexes = shapely.get_coordinates(shapes, return_index=True)
    origins = np.broadcast_to(centres, (len(shapes), 2))[indexes]
    azimuths, _, lengths = ELLIPSOID.inv(*origins.T, *points.T)
    angles = np.radians(azimuths)
    return shapely.set_coordinates(shapes, np.column_stack([lengths * np.sin(angles), lengths * np.cos(angles)]))


def centres_of(shapes):
    bounds = shapely.bounds(shapes)
    return (bounds[:, :2] + bounds[:, 2:]) / 2


def radii_of(shapes):
    bounds = shapely.bounds(shapes)
    return np.radians(np.hypot(*(bounds[:, 2:] - bounds[:, :2]).T)) / 2


def directions(places):
    longitudes, latitudes = np.radians(places).T
    return np.stack(
        [np.cos(latitudes) * np.cos(longitudes), np.cos(latitudes) * np.sin(longitudes), np.sin(latitudes)], axis=-1
    )


def beside(shapes, centres):
    """Continues longitudes beyond the date line if the geometry crosses it."""
    points, indexes = shapely.get_coordinates(shapes, return_index=True)
    turns = np.round((points[:, 0] - centres[indexes, 0]) / 360)
    if not turns.any():
        return shapes
    return shapely.set_coordinates(shapes.copy(), points - np.column_stack([turns * 360, np.zeros(len(turns))]))


def cut_at_date_line(shapes):
    world = shapely.box(-180, -90, 180, 90)
    bounds = shapely.bounds(shapes)
    for index in np.flatnonzero((bounds[:, 0] < -180) | (bounds[:, 2] > 180)):
        turned = [shapely.transform(shapes[index], lambda points: points + (turn, 0)) for turn in (-360, 0, 360)]
        shapes[index] = shapely.union_all(shapely.intersection(turned, world))
    return shapes


# --- Coordinate systems ---


def coordinate_system(text):
    try:
        crs = CRS.from_user_input(text)
    except CRSError:
        sys.exit(f"'{text}' names no known coordinate system. Use a code such as EPSG:4326.")
    if not (crs.is_geographic or crs.is_projected):
        sys.exit(f"{text} is neither a geographic nor a projected coordinate system.")
    return crs


def metric_system(text):
    crs = coordinate_system(text)
    if not crs.is_projected:
        sys.exit(f"metricCrs must be a projected coordinate system; {text} is in degrees.")
    return crs


def unit_metres(crs):
    return crs.axis_info[0].unit_conversion_factor


def conformal(shapes, crs):
    """Returns geometries in which a metre is as long to the north as to the east, as in usual projected systems."""
    if crs.is_projected:
        return shapes

    def stretch(points):
        return np.column_stack([points[:, 0], np.degrees(np.arcsinh(np.tan(np.radians(points[:, 1]))))])

    return shapely.transform(with_points_along(shapes, crs), stretch)


def rims_of(shapes, crs):
    """Returns the width of each geometry's rim in units of the system, as it is to the east and west."""
    change = Transformer.from_crs(crs, WORLD, always_xy=True).transform
    centres = centres_of(shapes)
    metres = ELLIPSOID.inv(*change(*centres.T), *change(*(centres + (1, 0)).T))[2]
    # At a pole, no place lies to the east.
    return np.nan_to_num(RIM / metres, posinf=0)


def with_points_along(shapes, crs):
    """Adds enough points to keep every edge in place when the system changes."""
    return shapely.segmentize(shapes, EDGE_DEGREES if crs.is_geographic else EDGE_METRES / unit_metres(crs))


def reproject(shapes, source, target, decimals=None):
    if source.equals(target, ignore_axis_order=True):
        return shapes
    transformer = Transformer.from_crs(source, target, always_xy=True)

    def change(points):
        places = transformer.transform(points[:, 0], points[:, 1])
        return np.column_stack([*(places if decimals is None else np.round(places, decimals)), points[:, 2:]])

    result = shapes.copy()
    for has_height in (False, True):
        chosen = shapely.has_z(shapes) == has_height
        result[chosen] = shapely.transform(shapes[chosen], change, include_z=has_height)
    return result


# --- Files ---


def read_features(path, name):
    """Creates geometries while reading the file, so that the lists of their numbers are never all in memory."""
    with open(path, encoding="utf-8-sig") as file:
        try:
            features = json.load(file, object_hook=with_geometry)["features"]
        except UnicodeDecodeError:
            sys.exit(f"{name} is not written in UTF-8. Convert it first, or its texts would be lost.")
        except RecursionError:
            sys.exit(f"{name} is nested too deeply.")
        except ValueError as error:
            sys.exit(f"{name} can't be read: {str(error).split(';')[0]}.")
    for number, feature in enumerate(features, 1):
        if not isinstance(feature, dict) or feature.get("type") != "Feature":
            sys.exit(f"{name}: feature {number} is not a GeoJSON feature.")
        feature["properties"] = feature.get("properties") or {}
    return features


def with_geometry(value):
    if value.get("type") == "Feature":
        value["geometry"] = read_geometry(value.get("geometry"))
    return value


def read_geometry(value):
    """Returns a text if the geometry can't be read, which gives the reason."""
    try:
        return shape(value) if value else None
    except (shapely.errors.ShapelyError, ValueError, TypeError, LookupError, AttributeError) as error:
        return str(error) or "unreadable"


def write_collection(path, result, source):
    """Returns the SHA-256 digest of the file."""
    digest = hashlib.sha256()
    size = 0
    result.shapes = np.where(shapely.is_empty(result.shapes), None, result.shapes)
    with open(path, "wb") as file:

        def write(text):
            nonlocal size
            data = text.encode("utf-8", "replace")
            size += len(data)
            if size > MAXIMUM_OUTPUT_BYTES:
                sys.exit("The result would exceed 100 MiB. Analyse fewer features, or dissolve the buffers.")
            digest.update(data)
            file.write(data)

        write('{"type":"FeatureCollection","features":[')
        identities = distinct_ids(result.features, source)
        for index, (feature, identity, geometry) in enumerate(zip(result.features, identities, result.shapes)):
            drawn = "null" if geometry is None else shapely.to_geojson(geometry)
            separator = ",\n" if index else "\n"
            named = "" if identity is None else f'"id":{to_json(identity)},'
            write(
                f'{separator}{{"type":"Feature",{named}"geometry":{drawn},'
                f'"properties":{to_json(feature["properties"])}}}'
            )
        write("\n]}\n")
    return digest.hexdigest()


def distinct_ids(features, source):
    """
    On a map, only features with unique ids can be chosen. If a property of the source identifies them, the map is to
    use that: other numbers would be mistaken for it.
    """
    found = [feature.get("id") for feature in features]
    if are_distinct(found) and all(isinstance(value, (str, int, float)) for value in found):
        return found
    names = source.features[0]["properties"] if source.features else ()
    columns = ([feature["properties"].get(name) for feature in features] for name in names)
    is_identified = any(all(map(is_map_id, column)) and are_distinct(column) for column in columns)
    return [None] * len(found) if is_identified else range(1, len(found) + 1)


def is_map_id(value):
    return 1 <= len(value) <= 200 if isinstance(value, str) else isinstance(value, (int, float)) and value % 1 == 0


def are_distinct(values):
    # Code that reads the map compares ids as texts.
    return len(set(map(str, values))) == len(values) and not any(isinstance(value, bool) for value in values)


def to_json(value):
    return json.dumps(value, ensure_ascii=False, separators=(",", ":"), default=mapping)


if __name__ == "__main__":
    try:
        main()
    except OSError as error:
        sys.exit(f"A file could not be read or written: {error.strerror}.")
    except MemoryError:
        sys.exit("There is not enough memory for this analysis. Analyse fewer features at once.")
    except Exception as error:
        # A stack trace of this program wouldn't help whoever asked for the analysis.
        sys.exit(f"The analysis failed: {(str(error) or type(error).__name__).splitlines()[0][:500]}")
