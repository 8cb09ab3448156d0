"""Rates the vitality around rail stations from activity points and facilities, and leaves tables, maps and a report.

Each activity point counts for its nearest station, if one is near enough. Facilities count within a circle around each
station. Every indicator runs from 0 for the lowest station to 1 for the highest; if it is the same for all stations, it
counts as 0. A failure is reported as one sentence on standard error.
"""

import argparse
import csv
import hashlib
import itertools
import json
import math
import os
import sys
from collections import Counter
from html import escape
from pathlib import Path

try:
    from pyproj import Transformer
except ImportError as missing:
    sys.exit(f"The analysis needs Python libraries that are not installed: {missing}")

CIRCLE_CORNERS = 48
# The size of the report's picture in pixels. If it were higher, it would be scaled down.
MAP_WIDTH, MAP_HEIGHT, MAP_MARGIN = 560, 324, 48
LINE_COLORS = ["#c98a3d", "#6f8fb3", "#9a7fb0", "#8a9a5b"]

INDICATORS = {
    "activityWeight": "活动强度",
    "activityDiversity": "活动多样性",
    "poiDensity": "设施密度",
    "poiDiversity": "设施多样性",
}

# The columns of the table for people. In the other files, programs find the names of the results.
COLUMNS = {
    "rank": "排名",
    "stationId": "站点编号",
    "stationName": "站点",
    "lineId": "线路",
    "isTransfer": "换乘站",
    "vitalityScore": "活力得分",
    "activityWeight": "活动强度",
    "activityDiversity": "活动多样性",
    "poiDensity": "设施密度（个/平方公里）",
    "poiDiversity": "设施多样性",
    "activityCount": "活动点数",
    "poiCount": "设施数",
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
    write_results(folder, configuration, stations, results, assigned, poi)
    write_manifest(folder, request)
    progress.tell("writing_results", 95)


class Progress:
    def __init__(self, path):
        self.path = path

    def tell(self, stage, percent):
        """The file is replaced in one step, because the host may read it at any moment."""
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
    """Returns 0 if there is only one kind, and 1 if all kinds have the same share."""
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


def write_results(folder, configuration, stations, results, assigned, poi):
    to_world = Transformer.from_crs(configuration["analysisCrs"], configuration["outputCrs"], always_xy=True).transform
    places = [result.pop("place") for result in results]
    points = [feature(result, "Point", position(to_world, *at)) for result, at in zip(results, places)]
    radius = configuration["stationBufferMeters"]
    circles = [feature(result, "Polygon", [circle(to_world, *at, radius)]) for result, at in zip(results, places)]
    near = sum(any(distance_between(facility, station) <= radius for station in stations) for facility in poi)
    summary = summarise(configuration, results, assigned, len(poi), near)
    write_json(folder / "station_results.json", {"schemaVersion": 1, "stations": results, "summary": summary})
    # This file contains only points. For a circle, a map would draw a station on every corner.
    write_json(folder / "map_layers.geojson", collection(points))
    write_json(folder / "demo_stations.geojson", collection(points))
    write_json(folder / "station_buffers.geojson", collection(circles))
    ranked = sorted(results, key=lambda result: result["rank"])
    write_table(folder / "station_results.csv", [table_of_people(result) for result in ranked])
    write_table(folder / "activity_assignment.csv", [assignment(*row) for row in assigned])
    write_json(folder / "quality_report.json", {"schemaVersion": 1, **summary["quality"]})
    write_json(folder / "run-summary.json", {"schemaVersion": 1, **summary})
    (folder / "station_map.svg").write_text(station_map(stations, results), encoding="utf-8")
    (folder / "report.md").write_text(report(configuration, ranked, summary), encoding="utf-8")


def summarise(configuration, results, assigned, facilities, facilities_near):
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
            "facilities": facilities,
            "facilitiesNearStations": facilities_near,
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


def feature(result, geometry_type, coordinates):
    geometry = {"type": geometry_type, "coordinates": coordinates}
    return {"type": "Feature", "id": result["stationId"], "geometry": geometry, "properties": result}


def collection(features):
    return {"type": "FeatureCollection", "features": features}


def table_of_people(result):
    transfer, weight = "是" if result["isTransfer"] else "否", f"{result['activityWeight']:.0f}"
    shown = {**result, "isTransfer": transfer, "activityWeight": weight}
    return {title: shown[name] for name, title in COLUMNS.items()}


def write_manifest(folder, request):
    outputs = [
        {"type": kind, "file": name, "sha256": hashlib.sha256((folder / name).read_bytes()).hexdigest()}
        for kind, name in (("station_results", "station_results.json"), ("map_layers", "map_layers.geojson"))
    ]
    known = {name: request[name] for name in ("runId", "operationId", "configHash", "scriptHash")}
    write_json(folder / "result-manifest.json", {"schemaVersion": 1, **known, "outputs": outputs})


# --- Report ---


def report(configuration, ranked, summary):
    quality = summary["quality"]
    left_out = quality["unassignedActivityPoints"]
    reach = configuration["activityAssignment"]["maxDistanceMeters"]
    radius = configuration["stationBufferMeters"]
    equal = "、".join(INDICATORS[name] for name in quality["indicatorsWithoutDifference"])
    weights = "、".join(f"{INDICATORS[name]} {weight:.0%}" for name, weight in configuration["indicators"].items())
    lines = [
        "# 城市轨道交通空间活力 Demo 报告",
        "",
        f"> {summary['observationLabel']}。结果仅用于演示流程，不代表对真实站点的评价。",
        "",
        "## 结论",
        "",
        f"- 活力得分最高的站点：{named(ranked[:3])}。",
        f"- 活力得分最低的站点：{named(ranked[:-4:-1])}。",
        f"- 得分为 0 到 100，只反映这 {len(ranked)} 个站点之间的相对高低。",
        "",
        "![站点活力得分：圆越大、颜色越深，得分越高](station_map.svg)",
        "",
        "## 站点结果",
        "",
        "| 排名 | 站点 | 线路 | 活力得分 | 活动强度 | 活动多样性 | 设施密度 | 设施多样性 |",
        "| ---: | --- | --- | ---: | ---: | ---: | ---: | ---: |",
        *map(station_row, ranked),
        "",
        "活动强度为活动点权重之和；设施密度的单位为个/平方公里；多样性从 0（只有一类）到 1（各类相等）。",
        "",
        "## 方法",
        "",
        f"1. 每个活动点归属最近的站点，距离不超过 {reach} 米。",
        f"2. 设施统计范围为站点周边 {radius} 米。",
        f"3. 各指标以最低站点为 0、最高站点为 1，再加权合计：{weights}。",
        "",
        "## 数据质量",
        "",
        f"- 活动点 {quality['activityPoints']} 个，{f'其中 {left_out} 个距离站点过远，未计入' if left_out else '全部计入'}。",
        f"- 设施点 {quality['facilities']} 个，其中 {quality['facilitiesNearStations']} 个在站点周边 {radius} 米内。",
        f"- 各站点没有差异、按 0 计分的指标：{equal or '无'}。",
        "",
    ]
    return "\n".join(lines)


def named(results):
    return "、".join(f"{result['stationName']}（{result['vitalityScore']:.1f}）" for result in results)


def station_row(result):
    return (
        f"| {result['rank']} | {result['stationName']} | {result['lineId']} | {result['vitalityScore']:.1f} "
        f"| {result['activityWeight']:,.0f} | {result['activityDiversity']:.2f} "
        f"| {result['poiDensity']:.1f} | {result['poiDiversity']:.2f} |"
    )


def station_map(stations, results):
    """Draws the stations on their lines. The livelier a station, the larger and darker it is."""
    east, north = zip(*map(place, stations))
    scale = min(MAP_WIDTH / max(max(east) - min(east), 1), MAP_HEIGHT / max(max(north) - min(north), 1))
    # There must be room for the names to the right of the stations.
    width = round((max(east) - min(east)) * scale) + 2 * MAP_MARGIN + 32
    height = round((max(north) - min(north)) * scale) + 2 * MAP_MARGIN

    def at(station):
        x, y = place(station)
        return round(MAP_MARGIN + (x - min(east)) * scale, 1), round(MAP_MARGIN + (max(north) - y) * scale, 1)

    drawn = []
    lines = sorted({station["line_id"] for station in stations})
    for line, color in zip(lines, itertools.cycle(LINE_COLORS)):
        stops = [station for station in stations if station["line_id"] == line]
        path = [at(station) for station in sorted(stops, key=lambda station: int(station["line_sequence"]))]
        points = " ".join(f"{x},{y}" for x, y in path)
        (x, y), *_ = path
        drawn.append(f'<polyline points="{points}" stroke="{color}" class="track"/>')
        drawn.append(f'<text x="{x}" y="{y - 24}" fill="{color}" class="line">{escape(line)}</text>')
    for station, result in zip(stations, results):
        (x, y), share = at(station), result["vitalityScore"] / 100
        radius = round(9 + 9 * math.sqrt(share), 1)
        ink = "#fff" if share > 0.6 else "#25211a"
        drawn.append(f'<circle cx="{x}" cy="{y}" r="{radius}" fill="{shade(share)}" stroke="#fff" stroke-width="2"/>')
        drawn.append(f'<text x="{x}" y="{y + 4}" fill="{ink}" class="score">{result["vitalityScore"]:.0f}</text>')
        # The name is below a line that runs across, and beside one that runs down.
        aside, name = 0.7 * radius + 2, escape(result["stationName"])
        drawn.append(f'<text x="{x + aside:.1f}" y="{y + aside + 9:.1f}" class="name">{name}</text>')
    kilometre = round(1_000 * scale, 1)
    drawn.append(f'<path d="M16 {height - 21}v5h{kilometre}v-5" fill="none" stroke="#6a6153"/>')
    drawn.append(f'<text x="{kilometre + 24}" y="{height - 14}" fill="#6a6153">1 km</text>')
    size = f'width="{width}" height="{height}"'
    return "\n".join(
        [
            f'<svg xmlns="http://www.w3.org/2000/svg" {size} viewBox="0 0 {width} {height}">',
            "<style>text{font:12px 'Noto Sans CJK SC','Microsoft YaHei','PingFang SC',sans-serif}",
            ".track{fill:none;stroke-width:5;stroke-linejoin:round}.line{font-weight:700;text-anchor:middle}",
            ".score{font-size:11px;text-anchor:middle}",
            ".name{fill:#25211a;stroke:#fff;stroke-width:3px;paint-order:stroke}</style>",
            f'<rect {size} rx="8" fill="#fff"/>',
            *drawn,
            "</svg>\n",
        ]
    )


def shade(share):
    light, dark = (0xB9, 0xDC, 0xD2), (0x0C, 0x56, 0x4E)
    return "#" + "".join(f"{round(low + (high - low) * share):02x}" for low, high in zip(light, dark))


# --- Reading and writing ---


def read_json(path):
    with open(path, encoding="utf-8") as file:
        return json.load(file)


def write_json(path, value):
    path.write_text(json.dumps(value, ensure_ascii=False, indent=2) + "\n", encoding="utf-8")


def read_table(path):
    with open(path, encoding="utf-8-sig", newline="") as file:
        return list(csv.DictReader(file))


def write_table(path, rows):
    """The byte order mark tells spreadsheet programs that this is UTF-8."""
    with open(path, "w", encoding="utf-8-sig", newline="") as file:
        writer = csv.DictWriter(file, rows[0].keys() if rows else [])
        writer.writeheader()
        writer.writerows(rows)


if __name__ == "__main__":
    try:
        main()
    except OSError as error:
        sys.exit(f"A file could not be read or written: {error.strerror}.")
