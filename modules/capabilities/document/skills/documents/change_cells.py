"""Changes cells of an Excel workbook, and leaves everything else in the file as it is.

    change_cells.py original.xlsx corrected.xlsx "Counts!B3=50" "Counts!A1=North arm" "Counts!B9==SUM(B3:B8)"

Days, times and shares are written as 2026-11-18, 07:12 and 45% into cells that show such. A new row or column can first
take the look of another one:

    change_cells.py original.xlsx corrected.xlsx "Counts!8=7" "Counts!A8=2026-11-18" "Counts!F=E" "Counts!F1=Trucks"

So can single cells:

    change_cells.py original.xlsx corrected.xlsx "Counts!B12:B12=A7" "Counts!B12==MAX(A2:A8)"

Libraries that write whole workbooks lose what they don't know, such as text boxes, shapes and sparklines.
"""

import re
import shutil
import subprocess
import sys
import tempfile
import zipfile
from bisect import bisect
from collections import defaultdict
from datetime import datetime, timedelta
from decimal import Decimal
from html import unescape
from itertools import product
from math import isclose
from pathlib import Path
from posixpath import basename, join, normpath, split
from typing import NamedTuple
from xml.etree import ElementTree
from xml.sax.saxutils import escape

# The folder belongs to the application, so nothing may be left there.
sys.dont_write_bytecode = True
# Python may be set not to look here by itself.
sys.path.append(str(Path(__file__).parent))
from affected_formulas import CORNER, affected_formulas, letters, order

OFFICE_SUITES = [
    "soffice",
    "/Applications/LibreOffice.app/Contents/MacOS/soffice",
    "C:/Program Files/LibreOffice/program/soffice.exe",
]
CHANGE = re.compile(r"(.+?)!([A-Z]{1,3})([1-9]\d*)=(.*)", re.S)
LINE = r"([1-9]\d*|[A-Z]{1,3})"
LOOK = re.compile(rf"(.+?)!(?=[\d:=]+\Z|[A-Z:=]+\Z){LINE}(?::{LINE})?={LINE}")
PLACE = r"[A-Z]{1,3}[1-9]\d*"
CELL_LOOK = re.compile(rf"(.+?)!({PLACE}:{PLACE}={PLACE})")
NUMBER = re.compile(r"-?\d+(\.\d+)?([eE][-+]?\d+)?")
POINT_OR_MINUS = re.compile(r"-?\d+\.\d+|-\d+")
SHARE = re.compile(r"-?\d+(\.\d+)?%")
DAY = re.compile(r"\d{4}-\d\d-\d\d([ T]\d\d:\d\d(:\d\d)?)?")
TIME = re.compile(r"(\d+):([0-5]\d)(?::([0-5]\d))?")
# Numbers, days, times and shares, however people write them.
WRITTEN_NUMBER = re.compile(r"[-\d.,:/% ]*\d[-\d.,:/% ]*")
ROW = re.compile(r'<row\b[^>]*?\br="(\d+)"[^>]*?(?:/>|>(.*?)</row>)', re.S)
ROWS = re.compile(r"(<sheetData\b[^>]*?)(?:/>|>.*</sheetData>)", re.S)
CELL = re.compile(r'<c\b([^>]*?)\br="([A-Z]+)(\d+)"([^>]*?)(?:/>|>(.*?)</c>)', re.S)
COLUMN = re.compile(r'<col\b(?=[^>]*\bmin="(\d+)")(?=[^>]*\bmax="(\d+)")([^>]*?)/?>')
WIDTH = re.compile(r'\swidth="([\d.]+)"')
SIZE = re.compile(r'<dimension ref="([A-Z]+\d+(?::[A-Z]+\d+)?)"')
FORMULA = re.compile(r"<f[\s/>]")
# Of the cells that share a formula, the first one has its text, and names all of them.
SHARED_FORMULA = re.compile(r'<f\b(?=[^>]*\bt="shared")(?=([^>]*\bref=)?)[^>]*\bsi="(\d+)"')
# Asks programs to calculate all formulas when they open the file.
CALCULATION = re.compile(r'<calcPr\b[^>]*\bfullCalcOnLoad="(?:1|true)"')
TODAY = re.compile(r"<f[^>]*>TODAY\(\)</f><v>(\d+)</v>")
VALUE = re.compile(r"<v\b[^>]*?(?:/>|>(.*?)</v>)", re.S)
TYPE = re.compile(r'\s+t="(\w+)"')
STYLE = re.compile(r'\s+s="(\d+)"')
# The formats that files name by a number alone, as far as they show days, times or shares.
KNOWN_FORMATS = {
    **dict.fromkeys([*range(14, 18), 22, *range(27, 32), 36, *range(50, 55), 57, 58], "d"),
    **dict.fromkeys([*range(18, 22), *range(32, 36), 55, 56], "h"),
    **{9: "%", 10: "%", 45: "m:s", 46: "[h]", 47: "m:s"},
}
# Texts, colours, languages and spaces in a format.
WORDS = re.compile(r'"[^"]*"|[\\_*].|\[(?![hms]+])[^]]*]|general|am/pm|a/p')
DAYS = re.compile(r"[dy]|mmm|aaa|^[^hs[]*m[^hs[]*$")
TIMES = re.compile(r"(\[?)([hms])")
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
# How the names of a table's columns write line breaks.
CHARACTER = re.compile("_x([0-9A-Fa-f]{4})_")
# Of merged cells, only the first one is seen.
MERGED = re.compile(r'<mergeCell\b[^>]*\bref="([A-Z]+)(\d+):([A-Z]+)(\d+)"[^>]*?(?:/>|>\s*</mergeCell>)')
# Charts store the values that they show. Without these, they read them from the cells, unless somebody has typed them.
CHART_VALUES = re.compile(r'(<c:f>(?!"|&quot;)[^<\[]*</c:f>)\s*<c:(num|str)Cache>.*?</c:\2Cache>', re.S)
CHART_CELLS = re.compile(r"[>(,]('(?:[^']|'')+'|[^'!<>(,]+)!\$?([A-Z]+)\$?(\d+):\$?([A-Z]+)\$?(\d+)")
# The order in which formulas are calculated names each of them. It is made anew if it is missing.
CALCULATION_ORDER = re.compile(r"<(Override|Relationship)\b[^>]*calcChain[^>]*>(?:\s*</\1>)?")


