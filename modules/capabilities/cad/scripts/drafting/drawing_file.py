"""Opens and saves DXF files, including very old and damaged ones, without trusting their content."""

import codecs
import io
import re
from pathlib import Path

import ezdxf
from ezdxf import recover
from ezdxf.document import Drawing
from ezdxf.entities.pattern import Pattern
from ezdxf.entities.polygon import DXFPolygon
from ezdxf.lldxf import validator
from ezdxf.lldxf.encoding import decode_mif_to_unicode, dxf_backslash_replace
from ezdxf.math import OCSTransform, Vec3

from .code_pages import UNICODE, numbered_lines, readable, text_encodings, unified
from .dimensions import complete_styles
from .failure import CadFailure, finding
from .job import MAX_FILE_BYTES

# Some programs write names with characters such as "?". The library would refuse the whole drawing, but others open it.
validator.INVALID_LAYER_NAME_CHARACTERS.clear()

# The oldest version that has units, hatches and light polylines. Every CAD program can open it.
MODERN_VERSION = "AC1024"
FIRST_UNICODE_VERSION = "AC1021"
BINARY_HEAD = b"AutoCAD Binary DXF"
NUMBERED_CHARACTER = re.compile(r"\\U\+([0-9A-Fa-f]{4})")
# The library writes characters such as "𠮷" with eight digits, which no program reads.
LONG_NUMBER = re.compile(rb"\\U\+00[01][0-9A-F]{5}")
# Chinese texts are often spaced with the wide one.
BLANKS = "\u00a0\u3000"
SECTION_MARK = re.compile(rb"^[ \t]*0[ \t]*\r?\n[ \t]*(SECTION|ENDSEC|EOF)[ \t]*\r?$", re.MULTILINE)
# Enough for the header and the comments that some programs put before it.
HEAD_BYTES = 256 * 1024


def transform(area, matrix, apply=DXFPolygon.transform):
    """Moves, turns and scales the lines of a pattern exactly as their area. The library would scale and turn them a
    second time, and move them nowhere."""
    pattern, system = area.pattern or Pattern(), OCSTransform(area.dxf.extrusion, matrix)
    lines, pattern.lines = pattern.lines, []
    apply(area, matrix)
    for line in lines:
        base, offset = system.transform_vertex(line.base_point), system.transform_direction(line.offset)
        direction = system.transform_direction(Vec3.from_deg_angle(line.angle))
        dashes = [dash * direction.magnitude for dash in line.dash_length_items]
        pattern.add_line(direction.angle_deg, base, offset, dashes)
    return area


DXFPolygon.transform = transform


def open_drawing(path, name, earlier=None):
    """Returns the document and whether its structure had to be recovered. `name` is the file's name for the user.
    `earlier` is the drawing that a script has read and saved as this file."""
    content = Path(path).read_bytes()
    head = content[:HEAD_BYTES]
    if head[:4] == b"AC10" and head[4:6].isdigit():
        raise CadFailure(f"{name} is a DWG file. Save it as DXF in your CAD program first.", "cad.not_dxf")
    if b"SECTION" not in head:
        raise CadFailure(f"{name} is no DXF drawing.", "cad.not_dxf")
    encoding, saved_encoding = text_encodings(content, head)
    written = content
    if earlier is not None and earlier.dxfversion < FIRST_UNICODE_VERSION:
        content = readable(content, saved_encoding, earlier.numbered_lines)
    is_mixed = earlier is not None and earlier.written_encoding != encoding != UNICODE
    if is_mixed:
        content = unified(content, earlier.written_encoding, encoding)
        encoding, saved_encoding = UNICODE, earlier.encoding
    try:
        document, was_damaged = read_drawing(path, content, encoding), False
    except MemoryError:
        raise
    except Exception:
        # What is left of half a drawing could look like a whole one.
        if is_cut_off(content):
            message = f"{name} is incomplete: the file ends in the middle. Save or copy it again."
            raise CadFailure(message, "cad.cut_off") from None
        document, was_damaged = recover_drawing(content, name, encoding), True
    document.written_encoding = encoding if content == written else None
    document.numbered_lines = numbered_lines(content)
    if not content.startswith(BINARY_HEAD):
        document.encoding = saved_encoding
    if b"$INSUNITS" not in head:
        document.header["$INSUNITS"] = 0  # The library would otherwise assume metres.
    complete_styles(document)
    return document, was_damaged


def is_cut_off(content):
    """Whether a section lacks its end. What comes after the end of the drawing doesn't matter."""
    if content.startswith(BINARY_HEAD):
        return b"\0EOF\0" not in content
    is_open = False
    for mark in SECTION_MARK.finditer(content):
        if mark[1] == b"EOF":
            break
        is_open = mark[1] == b"SECTION"
    return is_open


def recover_drawing(content, name, encoding):
    """Skips the audit, because the library's own way would delete entities before anybody could say which."""
    recover.detect_encoding = lambda tags: encoding  # The library would only look for a few names.
    try:
        sections = recover.Recover.run(io.BytesIO(content)).section_dict
        document = Drawing()
        document._load_section_dict(sections)
        return document
    except MemoryError:
        raise
    except ezdxf.DXFError as problem:
        reason = str(problem).splitlines()[0] if str(problem) else type(problem).__name__
        raise CadFailure(f"{name} can't be read as a DXF drawing: {reason}", "cad.not_dxf") from None
    except Exception:
        # The library has met something that it doesn't expect, and its words would help nobody.
        advice = "Repair it in your CAD program, for example with its audit, and save it again."
        raise CadFailure(f"{name} is damaged. {advice}", "cad.not_dxf") from None


def read_drawing(path, content, encoding):
    if content.startswith(BINARY_HEAD):
        return ezdxf.readfile(path)
    if b"\\U+" not in content and b"\\M+" not in content:
        return ezdxf.read(io.TextIOWrapper(io.BytesIO(content), encoding, "surrogateescape"))
    # Older versions write characters that their encoding lacks, often all Chinese ones, as numbers. The library doesn't
    # decode them.
    text = decode_mif_to_unicode(content.decode(encoding, "surrogateescape"))
    text = NUMBERED_CHARACTER.sub(character, text)
    return ezdxf.read(io.StringIO(text, newline=None))


def character(match):
    """Decodes visible characters and blanks only, because a line end would begin another record."""
    found = chr(int(match[1], 16))
    return found if found.isprintable() or found in BLANKS else match[0]


def numbered(problem):
    """Writes letters that an encoding lacks as every program reads them. The library would write "²" as "\\xb2"."""
    text, end = dxf_backslash_replace(problem)
    return text.upper().replace("\\X", "\\U+00") if isinstance(text, str) else text, end


codecs.register_error("dxfreplace", numbered)


def save_drawing(document, path):
    """If an old version can't hold a character of the drawing, it is saved as a newer one that can."""
    document.saveas(path)
    findings = []
    if document.dxfversion < FIRST_UNICODE_VERSION and LONG_NUMBER.search(path.read_bytes()):
        document.dxfversion = MODERN_VERSION
        document.saveas(path)
        findings.append(finding("cad.version", "The drawing is now of DXF R2010, which has all characters.", "info"))
    check_size(path)
    return findings


def check_size(path):
    if path.stat().st_size > MAX_FILE_BYTES:
        raise CadFailure("The drawing would become larger than 50 MiB.", "cad.too_large")
