"""Rates the vitality around rail stations from activity points and facilities, and leaves tables, maps and a report.

Each activity point counts for its nearest station, if one is near enough; facilities count within a circle around each
station. Every indicator runs from 0 for the lowest station to 1 for the highest; one that is the same everywhere tells
stations apart in nothing and counts as 0. A failure is one sentence on standard error.
"""

import argparse
import csv
import hashlib
import json
import math
import os
import sys
from collections import Counter
from pathlib import Path

try:
    from pyproj import Transformer
except ImportError as missing:
    sys.exit(f"The analysis needs Python libraries that are not installed: {missing}")

CIRCLE_CORNERS = 48

INDICATORS = {
    "activityWeight": "活动强度",
    "activityDiversity": "活动多样性",
    "poiDensity": "设施密度",
    "poiDiversity": "设施多样性",
}


def main():
    parser = argparse.ArgumentParser(description=__doc__)
    parser.add_argument("--request", required=True)
    request = read_json(parser.parse_args().request)
    progress = Progress(request["progressPath"])
    progress.tell("loading_inputs", 10)
    configuration = read_json(request["configPath"])
    stations, activity, poi = (read_table(request[f"{name}Path"]) for name in ("stations", "activity", "poi"))
    if not stations:
        sys.exit("There are no stations to rate.")

    progress.tell("assigning_activity", 30)
    limit = configuration["activityAssignment"]["maxDistanceMeters"]
    assigned = [(point, *nearest(point, stations)) for point in activity]
    assigned = [(point, station if distance <= limit else None, distance) for point, station, distance in assigned]

    progress.tell("measuring_stations", 50)
    results = measure(stations, assigned, poi, configuration)

    progress.tell("writing_results", 80)
    folder = Path(request["stagingDirectory"])
    write_results(folder, configuration, results, assigned, poi)
    write_manifest(folder, request)
    progress.tell("writing_results", 95)


class Progress:
    def __init__(self, path):
        self.path = path

    def tell(self, stage, percent):
        """Replaced whole: the host reads it at any moment."""
        temporary = f"{self.path}.tmp"
        with open(temporary, "w", encoding="utf-8") as file:
            json.dump({"stage": stage, "progress": percent}, file)
        os.replace(temporary, self.path)


# --- Measures ---


def nearest(point, stations):
    station = min(stations, key=lambda candidate: distance_between(point, candidate))
    return station, distance_between(point, station)


def distance_between(first, second):
    return math.dist(place(first), place(second))


def place(row):
    return float(row["x_4549"]), float(row["y_4549"])


def measure(stations, assigned, poi, configuration):
    radius = configuration["stationBufferMeters"]
    activity_types = {point["activity_type"] for point, _, _ in assigned}
    categories = {facility["category"] for facility in poi}
    results = []
    for station in stations:
        own = [point for point, owner, _ in assigned if owner is station]
        near = [facility for facility in poi if distance_between(facility, station) <= radius]
        by_type = Counter()
        for point in own:
            by_type[point["activity_type"]] += float(point["weight"])
        results.append(
            {
                "stationId": station["station_id"],
                "stationName": station["station_name"],
                "lineId": station["line_id"],
                "isTransfer": station["is_transfer"] == "true",
                "activityCount": len(own),
                "activityWeight": round(sum(by_type.values()), 2),
                "activityDiversity": diversity(by_type, activity_types),
                "poiCount": len(near),
                "poiDensity": round(len(near) / (math.pi * (radius / 1_000) ** 2), 2),
                "poiDiversity": diversity(Counter(facility["category"] for facility in near), categories),
                "place": place(station),
            }
        )
    rate(results, configuration["indicators"])
    return results


def diversity(amounts, kinds):
    """0 for one kind alone, 1 when all kinds have the same share."""
    total = sum(amounts.values())
    if total == 0 or len(kinds) < 2:
        return 0.0
    shares = [amount / total for amount in amounts.values() if amount > 0]
    return round(abs(sum(share * math.log(share) for share in shares)) / math.log(len(kinds)), 4)


def rate(results, weights):
    scores = [0.0] * len(results)
    for indicator, weight in weights.items():
        values = [result[indicator] for result in results]
        lowest, highest = min(values), max(values)
        for index, value in enumerate(values):
            scores[index] += weight * (value - lowest) / (highest - lowest) if highest > lowest else 0
    for result, score in zip(results, scores):
        result["vitalityScore"] = round(100 * score / sum(weights.values()), 1)
    for result in results:
        result["rank"] = 1 + sum(other["vitalityScore"] > result["vitalityScore"] for other in results)


# --- Files ---


def write_results(folder, configuration, results, assigned, poi):
    to_world = Transformer.from_crs(configuration["analysisCrs"], configuration["outputCrs"], always_xy=True).transform
    places = [result.pop("place") for result in results]
    points = [feature("station", result, "Point", position(to_world, *at)) for result, at in zip(results, places)]
    radius = configuration["stationBufferMeters"]
    circles = [
        feature("station-buffer", result, "Polygon", [circle(to_world, *at, radius)])
        for result, at in zip(results, places)
    ]
    summary = summarise(configuration, results, assigned, poi)
    write_json(folder / "station_results.json", {"schemaVersion": 1, "stations": results, "summary": summary})
    # The circles lie below the stations.
    write_json(folder / "map_layers.geojson", collection(circles + points))
    write_json(folder / "demo_stations.geojson", collection(points))
    write_json(folder / "station_buffers.geojson", collection(circles))
    write_table(folder / "station_results.csv", results)
    write_table(folder / "activity_assignment.csv", [assignment(*row) for row in assigned])
    write_json(folder / "quality_report.json", {"schemaVersion": 1, **summary["quality"]})
    write_json(folder / "run-summary.json", {"schemaVersion": 1, **summary})
    (folder / "report.md").write_text(report(configuration, results, summary), encoding="utf-8")