class Cell(NamedTuple):
    """A cell as the file has it. All is empty if there is none."""

    attributes: str = ""
    content: str = ""
    xml: str = ""


def main(source, target, *changes):
    if Path(target).exists():
        sys.exit(f"{target} exists already. Choose another name.")
    # The new values of each sheet, and its rows, columns and cells that take the look of others.
    wanted = {sheet: ({}, {}, {}, {}) for sheet in sheets_of(source).values()}
    for change in changes:
        cell, look, single = (form.fullmatch(change) for form in (CHANGE, LOOK, CELL_LOOK))
        if not (cell or look or single):
            sys.exit(f"Write {change} as Sheet!B3=50, or as Sheet!8=7 or Sheet!B3:B5=A3 for the look of a row or cell.")
        sheet = (cell or look or single)[1]
        if sheet not in wanted:
            sys.exit(f"There is no sheet {sheet}, but {', '.join(wanted)}.")
        values, rows, columns, cells = wanted[sheet]
        if cell:
            values[int(cell[3]), order(cell[2])] = cell[4]
        elif single:
            first, last, other = ((int(row), order(column)) for column, row in CORNER.findall(single[2]))
            cells.update(dict.fromkeys(product(*map(lines_between, first, last)), other))
        else:
            number = int if look[2].isdecimal() else order
            lines = lines_between(number(look[2]), number(look[3] or look[2]))
            (rows if number is int else columns).update(dict.fromkeys(lines, number(look[4])))
    parts, texts, changed = corrected(source, wanted)
    stored, formulas = results_in(source), formulas_in(source, parts)
    affected = affected_formulas(formulas, changed, tables_in(source, parts))
    results = {cell: None for cell in formulas if cell in affected or not stored.get(cell)}
    program = next(filter(None, map(shutil.which, OFFICE_SUITES)), None)
    if results and program:
        known, new = calculated(program, source, parts, stored, formulas)
        # A result counts if the office suite also finds those that the file had. It may not know each function.
        results = {cell: new.get(cell) if is_same(known.get(cell), stored.get(cell)) else None for cell in results}
    write(source, target, parts, results)
    errors = {cell: new[1] for cell, new in results.items() if new and new[0] == "e" and new != stored.get(cell)}
    missing = sum(result is None for result in results.values())
    print(f"Wrote {target}.")
    if texts:
        print(
            f"These became texts: {listed(texts)}. Write a number as B3==50. Days (2026-11-18), times (07:12) and "
            "shares (45%) need a cell that shows such. For example, Counts!8=7 first gives row 8 the look of row 7."
        )
    if errors:
        print(f"These formulas read an error now: {listed(errors)}. Correct them, or the cells to which they refer.")
    if charts := charts_above(source, wanted):
        print(f"Charts show {', '.join(charts[:3])}, but not the new row below. Tell the user, unless it is a total.")
    if missing:
        print(f"{missing} formulas have no result until a spreadsheet program has saved the file. Tell the user.")


