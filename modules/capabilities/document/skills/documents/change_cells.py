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
            if kind == "table"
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
                    kind, text = TYPE.search(before + after), re.sub(r"(?s)<f\b.*?</f>|<[^>]*>", "", content)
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
        for entry in package.infolist():
            content, name = package.read(entry), entry.filename
            if name in sheets:
                own = {cell[1:]: value for cell, value in wanted.items() if cell[0] == sheets[name]}
                found = {cell[1:]: result for cell, result in results.items() if cell[0] == sheets[name]}
                content = changed(content.decode(), own, found).replace("TODAY()", today).encode()
            elif name == "xl/workbook.xml":
                content = re.sub(rb"<calcPr\b(?![^>]*fullCalcOnLoad)", b'<calcPr fullCalcOnLoad="1"', content)
            elif name.startswith("xl/charts/chart"):
                content = CHART_VALUES.sub(r"\1", content.decode()).encode()
            elif name in ("[Content_Types].xml", "xl/_rels/workbook.xml.rels"):
                content = CALCULATION_ORDER.sub("", content.decode()).encode()
            if name != "xl/calcChain.xml":
                copy.writestr(entry, content)


def changed(xml, wanted, results):
    """Returns the sheet with the wanted cells, and with these results in place of those that its formulas had."""
    if re.search(r'<f\b[^>]*t="dataTable"', xml):
        sys.exit("This workbook has a what-if table. Change it in a spreadsheet program.")
    if re.search(r"<\w+:sheetData|<row\b(?![^>]*\br=)|<c(?![^>]*\br=)[\s>]", xml):
        sys.exit("This file is written in an unusual way. Change it in a spreadsheet program.")
    missing, arrays = dict(wanted), ARRAY.findall(xml)

    def cell(match):
        before, column, row, after, content = match.groups()
        place, content = (column, int(row)), content or ""
        if place in wanted:
            if re.search(r'<f\b[^>]*t="shared"[^>]*ref=', content) or is_filled(arrays, column, row):
                sys.exit(f"Other cells share the formula of {column}{row}. Change it in a spreadsheet program.")
            kind, inner = new_content(*missing.pop(place), results.get(place))
        elif FORMULA.search(content) or is_filled(arrays, column, row):
            kind, inner = with_result(VALUE.sub("", content), results.get(place))
        else:
            return match[0]
        kind = f' t="{kind}"' if kind else ""
        return f'<c{TYPE.sub("", before)}r="{column}{row}"{TYPE.sub("", after)}{kind}>{inner}</c>'

    xml = CELL.sub(cell, xml)
    for (column, row), value in missing.items():
        xml = inserted(xml, column, row, new_content(*value, results.get((column, row))))
    return xml


def inserted(xml, column, row, new):
    """Returns the sheet with one more cell, in the order in which programs expect them."""
    kind, inner = new
    cell = f'<c r="{column}{row}"' + (f' t="{kind}"' if kind else "") + f">{inner}</c>"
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