def summarise(configuration, results, assigned, poi):
    ranked = sorted(results, key=lambda result: result["rank"])
    unassigned = sum(station is None for _, station, _ in assigned)
    equal = [name for name in configuration["indicators"] if len({result[name] for result in results}) == 1]
    return {
        "observationLabel": configuration["observationLabel"],
        "stationCount": len(results),
        "highest": [brief(result) for result in ranked[:3]],
        "lowest": [brief(result) for result in ranked[-3:]],
        "quality": {
            "activityPoints": len(assigned),
            "unassignedActivityPoints": unassigned,
            "facilities": len(poi),
            "facilitiesNearStations": sum(result["poiCount"] for result in results),
            "indicatorsWithoutDifference": equal,
        },
    }


def brief(result):
    return {name: result[name] for name in ("stationId", "stationName", "vitalityScore", "rank")}


def assignment(point, station, distance):
    return {
        "activity_id": point["activity_id"],
        "station_id": station["station_id"] if station else "",
        "distance_m": round(distance, 1),
        "weight": point["weight"],
        "activity_type": point["activity_type"],
    }


def position(to_world, x, y):
    longitude, latitude = to_world(x, y)
    return [round(longitude, 7), round(latitude, 7)]


def circle(to_world, x, y, radius):
    angles = [2 * math.pi * corner / CIRCLE_CORNERS for corner in range(CIRCLE_CORNERS)]
    corners = [position(to_world, x + radius * math.cos(angle), y + radius * math.sin(angle)) for angle in angles]
    return [*corners, corners[0]]


def feature(kind, result, geometry_type, coordinates):
    geometry = {"type": geometry_type, "coordinates": coordinates}
    return {"type": "Feature", "geometry": geometry, "properties": {"kind": kind, **result}}


def collection(features):
    return {"type": "FeatureCollection", "features": features}


def report(configuration, results, summary):
    ranked = sorted(results, key=lambda result: result["rank"])
    quality = summary["quality"]
    assignment_rules = configuration["activityAssignment"]
    names = "、".join(f"{result['stationName']}（{result['vitalityScore']} 分）" for result in ranked[:3])
    columns = ("排名", "站点", "线路", "活力得分", *INDICATORS.values())
    rows = [
        [result[name] for name in ("rank", "stationName", "lineId", "vitalityScore", *INDICATORS)] for result in ranked
    ]
    equal = "、".join(INDICATORS[name] for name in quality["indicatorsWithoutDifference"])
    weights = "、".join(f"{INDICATORS[name]} {weight:.0%}" for name, weight in configuration["indicators"].items())
    lines = [
        "# 城市轨道交通空间活力 Demo 报告",
        "",
        f"> {summary['observationLabel']}。结果仅用于演示流程，不代表对真实站点的评价。",
        "",
        "## 结论",
        "",
        f"{len(results)} 个站点中，活力得分最高的是{names}。得分只反映站点之间的相对高低。",
        "",
        "## 站点结果",
        "",
        table_row(columns),
        table_row(["---"] * len(columns)),
        *map(table_row, rows),
        "",
        "活动强度为活动点权重之和；设施密度以每平方公里计；多样性从 0（只有一类）到 1（各类相等）。",
        "",
        "## 方法",
        "",
        f"- 活动点归属最近的站点，距离不超过 {assignment_rules['maxDistanceMeters']} 米。",
        f"- 设施统计范围为站点周边 {configuration['stationBufferMeters']} 米。",
        f"- 各指标在站点之间归一化后加权：{weights}。",
        "",
        "## 数据质量",
        "",
        f"- 活动点 {quality['activityPoints']} 个，其中 {quality['unassignedActivityPoints']} 个距离站点过远，未计入。",
        f"- 设施点 {quality['facilities']} 个，其中 {quality['facilitiesNearStations']} 个次落在站点周边。",
        f"- 各站点之间没有差异、按 0 计分的指标：{equal or '无'}。",
        "",
    ]
    return "\n".join(lines)


def table_row(cells):
    return f"| {' | '.join(str(cell) for cell in cells)} |"


def write_manifest(folder, request):
    outputs = [
        {"type": kind, "file": name, "sha256": hashlib.sha256((folder / name).read_bytes()).hexdigest()}
        for kind, name in (("station_results", "station_results.json"), ("map_layers", "map_layers.geojson"))
    ]
    known = {name: request[name] for name in ("runId", "operationId", "configHash", "scriptHash")}
    write_json(folder / "result-manifest.json", {"schemaVersion": 1, **known, "outputs": outputs})


def read_json(path):
    with open(path, encoding="utf-8") as file:
        return json.load(file)


def write_json(path, value):
    path.write_text(json.dumps(value, ensure_ascii=False, indent=2) + "\n", encoding="utf-8")


def read_table(path):
    with open(path, encoding="utf-8-sig", newline="") as file:
        return list(csv.DictReader(file))


def write_table(path, rows):
    """The mark at the beginning tells spreadsheet programs that this is UTF-8."""
    with open(path, "w", encoding="utf-8-sig", newline="") as file:
        writer = csv.DictWriter(file, rows[0].keys() if rows else [])
        writer.writeheader()
        writer.writerows(rows)


if __name__ == "__main__":
    try:
        main()
    except OSError as error:
        sys.exit(f"A file could not be read or written: {error.strerror}.")