def lines_between(first, last):
    return range(min(first, last), max(first, last) + 1)


def listed(cells):
    some = [f"{sheet}!{column}{row} {text}" for (sheet, column, row), text in cells.items()]
    return ", ".join(some[:20]) + (f" and {len(some) - 20} more" if len(some) > 20 else "")


def charts_above(file, wanted):
    """Returns the cells of charts that end right above a new row with the look of theirs."""
    with zipfile.ZipFile(file) as package:
        charts = [package.read(name).decode() for name in package.namelist() if name.startswith("xl/charts/chart")]
    found = {}
    for sheet, left, top, right, bottom in CHART_CELLS.findall(unescape("".join(charts))):
        sheet, below = sheet.strip("'").replace("''", "'"), int(bottom) + 1
        values, rows, *_ = wanted.get(sheet, ({}, {}))
        if values.get((below, order(left))) and int(top) <= rows.get(below, 0) <= int(bottom):
            found[f"{sheet}!{left}{top}:{right}{bottom}"] = True
    return list(found)


def last_day(source):
    """Returns the day on which the file's formulas were calculated, if one of them says it."""
    with zipfile.ZipFile(source) as package:
        found = (TODAY.search(package.read(place).decode()) for place in sheets_of(source))
        return next((day[1] for day in found if day), "TODAY()")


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


