"""Projects geographic data onto the flat sheet of a drawing, in metres, and reports if that is inaccurate."""

import re

import numpy
from pyproj import CRS, Proj, Transformer
from pyproj.crs import ProjectedCRS
from pyproj.crs.coordinate_operation import TransverseMercatorConversion

from .failure import CadFailure, finding

NAMED_SYSTEMS = {"WGS84": "EPSG:4326", "CRS84": "OGC:CRS84", "CGCS2000": "EPSG:4490"}
AUTHORITY_CODE = re.compile(r"(?:urn:ogc:def:crs:)?(EPSG|OGC|ESRI)::?(?:[\d.]+:)?(\w+)", re.IGNORECASE)
SHIFTED_MAPS = re.compile(r"gcj|bd-?09|baidu|amap|gaode|mars", re.IGNORECASE)
# These agree to within decimetres, even where the library knows no conversion.
MODERN_DATUMS = re.compile(r"WGS 84|World Geodetic System 1984|China 2000|CGCS2000|China Geodetic|ETRS89|ITRF", re.I)
TOLERATED_DISTORTION = 0.001
TOLERATED_OFFSET = 1
LARGEST_COORDINATE = 1e8


class SheetCoordinates:
    def __init__(self, source, target):
        self.source = coordinate_system(source, "sourceCrs")
        self.target = target
        self.findings = []
        self.turn = numpy.eye(2)
        if target["kind"] == "epsg":
            self.system = coordinate_system(target["code"], "target.code")
            require_metres(self.system, target["code"])
            self.origin = (0, 0)
        else:
            self.system, self.origin = self.local_system(target["origin"])
            angle = numpy.radians(target["rotationDeg"])
            cosine, sine = numpy.cos(angle), numpy.sin(angle)
            self.turn = target["scale"] * numpy.array([[cosine, sine], [-sine, cosine]])
        self.transformer = Transformer.from_crs(self.source, self.system, always_xy=True)

    def local_system(self, origin):
        """Returns a true-to-scale projection around the origin for data in degrees, or else the data's own system."""
        if not self.source.is_geographic:
            require_metres(self.source, self.source.name)
            return self.source, origin
        longitude, latitude = origin
        if abs(longitude) > 180 or abs(latitude) > 90:
            message = "target.origin must be [longitude, latitude], in the coordinates of the source."
            raise CadFailure(message, "cad.coordinates")
        conversion = TransverseMercatorConversion(latitude, longitude)
        return ProjectedCRS(conversion, "Local", geodetic_crs=self.source.geodetic_crs), (0, 0)

    def place(self, points):
        """Converts an array of [x, y]. East is always to the right, whatever the system's own order of axes."""
        self.check_source(points)
        x, y = self.transformer.transform(points[:, 0], points[:, 1])
        placed = (numpy.column_stack([x, y]) - self.origin) @ self.turn
        if not numpy.isfinite(placed).all() or numpy.abs(placed).max(initial=0) > LARGEST_COORDINATE:
            raise CadFailure(f"The data lies outside of what {self.system.name} can show.", "cad.coordinates")
        self.check_distortion(points)
        self.check_datums()
        return placed

    def check_source(self, points):
        looks_geographic = (numpy.abs(points) <= (180, 90)).all()
        if self.source.is_geographic and not looks_geographic:
            message = f"The coordinates are no longitudes and latitudes, in this order, as {self.source.name} has them."
            raise CadFailure(f"{message} Check sourceCrs.", "cad.coordinates")
        if self.source.is_projected and looks_geographic:
            message = f"The coordinates look like longitudes and latitudes, but {self.source.name} has metres."
            raise CadFailure(f"{message} Check sourceCrs.", "cad.coordinates")

    def check_distortion(self, points):
        """Compares lengths on the sheet with those on the ground, at the corners and in the middle of the data."""
        to_degrees = Transformer.from_crs(self.source, self.system.geodetic_crs, always_xy=True)
        lowest, highest = points.min(axis=0), points.max(axis=0)
        places = [lowest, highest, (lowest + highest) / 2, (lowest[0], highest[1]), (highest[0], lowest[1])]
        longitudes, latitudes = to_degrees.transform(*numpy.array(places).T)
        factors = Proj(self.system).get_factors(longitudes, latitudes)
        scales = numpy.concatenate([factors.meridional_scale, factors.parallel_scale])
        worst = scales[numpy.abs(scales - 1).argmax()]
        if abs(worst - 1) > TOLERATED_DISTORTION:
            better = best_system(longitudes[2], latitudes[2])
            message = f"Lengths in {self.system.name} differ from the ground by up to {abs(worst - 1):.1%} here."
            self.findings.append(finding("cad.distortion", f"{message} {better} is true to scale."))

    def check_datums(self):
        """Reports how exact the conversion is that was used, unless nobody would see the difference in a drawing."""
        names = [system.geodetic_crs.datum.name for system in (self.source, self.system)]
        if names[0] == names[1] or all(MODERN_DATUMS.search(name) for name in names):
            return
        accuracy = self.transformer.get_last_used_operation().accuracy
        if 0 <= accuracy <= TOLERATED_OFFSET:
            return
        offset = f"{accuracy:g} m" if accuracy > 0 else "a hundred metres"
        message = f"Positions can be off by up to {offset} between {names[0]} and {names[1]}; distances are right."
        self.findings.append(finding("cad.datum", message))


def coordinate_system(text, member):
    """Accepts only a name or a number, because a full description could refer to files on this machine."""
    if SHIFTED_MAPS.search(text):
        message = f"{text} shifts every place by hundreds of metres. Convert the data to WGS 84 first."
        raise CadFailure(message, "cad.coordinates")
    name = NAMED_SYSTEMS.get(re.sub(r"[\s_-]", "", text).upper(), text.strip())
    match = AUTHORITY_CODE.fullmatch(name)
    try:
        if match:
            return CRS.from_authority(match[1].upper(), match[2])
    except Exception:
        pass  # This is reported like any other unknown name.
    raise CadFailure(f'{member}: there is no coordinate system "{text}". Name it like EPSG:4326.', "cad.coordinates")


def require_metres(system, name):
    if not system.is_projected or any(axis.unit_conversion_factor != 1 for axis in system.axis_info[:2]):
        message = f"{name} ({system.name}) has no metres, so nothing could be measured in the drawing."
        raise CadFailure(f"{message} Choose a projected system such as EPSG:4549.", "cad.coordinates")


def best_system(longitude, latitude):
    """Returns the national three-degree zone within China, and the universal six-degree zone elsewhere."""
    if 73.5 <= longitude <= 135 and 18 <= latitude <= 54:
        meridian = min(135, max(75, round(longitude / 3) * 3))
        return f"EPSG:{4534 + (meridian - 75) // 3}"
    zone = int((longitude + 180) // 6) % 60 + 1
    return f"EPSG:{(32600 if latitude >= 0 else 32700) + zone}"
