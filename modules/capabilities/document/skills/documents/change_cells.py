"""Changes cells of an Excel workbook, and leaves everything else in the file as it is.

    change_cells.py original.xlsx corrected.xlsx "Counts!B3=50" "Counts!A1=North arm" "Counts!B9==SUM(B3:B8)"

Libraries that write whole workbooks lose what they don't know, such as text boxes, shapes and sparklines.
"""

import re
import shutil
import subprocess
import sys
import tempfile
import zipfile
from functools import reduce
from html import unescape
from math import isclose
from pathlib import Path
from posixpath import basename, join, normpath, split
from typing import NamedTuple
from xml.etree import ElementTree
from xml.sax.saxutils import escape

OFFICE_SUITES = [
    "soffice",
    "/Applications/LibreOffice.app/Contents/MacOS/soffice",
    "C:/Program Files/LibreOffice/program/soffice.exe",
]
CHANGE = re.compile(r"(.+?)!([A-Z]{1,3})([1-9]\d*)=(.*)", re.S)
NUMBER = re.compile(r"-?\d+(\.\d+)?([eE][-+]?\d+)?")
# Dates, times and shares, which a workbook stores as plain numbers.
WRITTEN_NUMBER = re.compile(r"[-\d.,:/% ]*\d[-\d.,:/% ]*")
ROW = re.compile(r'<row\b[^>]*?\br="(\d+)"[^>]*?(?:/>|>(.*?)</row>)', re.S)
CELL = re.compile(r'<c\b([^>]*?)\br="([A-Z]+)(\d+)"([^>]*?)(?:/>|>(.*?)</c>)', re.S)
FORMULA = re.compile(r"<f[\s/>]")
TODAY = re.compile(r"<f[^>]*>TODAY\(\)</f><v>(\d+)</v>")
VALUE = re.compile(r"<v\b[^>]*?(?:/>|>(.*?)</v>)", re.S)
TYPE = re.compile(r'\s+t="(\w+)"')
STYLE = re.compile(r'\ss="[1-9]\d*"')
# The formats that files name by a number alone, each in short: days, times, shares, whole numbers and others.
KNOWN_FORMATS = {
    **dict.fromkeys([*range(14, 18), 22, *range(27, 32), 36, *range(50, 55), 57, 58], "d"),
    **dict.fromkeys([*range(18, 22), *range(32, 36), *range(45, 48), 55, 56], "h"),
    9: "%",
    10: "0.0%",
    **dict.fromkeys([1, 3, 5, 6, 12, 13, 37, 38, 41, 42], "0"),
    **dict.fromkeys([2, 4, 7, 8, 11, 39, 40, 43, 44, 48], "0.0"),
}
# Texts, colours and languages in a format.
WORDS = re.compile(r'"[^"]*"|\\.|\[(?![hms]+])[^]]*]|general')
# The next day or interval after one above, and what is calculated from the cells above.
STEP = r"{0}[-+](?:[\d./]+|TIME\([\d,]+\))|EDATE\({0},\d+\)|(?:MIN|MAX)\({0}:{0}\)"
TOTAL = r"(?:SUM|AVERAGE|MEDIAN|PERCENTILE)\({0}:{0}(?:,[\d.]+)?\)"
# Of formulas that were copied downwards, only the first has a text.
COPIED = re.compile(r'<f\b[^>]*?\bsi="(\d+)"[^>]*?(?:/>|>(.*?)</f>)', re.S)
# A formula that fills several cells stands in the first one only.
ARRAY = re.compile(r'<f\b[^>]*?\bt="array"[^>]*?\bref="([A-Z]+)(\d+):([A-Z]+)(\d+)"')
# How the names of a table's columns write line breaks.
CHARACTER = re.compile("_x([0-9A-Fa-f]{4})_")
# Charts store the values that they show. Without these, they read them from the cells.
CHART_VALUES = re.compile(r"(<c:f>[^<\[]*</c:f>)\s*<c:(num|str)Cache>.*?</c:\2Cache>", re.S)
# The order in which formulas are calculated names each of them. It is made anew if it is missing.
CALCULATION_ORDER = re.compile(r"<(?:Override|Relationship)\b[^>]*calcChain[^>]*>")