def corrected(file, wanted):
    """Returns the parts of the file that change, the digits, days, times and shares that became texts, and the cells
    that hold something else now.
    """
    parts, texts, changed = {}, {}, set()
    with zipfile.ZipFile(file) as package:
        book = Book(package)
        for place, sheet in sheets_of(file).items():
            xml = package.read(place).decode()
            if re.search(r'<f\b[^>]*t="dataTable"', xml):
                sys.exit("This workbook has a what-if table. Change it in a spreadsheet program.")
            if re.search(r'<\w+:sheetData|<row\b(?![^>]*\br=")|<c(?![^>]*\br=")[\s>]', xml):
                sys.exit("This file is written in an unusual way. Change it in a spreadsheet program.")
            values, rows, columns, looks = wanted[sheet]
            if not any(wanted[sheet]):
                continue
            if not ROWS.search(xml):
                sys.exit(f"{sheet} has no cells.")
            there, arrays, cells, new = cells_in(xml), ARRAY.findall(xml), defaultdict(dict), []
            kept = (there[row][column].content for row in there for column in there[row] if (row, column) not in values)
            needed = {number for _, number in SHARED_FORMULA.findall("".join(kept))}
            for _, kind, part in parts_of(package, place):
                if kind == "table" and part in package.namelist():
                    parts[part] = changed_table(package.read(part).decode(), sheet, values, rows, there, changed)
            # Version 1.10 isn't 1.1, but sums of numbers would leave out a text.
            versions = {column for (_, column), value in values.items() if POINT_OR_MINUS.fullmatch(value)}
            versions -= {column for (_, column), value in values.items() if value.startswith("=")}
            versions = {column for column in versions if not book.has_numbers(there, column)}
            for (row, column), look in looks_in(there, values, rows, columns, looks).items():
                value, own = values.get((row, column)), there[row].get(column, Cell())
                # What stands beside a new row keeps its look: 12 sites would read 1200% below a share.
                if value is None and (own.content or style_of(look) == style_of(own)):
                    continue
                name, shared = letters(column), SHARED_FORMULA.search(own.content)
                is_needed = shared and shared[1] and shared[2] in needed
                if value is not None and (is_needed or is_filled(arrays, name, row)):
                    sys.exit(f"Other cells share the formula of {name}{row}. Change it in a spreadsheet program.")
                if value and not FORMULA.search(own.content) and not any(book.held_by(own)):
                    new.append((row, column))
                attributes, content = book.changed_cell(value, look, own, column in versions)
                cells[row][column] = f'<c r="{name}{row}"{attributes}>{content}</c>'
                is_same_number = content == f"<v>{book.held_by(own)[1]}</v>" and 't="b"' not in own.attributes
                if value is not None and not is_same_number:
                    changed.add((sheet, name, row))
                is_text = "inlineStr" in attributes and value and WRITTEN_NUMBER.fullmatch(value)
                if is_text and not WRITTEN_NUMBER.fullmatch(book.held_by(look)[0]):
                    texts[sheet, name, row] = value
            # Days would read ##### in narrow columns of counts.
            taken = [(at[1], of) for at, of in looks.items() if at[1] in cells.get(at[0], {})]
            days = {(column, of[1]) for column, of in taken if book.shows_time(there[of[0]].get(of[1], Cell()))}
            xml = with_merged(with_widths(xml, columns, days, there), sorted(new))
            parts[place] = with_cells(with_size(xml, cells), there, cells)
    return parts, texts, changed


def cells_in(xml):
    """Returns the cells of a sheet by their rows and columns."""
    rows = defaultdict(dict)
    for cell in CELL.finditer(xml):
        rows[int(cell[3])][order(cell[2])] = Cell(cell[1].rstrip() + cell[4], cell[5] or "", cell[0])
    return rows


def looks_in(there, values, rows, columns, single):
    """Returns for each cell the one whose look it gets: itself, or one in another row or column."""
    looks = defaultdict(dict, {row: dict(cells) for row, cells in there.items()})
    for row, other in sorted(rows.items()):
        # What was there before counts, so that a row of totals can move down with its look.
        looks[row] = {**looks[row], **looks[other], **there[other]}
    for cells in looks.values():
        before = dict(cells)
        for column, other in sorted(columns.items()):
            look = before.get(other) or cells.get(other)
            if look:
                cells[column] = look
    # Twice, because some take the look of later ones.
    for (row, column), (other_row, other) in [*single.items()] * 2:
        look = there[other_row].get(other) or looks[other_row].get(other)
        if look:
            looks[row][column] = look
    for row, column in values:
        looks[row].setdefault(column, Cell())
    return {(row, column): look for row, cells in looks.items() for column, look in cells.items()}


