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
import sys
import zipfile
from collections import defaultdict
from html import unescape
from itertools import product
from pathlib import Path
from xml.etree import ElementTree

# The folder belongs to the application, so nothing may be left there.
sys.dont_write_bytecode = True
# Python may be set not to look here by itself.
sys.path.append(str(Path(__file__).parent))
from affected_formulas import CORNER, affected_formulas, letters, order
from cell_looks import LONG_ID, POINT_OR_MINUS, Book, looks_in, style_of, with_widths
from formula_results import calculated, formulas_in, is_same, results_in, tables_in, write
from workbook_cells import (
    ARRAY,
    FORMULA,
    ROWS,
    Cell,
    cells_in,
    is_filled,
    parts_of,
    sheets_of,
    with_cells,
    with_merged,
    with_size,
)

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
# Numbers, days, times and shares, however people write them.
WRITTEN_NUMBER = re.compile(r"[-\d.,:/% ]*\d[-\d.,:/% ]*")
# Of the cells that share a formula, the first one has its text, and names all of them.
SHARED_FORMULA = re.compile(r'<f\b(?=[^>]*\bt="shared")(?=([^>]*\bref=)?)[^>]*\bsi="(\d+)"')
# How the names of a table's columns write line breaks.
CHARACTER = re.compile("_x([0-9A-Fa-f]{4})_")
CHART_CELLS = re.compile(r"[>(,]('(?:[^']|'')+'|[^'!<>(,]+)!\$?([A-Z]+)\$?(\d+):\$?([A-Z]+)\$?(\d+)")


def main(source, target, *changes):
    if Path(target).exists():
        sys.exit(f"{target} exists already. Choose another name.")
    ending = Path(source).suffix
    # Others say nothing about the file: some systems call their .xlsx files .xls.
    if ending.lower() in {".xlsx", ".xlsm", ".xltx", ".xltm"} - {Path(target).suffix.lower()}:
        sys.exit(f"Choose a name that ends with {ending} like the original's. Excel wouldn't open the file otherwise.")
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
    with zipfile.ZipFile(source) as package:
        if any("/pivotTables/" in name for name in package.namelist()):
            print(
                "Pivot tables keep their old values until they are refreshed in Excel, and then show new rows only "
                "if their data source includes them. Tell the user, unless they show other data."
            )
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
            versions = {column for column in versions if not book.has_numbers(there, column, columns.get(column))}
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
                before = f"<v>{book.held_by(own)[1]}</v>"
                if value is not None and (content != before or 't="b"' in own.attributes + attributes):
                    changed.add((sheet, name, row))
                is_text = "inlineStr" in attributes and value and WRITTEN_NUMBER.fullmatch(value)
                if is_text and not (LONG_ID.fullmatch(value) or WRITTEN_NUMBER.fullmatch(book.held_by(look)[0])):
                    texts[sheet, name, row] = value
            # Days would read ##### in narrow columns of counts.
            taken = [(at[1], of) for at, of in looks.items() if at[1] in cells.get(at[0], {})]
            days = {(column, of[1]) for column, of in taken if book.shows_time(there[of[0]].get(of[1], Cell()))}
            xml = with_merged(with_widths(xml, columns, days, there), sorted(new))
            parts[place] = with_cells(with_size(xml, cells), there, cells)
    return parts, texts, changed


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


if __name__ == "__main__":
    if len(sys.argv) < 4:
        sys.exit(__doc__)
    main(*sys.argv[1:])