def main(source, target, *changes):
    if Path(target).exists():
        sys.exit(f"{target} exists already. Choose another name.")
    names = sheets_of(source).values()
    wanted = {}
    for change in changes:
        sheet, column, row, value = (CHANGE.fullmatch(change) or sys.exit(f"Write {change} as Sheet!B3=50.")).groups()
        if sheet not in names:
            sys.exit(f"There is no sheet {sheet}, but {', '.join(names)}.")
        wanted[sheet, column, int(row)] = value
    headings = headings_in(source)
    for (sheet, column, row), value in wanted.items():
        if headings.get((sheet, order(column), row), value) != value:
            sys.exit(
                f"{sheet}!{column}{row} is the heading of a table, and the table keeps a copy of it. Excel would call the "
                "file damaged if they differed. Change it in a spreadsheet program."
            )
    texts = digits_as_text(source, wanted)
    contents = {cell: (value, cell in texts) for cell, value in wanted.items()}
    stored = results_in(source)
    with tempfile.TemporaryDirectory() as folder:
        before, after = Path(folder, "before.xlsx"), Path(folder, "after.xlsx")
        today = last_day(source)
        write(source, before, {}, {}, today)
        write(source, after, contents, {}, today)
        known, results = calculated(folder, before, after)
    # A result counts if the office suite also finds those that the file had. It may not know each function.
    results = {cell: new for cell, new in results.items() if is_same(known.get(cell), stored.get(cell))}
    write(source, target, contents, results)
    missing = sum(result is None for result in results_in(target).values())
    print(f"Changed {len(wanted)} cells in {target}.")
    for value in wanted.values():
        if WRITTEN_NUMBER.fullmatch(value) and not NUMBER.fullmatch(value):
            print(f"{value} is a text now. Write 45% as 0.45, and dates and times in days since 1899-12-30.")
    if texts:
        places = ", ".join(f"{sheet}!{column}{row}" for sheet, column, row in texts)
        print(f"The digits in {places} are a text, which sums leave out. Write a number as B3==50.")
    if missing:
        print(f"{missing} formulas have no result until a spreadsheet program has saved the file. Tell the user.")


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


def headings_in(file):
    """Returns the names that tables have for their columns, by the sheet, the order and the row of the heading."""
    with zipfile.ZipFile(file) as package:
        tables = [
            (sheet, ElementTree.fromstring(package.read(part)))
            for place, sheet in sheets_of(file).items()
            for _, kind, part in parts_of(package, place)
            if kind == "table" and part in package.namelist()
        ]
    headings = {}
    for sheet, table in tables:
        if table.get("headerRowCount") != "0":
            left, row = re.match(r"([A-Z]+)(\d+)", table.get("ref")).groups()
            for number, column in enumerate(table.findall(".//{*}tableColumn"), order(left)):
                name = CHARACTER.sub(lambda code: chr(int(code[1], 16)), column.get("name"))
                headings[sheet, number, int(row)] = name
    return headings


def digits_as_text(file, wanted):
    """Returns the cells whose new digits are a text, such as numbers of sites and postcodes."""
    old = {}
    with zipfile.ZipFile(file) as package:
        shared = [name for name in package.namelist() if name.lower() == "xl/sharedstrings.xml"]
        entries = [entry.findall(".//{*}t") for name in shared for entry in ElementTree.fromstring(package.read(name))]
        texts = {str(number): "".join(part.text or "" for part in entry) for number, entry in enumerate(entries)}
        for place, sheet in sheets_of(file).items():
            for before, column, row, after, content in CELL.findall(package.read(place).decode()):
                if (sheet, column, int(row)) in wanted:
                    kind, text = TYPE.search(before + after), re.sub(r"(?s)<f\b.*?</f>|<[^>]*>", "", content).strip()
                    kind = kind[1] if kind else "n"
                    old[sheet, column, int(row)] = kind, texts.get(text, "") if kind == "s" else text

    def is_text(value, kind, text):
        had_digits = kind not in ("n", "b") and text.isdecimal()
        had_number = kind == "n" and text
        return value.isdecimal() and (had_digits or (re.match("0.", value) and not had_number))

    return [cell for cell, value in wanted.items() if is_text(value, *old.get(cell, ("n", "")))]


def results_in(file):
    """Returns the type and the text of what each formula has calculated, or nothing in their place."""
    results = {}
    with zipfile.ZipFile(file) as package:
        for place, sheet in sheets_of(file).items():
            xml = package.read(place).decode()
            arrays = ARRAY.findall(xml)
            for before, column, row, after, content in CELL.findall(xml):
                if FORMULA.search(content) or is_filled(arrays, column, row):
                    results[sheet, column, int(row)] = result_in(before + after, content)
    return results


def result_in(attributes, content):
    kind, value = TYPE.search(attributes), VALUE.search(content)
    kind, text = kind and kind[1], value and unescape(value[1] or "")
    # An empty text is a result, as in IF(A1="","",A1). The office suite's numbers of shared texts mean nothing here.
    return (kind, text) if (text or (value and kind == "str")) and kind != "s" else None


def is_filled(arrays, column, row):
    return any(
        order(left) <= order(column) <= order(right) and int(top) <= int(row) <= int(bottom)
        for left, top, right, bottom in arrays
    )