def changed_table(xml, sheet, values, rows, there, changed):
    """Returns a table along with the new rows right below it that take the look of its own."""
    table = ElementTree.fromstring(xml)
    corners = CORNER.findall(table.get("ref"))
    (left, top), (right, bottom) = corners[0], corners[-1]
    columns, last = range(order(left), order(right) + 1), int(bottom)
    headings, totals = int(table.get("headerRowCount", 1)), int(table.get("totalsRowCount", 0))
    for column, heading in zip(columns, table.findall(".//{*}tableColumn") if headings else []):
        name = CHARACTER.sub(lambda code: chr(int(code[1], 16)), heading.get("name"))
        if values.get((int(top), column), name) != name:
            sys.exit(
                f"{sheet}!{letters(column)}{top} is the heading of a table, and the table keeps a copy of it. Excel "
                "would call the file damaged if they differed. Change it in a spreadsheet program."
            )
    for row, other in sorted(rows.items()):
        if int(top) + headings <= other <= last and last - totals < row <= last + 1:
            if totals or any(there[row].get(column, Cell()).content for column in columns):
                sys.exit(
                    f"Row {row} of {sheet} can't join the table above it, because totals or something else stand "
                    "there. Ask the user to insert a row into the table in a spreadsheet program."
                )
            last = row
            # Some formulas count rows or empty cells.
            changed.update((sheet, letters(column), row) for column in columns)
    return xml.replace(f'ref="{table.get("ref")}"', f'ref="{left}{top}:{right}{last}"') if last > int(bottom) else xml


class Book:
    """Knows how the cells of a workbook show what they hold."""

    def __init__(self, package):
        names = {name.lower(): name for name in package.namelist()}

        def part(name):
            return ElementTree.fromstring(package.read(names[name]) if name in names else "<none/>")

        texts = ["".join(run.text or "" for run in text.iterfind(".//{*}t")) for text in part("xl/sharedstrings.xml")]
        self.texts = {str(number): text for number, text in enumerate(texts)}
        codes, styles = dict(KNOWN_FORMATS), part("xl/styles.xml")
        for kind in styles.iterfind("{*}numFmts/{*}numFmt"):
            codes[int(kind.get("numFmtId"))] = WORDS.sub("", kind.get("formatCode").lower())
        cells = enumerate(styles.iterfind("{*}cellXfs/{*}xf"))
        self.codes = {number: codes.get(int(style.get("numFmtId", 0)), "") for number, style in cells}
        is_1904 = any(entry.get("date1904") in ("1", "true") for entry in part("xl/workbook.xml").iter())
        # Of the days before March 1900, programs show different ones.
        self.day_0, self.first_day = (datetime(1904, 1, 1), 0) if is_1904 else (datetime(1899, 12, 30), 61)

    def has_numbers(self, there, column):
        cells = (row.get(column, Cell()) for row in there.values())
        return any(FORMULA.search(cell.content) or self.held_by(cell)[1] for cell in cells)

    def changed_cell(self, value, look, own, may_be_version):
        """Returns the attributes and the content of a cell, which stays empty without a value."""
        style = style_of(look)
        attributes, content = "", ""
        if value is not None:
            text, number = self.held_by(look)[0], self.held_by(own)[1]
            is_text = value.isdecimal() and (text.isdecimal() or (re.match("0.", value) and not number))
            is_text = is_text or (may_be_version and all(map(POINT_OR_MINUS.fullmatch, [value, text])))
            # With = in front, digits are a number in any cell.
            typed = not is_text and NUMBER.fullmatch(value.removeprefix("="))
            attributes, content = new_content(value, typed[0] if typed else self.read(value, look))
            # Among days, 12040 vehicles would read 17/12/1932.
            if typed and self.shows_time(look) and not self.shows_time(own):
                style = style_of(own)
        return (f' s="{style}"' if style else "") + attributes, content

    def held_by(self, cell):
        """Returns the text and the number that a cell holds, of which at least one is empty."""
        kind, value = TYPE.search(cell.attributes), re.sub(r"(?s)<f\b.*?</f>|<[^>]*>", "", cell.content).strip()
        if not kind or kind[1] in ("n", "b"):
            return "", value.removesuffix(".0")
        return self.texts.get(value, "") if kind[1] == "s" else value, ""

    def shows_time(self, cell):
        return DAYS.search(self.code_of(cell)) or TIMES.search(self.code_of(cell))

    def code_of(self, cell):
        return self.codes.get(style_of(cell), "")

    def read(self, value, look):
        """Returns the number by which a cell with this look shows a written day, time or share, if there is one."""
        code = self.code_of(look)
        if "%" in code:
            return Decimal(value[:-1]) / 100 if SHARE.fullmatch(value) else None
        if DAYS.search(code):
            try:
                day = (datetime.fromisoformat(value) - self.day_0) / timedelta(days=1) if DAY.fullmatch(value) else -1
            except ValueError:
                return None
            return day if day >= self.first_day else None
        time, unit = TIME.fullmatch(value), TIMES.search(code)
        if not time or not unit:
            return None
        # 7:31 are minutes and seconds where these are shown without hours.
        is_short = not time[3] and "s" in code and "h" not in code
        hours, minutes, seconds = (0, time[1], time[2]) if is_short else time.groups(0)
        seconds = 3600 * int(hours) + 60 * int(minutes) + int(seconds)
        # A clock would show 07:00 for 31 hours.
        return seconds / 86400 if unit[1] or seconds < (86400 if unit[2] == "h" else 3600) else None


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


