"""Reads and writes the cells of a workbook's sheets."""

import re
import zipfile
from bisect import bisect
from collections import defaultdict
from posixpath import basename, join, normpath, split
from typing import NamedTuple
from xml.etree import ElementTree
from xml.sax.saxutils import escape

from affected_formulas import CORNER, letters, order

NUMBER = re.compile(r"-?\d+(\.\d+)?([eE][-+]?\d+)?")
ROW = re.compile(r'<row\b[^>]*?\br="(\d+)"[^>]*?(?:/>|>(.*?)</row>)', re.S)
ROWS = re.compile(r"(<sheetData\b[^>]*?)(?:/>|>.*</sheetData>)", re.S)
CELL = re.compile(r'<c\b([^>]*?)\br="([A-Z]+)(\d+)"([^>]*?)(?:/>|>(.*?)</c>)', re.S)
SIZE = re.compile(r'<dimension ref="([A-Z]+\d+(?::[A-Z]+\d+)?)"')
FORMULA = re.compile(r"<f[\s/>]")
TYPE = re.compile(r'\s+t="(\w+)"')
# A formula that fills several cells stands in the first one only.
ARRAY = re.compile(r'<f\b(?=[^>]*\bt="array")[^>]*?\bref="([A-Z]+)(\d+):([A-Z]+)(\d+)"')
# Names of functions. Those of sheets, columns and texts may look like them.
FUNCTION = re.compile(
    r""""[^"]*"|'[^']*'|\[(?:'.|[^]['])*(?:\[(?:'.|[^]['])*](?:'.|[^]['])*)*]|(?<![\w.!])([A-Za-z][\w.]*)(?=\()"""
)
# Files mark the functions that Excel has had since 2010. Most of them have a dot.
OLD_FUNCTIONS = {"ERROR.TYPE", "ISO.CEILING", "ECMA.CEILING", "NETWORKDAYS.INTL", "WORKDAY.INTL"}
NEW_FUNCTIONS = set(
    "AGGREGATE CONCAT DAYS IFNA IFS ISOWEEKNUM MAXIFS MINIFS NUMBERVALUE SWITCH TEXTJOIN XLOOKUP XMATCH XOR".split()
)
# Of merged cells, only the first one is seen.
MERGED = re.compile(r'<mergeCell\b[^>]*\bref="([A-Z]+)(\d+):([A-Z]+)(\d+)"[^>]*?(?:/>|>\s*</mergeCell>)')


class Cell(NamedTuple):
    """A cell as the file has it. All is empty if there is none."""

    attributes: str = ""
    content: str = ""
    xml: str = ""


def sheets_of(file):
    """Returns the name of each sheet by its place in the file."""
    with zipfile.ZipFile(file) as package:
        places = {key: place for key, _, place in parts_of(package, "xl/workbook.xml")}
        sheets = ElementTree.fromstring(package.read("xl/workbook.xml")).findall(".//{*}sheet")
    ids = {sheet.get("name"): next(value for key, value in sheet.items() if key.endswith("}id")) for sheet in sheets}
    return {places[key]: name for name, key in ids.items()}


def parts_of(package, place):
    """Returns the id, the type and the place of each part that the one at this place names."""
    folder, name = split(place)
    file = f"{folder}/_rels/{name}.rels"
    rows = ElementTree.fromstring(package.read(file)) if file in package.namelist() else []
    places = [normpath(join("/", folder, row.get("Target"))).lstrip("/") for row in rows]
    return [(row.get("Id"), basename(row.get("Type", "")), place) for row, place in zip(rows, places)]


def cells_in(xml):
    """Returns the cells of a sheet by their rows and columns."""
    rows = defaultdict(dict)
    for cell in CELL.finditer(xml):
        rows[int(cell[3])][order(cell[2])] = Cell(cell[1].rstrip() + cell[4], cell[5] or "", cell[0])
    return rows


def is_filled(arrays, column, row):
    return any(
        order(left) <= order(column) <= order(right) and int(top) <= int(row) <= int(bottom)
        for left, top, right, bottom in arrays
    )


def new_content(value, number):
    if number is not None:
        return "", f"<v>{str(number).removesuffix('.0')}</v>"
    if value.startswith("="):
        return "", f"<f>{escape(FUNCTION.sub(marked, value[1:]))}</f>"
    # An empty text isn't 0 for formulas, but an error.
    if not value:
        return "", ""
    return ' t="inlineStr"', f'<is><t xml:space="preserve">{escape(value)}</t></is>'


def marked(function):
    """Returns the name of a function as files have it."""
    name = (function[1] or "").upper()
    is_new = name in NEW_FUNCTIONS or ("." in name and name not in OLD_FUNCTIONS)
    return f"_xlfn.{function[0]}" if is_new else function[0]


def with_merged(xml, new):
    """Returns the sheet without merged cells that would hide one of these new values.

    Others stay merged, because formulas and filters may read what they hide.
    """

    def kept(match):
        left, top, right, bottom = order(match[1]), int(match[2]), order(match[3]), int(match[4])
        beside = new[bisect(new, (top, left)) : bisect(new, (bottom, right))]
        return "" if any(left <= column <= right for _, column in beside) else match[0]

    separated = MERGED.sub(kept, xml)
    if separated == xml:
        return xml
    return re.sub(r"<mergeCells[^>]*>(\s*</mergeCells>)?", lambda start: "" if start[1] else "<mergeCells>", separated)


def with_size(xml, cells):
    """Returns the sheet with a stored size that includes these cells. Some programs read nothing beyond it."""
    size = SIZE.search(xml)
    if not size:
        return xml
    ends = [(int(row), order(column)) for column, row in CORNER.findall(size[1])]
    rows, columns = zip(*ends, *((row, column) for row in cells for column in cells[row]))
    area = f"{letters(min(columns))}{min(rows)}:{letters(max(columns))}{max(rows)}"
    return xml.replace(size[0], f'<dimension ref="{area}"', 1)


def with_cells(xml, there, cells):
    """Returns the sheet with these cells, in the order in which programs expect them."""
    rows = []
    for match in ROW.finditer(xml):
        row, text = int(match[1]), match[0]
        if row in cells:
            own = {column: cell.xml for column, cell in there[row].items()} | cells.pop(row)
            inner = "".join(cell for _, cell in sorted(own.items())) + CELL.sub("", match[2] or "")
            text = f"{text.partition('>')[0].removesuffix('/')}>{inner}</row>"
        rows.append((row, text))
    for row, own in cells.items():
        rows.append((row, f'<row r="{row}">{"".join(cell for _, cell in sorted(own.items()))}</row>'))
    content = "".join(text for _, text in sorted(rows))
    return ROWS.sub(lambda rows: f"{rows[1]}>{content}</sheetData>", xml, count=1)