def calculated(folder, *files):
    program = next(filter(None, map(shutil.which, OFFICE_SUITES)), None)
    if not program:
        return [{} for _ in files]
    options = [f"-env:UserInstallation={Path(folder, 'profile').as_uri()}", "--headless", "--convert-to", "xlsx"]
    output = Path(folder, "calculated")
    subprocess.run([program, *options, "--outdir", output, *files], capture_output=True)
    return [results_in(output / file.name) if (output / file.name).exists() else {} for file in files]


def is_same(result, stored):
    if not result or not stored:
        return not stored
    if NUMBER.fullmatch(result[1]) and NUMBER.fullmatch(stored[1]):
        return isclose(float(result[1]), float(stored[1]), rel_tol=1e-9, abs_tol=1e-9)
    return result == stored


def write(source, target, wanted, results, today="TODAY()"):
    sheets = sheets_of(source)
    with zipfile.ZipFile(source) as package, zipfile.ZipFile(target, "w", zipfile.ZIP_DEFLATED) as copy:
        formats = number_formats(package)
        for entry in package.infolist():
            content, name = package.read(entry), entry.filename
            if name in sheets:
                own = {cell[1:]: value for cell, value in wanted.items() if cell[0] == sheets[name]}
                found = {cell[1:]: result for cell, result in results.items() if cell[0] == sheets[name]}
                content = changed(content.decode(), own, found, formats).replace("TODAY()", today).encode()
            elif name == "xl/workbook.xml":
                content = re.sub(rb"<calcPr\b(?![^>]*fullCalcOnLoad)", b'<calcPr fullCalcOnLoad="1"', content)
            elif name.startswith("xl/charts/chart"):
                content = CHART_VALUES.sub(r"\1", content.decode()).encode()
            elif name in ("[Content_Types].xml", "xl/_rels/workbook.xml.rels"):
                content = CALCULATION_ORDER.sub("", content.decode()).encode()
            if name != "xl/calcChain.xml":
                copy.writestr(entry, content)


def number_formats(package):
    """Returns the number format of each cell style, by the attribute that names the style."""
    if "xl/styles.xml" not in package.namelist():
        return {}
    look = ElementTree.fromstring(package.read("xl/styles.xml"))
    codes = {str(number): code for number, code in KNOWN_FORMATS.items()}
    for kind in look.findall("{*}numFmts/{*}numFmt"):
        codes[kind.get("numFmtId")] = WORDS.sub("", kind.get("formatCode").lower())
    styles = enumerate(look.findall("{*}cellXfs/{*}xf"))
    return {f' s="{number}"' if number else "": codes.get(style.get("numFmtId"), "") for number, style in styles}


def changed(xml, wanted, results, formats):
    """Returns the sheet with the wanted cells, and with these results in place of those that its formulas had."""
    if re.search(r'<f\b[^>]*t="dataTable"', xml):
        sys.exit("This workbook has a what-if table. Change it in a spreadsheet program.")
    if re.search(r"<\w+:sheetData|<row\b(?![^>]*\br=)|<c(?![^>]*\br=)[\s>]", xml):
        sys.exit("This file is written in an unusual way. Change it in a spreadsheet program.")
    missing, arrays, numbers = dict(wanted), ARRAY.findall(xml), {}
    formulas = {key: text for key, text in COPIED.findall(xml) if text}
    above = {(column, row - distance) for column, row in wanted for distance in (1, 2, 3)} - wanted.keys()

    def cell(match):
        before, column, row, after, content = match.groups()
        place, content = (column, int(row)), content or ""
        style = "".join(STYLE.findall(before + after))
        if place in above:
            whole = COPIED.sub(lambda copy: f"<f>{formulas.get(copy[1], '')}</f>", content)
            numbers[place] = number_in(before + after, whole, style)
        if place in wanted:
            if re.search(r'<f\b[^>]*t="shared"[^>]*ref=', content) or is_filled(arrays, column, row):
                sys.exit(f"Other cells share the formula of {column}{row}. Change it in a spreadsheet program.")
            if not content and not style:
                return ""  # It is inserted like a new one.
            kind, inner = new_content(*missing.pop(place), results.get(place))
            numbers[place] = number_in(f' t="{kind}"' if kind else "", inner, style)
        elif FORMULA.search(content) or is_filled(arrays, column, row):
            kind, inner = with_result(VALUE.sub("", content), results.get(place))
        else:
            return match[0]
        kind = f' t="{kind}"' if kind else ""
        return f'<c{TYPE.sub("", before)}r="{column}{row}"{TYPE.sub("", after)}{kind}>{inner}</c>'

    xml = CELL.sub(cell, xml)
    # The upper ones first, because those below may take their format.
    for (column, row), value in sorted(missing.items(), key=lambda item: item[0][1]):
        kind, inner = new_content(*value, results.get((column, row)))
        kind = f' t="{kind}"' if kind else ""
        new = number_in(kind, inner)
        last, other, third = (numbers.get((column, row - distance)) for distance in (1, 2, 3))
        style, code = "", formats.get(last.style, "") if last else ""
        # Numbers above may be headings, such as a day and an hour, or a site and a lane.
        is_column = last and other and formats.get(other.style, "") == code and (code or third)
        if new and is_column and goes_on(new, last, other, code, column):
            style = last.style
        numbers[column, row] = new and new._replace(style=style)
        xml = inserted(xml, column, row, f'<c r="{column}{row}"{style}{kind}>{inner}</c>')
    return xml