def with_widths(xml, columns, days, there):
    """Returns the sheet with new columns as wide as those whose look they take, and with others at least as wide."""
    if not (days or columns):
        return xml
    widths, usual = [], re.search(r'\bdefaultColWidth="([\d.]+)"', xml) or ["", 9]
    for first, last, attributes in COLUMN.findall(xml):
        widths.append((int(first), int(last), re.sub(r'\s+(?:min|max)="\d+"', "", attributes)))
    for column, other in sorted({*columns.items(), *(pair for pair in days if pair[0] not in columns)}):
        own, new = (next((text for a, z, text in widths if a <= line <= z), "") for line in (column, other))
        if column in columns:
            if any(cells.get(column, Cell()).content for cells in there.values()):
                continue
        else:
            before, needed = (float((WIDTH.search(text) or usual)[1]) for text in (own, new))
            if before >= needed:
                continue
            others = re.sub(r'\s(?:width|customWidth)="[^"]*"', "", own)
            new = f'{others} width="{needed:g}" customWidth="1"'
        left = [(first, min(last, column - 1), text) for first, last, text in widths]
        right = [(max(first, column + 1), last, text) for first, last, text in widths]
        widths = sorted(entry for entry in [*left, (column, column, new), *right] if entry[0] <= entry[1] and entry[2])
    entries = "".join(f'<col min="{first}" max="{last}"{text}/>' for first, last, text in widths)
    return re.sub(r"(?s)<cols>.*?</cols>", entries and f"<cols>{entries}</cols>", xml, count=1)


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


def style_of(cell):
    style = STYLE.search(cell.attributes)
    return int(style[1]) if style else 0


def results_in(file, original=None):
    """Returns the type and the text of what each formula has calculated, or nothing in their place."""
    # The office suite renames some sheets, such as "sheet1", but keeps their order.
    names = dict(zip(sheets_of(file).values(), sheets_of(original or file).values()))
    with zipfile.ZipFile(file) as package:
        # Scripts write 0 as the result of each formula then.
        is_open = CALCULATION.search(package.read("xl/workbook.xml").decode())
    results = {(names.get(sheet), *cell): result_in(*formula) for (sheet, *cell), formula in formulas_in(file).items()}
    return {cell: None if is_open and result == ("", "0") else result for cell, result in results.items()}


def formulas_in(file, parts={}):
    """Returns the attributes and the content of each calculated cell, with these parts in place of the file's own."""
    formulas = {}
    with zipfile.ZipFile(file) as package:
        for place, sheet in sheets_of(file).items():
            xml = parts.get(place) or package.read(place).decode()
            arrays = ARRAY.findall(xml)
            for before, column, row, after, content in CELL.findall(xml):
                if FORMULA.search(content) or is_filled(arrays, column, row):
                    formulas[sheet, column, int(row)] = before + after, content
    return formulas


def tables_in(file, parts):
    """Returns the place and the headings of each table by its name."""
    tables = {}
    with zipfile.ZipFile(file) as package:
        for place, sheet in sheets_of(file).items():
            for _, kind, part in parts_of(package, place):
                if kind == "table" and part in package.namelist():
                    table = ElementTree.fromstring(parts.get(part) or package.read(part))
                    headings = [column.get("name").upper() for column in table.findall(".//{*}tableColumn")]
                    tables[table.get("displayName", "")] = sheet, table.get("ref"), headings
    return tables