def inserted(xml, column, row, cell):
    """Returns the sheet with one more cell, in the order in which programs expect them."""
    there = next((match for match in ROW.finditer(xml) if int(match[1]) >= row), None)
    if there and int(there[1]) == row:
        if there[2] is None:
            return f"{xml[: there.end() - 2]}>{cell}</row>{xml[there.end() :]}"
        later = (other for other in CELL.finditer(xml, *there.span(2)) if order(other[2]) > order(column))
        place = next((other.start() for other in later), there.end(2))
        return xml[:place] + cell + xml[place:]
    xml = xml.replace("<sheetData/>", "<sheetData></sheetData>")
    place = there.start() if there else xml.index("</sheetData>")
    return f'{xml[:place]}<row r="{row}">{cell}</row>{xml[place:]}'


class Number(NamedTuple):
    style: str
    formula: str | None
    value: float | None


def number_in(attributes, content, style=""):
    """Returns nothing if the cell has no number, and no formula that calculates one."""
    kind, value = TYPE.search(attributes), VALUE.search(content)
    formula = re.search(r"(?s)<f\b[^>]*?(?:/>|>(.*?)</f>)", content)
    value = value and value[1]
    if (kind and kind[1] != "n") or not (formula or value):
        return None
    return Number(style, formula and (formula[1] or "").replace(" ", ""), float(value) if value else None)


def goes_on(new, last, earlier, code, column):
    """Tells whether a number may look like those above. Below two days, there may also be a count of vehicles."""
    _, formula, value = new
    is_day, is_time = re.search("[dy]|mmm|aaa", code), re.search("[hs]", code)
    if formula is not None:
        own = rf"\$?{column}\$?\d+"
        if re.fullmatch(STEP.format(own), formula):
            return True
        # Of 31 hours, a clock shows 07:00.
        is_clock = is_time and not is_day and "[" not in code
        if is_clock and value is not None and not 0 <= value < 1:
            return False
        if last.formula is not None and without_rows(formula) == without_rows(last.formula):
            return True
        if not (re.fullmatch(TOTAL.format(own), formula) or ("%" in code and "/" in formula)):
            return False
        if value is None:
            return formula.startswith("SUM") and not is_clock
        if is_day or is_time:
            return True
    elif is_day:
        days = [number.value for number in (last, earlier)]
        return None not in days and abs(value - days[0]) < 100 + 2 * abs(days[0] - days[1])
    elif is_time:
        # Shares have two decimals, and times are whole. Midnight comes after a late hour.
        parts = value * (86400 if "s" in code else 1440)
        is_whole = abs(parts - round(parts)) < 0.1 and (value * 4 % 1 == 0 or round(value, 2) != value)
        return 0 <= value < 1 and is_whole and (value > 0 or (last.value or 0) > 0.8)
    if "%" in code:
        is_seen = "." in code or abs(value) >= 0.005 or value == 0
        return is_seen and (abs(value) < 1 or (value == 1 and formula is not None))
    # Among whole numbers, a share would read 0.
    return not code or "." in code or value % 1 == 0 or abs(value) > 100


def without_rows(formula):
    return re.sub(r"\d", "", unescape(formula))


def order(column):
    """Returns 1 for A, and 27 for AA."""
    return reduce(lambda number, letter: 26 * number + ord(letter) - 64, column, 0)


def with_result(formula, result):
    kind, value = result or (None, None)
    return kind, formula + (f"<v>{escape(value)}</v>" if result else "")


def new_content(value, is_text, result):
    # With = in front, digits are a number in any cell.
    number = value.removeprefix("=")
    if NUMBER.fullmatch(number) and not is_text:
        return None, f"<v>{number}</v>"
    if value.startswith("="):
        return with_result(f"<f>{escape(value[1:])}</f>", result)
    return "inlineStr", f'<is><t xml:space="preserve">{escape(value)}</t></is>'


if __name__ == "__main__":
    if len(sys.argv) < 4:
        sys.exit(__doc__)
    main(*sys.argv[1:])