def result_in(attributes, content):
    kind, value = TYPE.search(attributes), VALUE.search(content)
    kind, text = kind[1] if kind else "", value and unescape(value[1] or "")
    # An empty text is a result, as in IF(A1="","",A1). The office suite's numbers of shared texts mean nothing here.
    return (kind, text) if (text or (value and kind == "str")) and kind != "s" else None


def is_filled(arrays, column, row):
    return any(
        order(left) <= order(column) <= order(right) and int(top) <= int(row) <= int(bottom)
        for left, top, right, bottom in arrays
    )


def calculated(program, source, parts, before, after):
    """Returns what the office suite finds for the formulas before and after the correction."""
    with tempfile.TemporaryDirectory() as folder:
        files, today = [Path(folder, "before.xlsx"), Path(folder, "after.xlsx")], last_day(source)
        write(source, files[0], {}, dict.fromkeys(before), today)
        write(source, files[1], parts, dict.fromkeys(after), today)
        options = [f"-env:UserInstallation={Path(folder, 'profile').as_uri()}", "--headless", "--convert-to", "xlsx"]
        output = Path(folder, "calculated")
        subprocess.run([program, *options, "--outdir", output, *files], capture_output=True)
        return [results_in(output / file.name, source) if (output / file.name).exists() else {} for file in files]


def is_same(result, stored):
    if not stored:
        # Not if the office suite doesn't know the function.
        return result != ("e", "#NAME?")
    if not result:
        return False
    if NUMBER.fullmatch(result[1]) and NUMBER.fullmatch(stored[1]):
        return isclose(float(result[1]), float(stored[1]), rel_tol=1e-9, abs_tol=1e-9)
    return result == stored


def write(source, target, parts, results, today="TODAY()"):
    """Writes the file with its changed parts, and with these results of formulas. Others keep theirs."""
    sheets = sheets_of(source)
    with zipfile.ZipFile(source) as package, zipfile.ZipFile(target, "w", zipfile.ZIP_DEFLATED) as copy:
        for entry in package.infolist():
            name = entry.filename
            content = parts[name].encode() if name in parts else package.read(entry)
            if name in sheets:
                found = {cell[1:]: result for cell, result in results.items() if cell[0] == sheets[name]}
                content = with_results(content.decode(), found).replace("TODAY()", today).encode()
            elif name == "xl/workbook.xml":
                content = re.sub(rb"""(\bfullCalcOnLoad\s*=\s*["'])(?:0|false)""", rb"\g<1>1", content)
                content = re.sub(rb"<calcPr\b(?![^>]*fullCalcOnLoad)", b'<calcPr fullCalcOnLoad="1"', content)
            elif name.startswith("xl/charts/chart"):
                content = CHART_VALUES.sub(r"\1", content.decode()).encode()
            elif name in ("[Content_Types].xml", "xl/_rels/workbook.xml.rels"):
                content = CALCULATION_ORDER.sub("", content.decode()).encode()
            if name != "xl/calcChain.xml":
                copy.writestr(entry, content)


def with_results(xml, results):
    def cell(match):
        before, column, row, after, content = match.groups()
        attributes = f'{before}r="{column}{row}"{after}'
        if (column, int(row)) not in results:
            # A 0 without a type isn't taken for a result, because the file asks for a new calculation.
            is_untyped = FORMULA.search(content or "") and not TYPE.search(attributes)
            return f'<c{attributes} t="n">{content}</c>' if is_untyped else match[0]
        kind, value = results[column, int(row)] or ("", None)
        kind = f' t="{kind or "n"}"' if value is not None else ""
        value = "" if value is None else f"<v>{escape(value)}</v>"
        return f'<c{TYPE.sub("", attributes)}{kind}>{VALUE.sub("", content or "")}{value}</c>'

    return CELL.sub(cell, xml)


if __name__ == "__main__":
    if len(sys.argv) < 4:
        sys.exit(__doc__)
    main(*sys.argv[1:])
