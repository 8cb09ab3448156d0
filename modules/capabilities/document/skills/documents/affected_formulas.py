"""Finds the formulas of a workbook whose results depend on changed cells."""

import re
from collections import defaultdict
from functools import cache, reduce
from html import unescape
from itertools import product

ROWS, COLUMNS = 2**20, 2**14
SHARED = re.compile(r'<f\b[^>]*\bsi="(\d+)"')
TEXT = re.compile(r"<f\b[^>]*>([^<]*)")
# The other sheet or workbook to which a piece of a formula refers.
SHEET = r"(?:('(?:[^']|'')*'|(?:\[\d+])?[\w.]*)!)?"
CELL = r"\$?[A-Z]{1,3}\$?\d{1,7}"
AREA = rf"({CELL}(?::{CELL})?|\$?[A-Z]{{1,3}}:\$?[A-Z]{{1,3}}|\$?\d{{1,7}}:\$?\d{{1,7}})(?![\w.(!])"
TABLE = r"([\w.\\?]+)(\[(?:'.|[^]['])*(?:\[(?:'.|[^]['])*](?:'.|[^]['])*)*])"
FUNCTION = r"(?!(?:INDIRECT|OFFSET)\()[\w.]+\("
CONSTANT = r"(?:TRUE|FALSE|[\d.]+(?:E[-+]?\d+)?)(?![\w.\\?])|#[A-Z\d/]+[!?]?"
# Whatever else may refer to cells, such as names, and ranges between anything but two cells.
OTHER = r"([\w.\\?]+|'(?:[^']|'')*'?|:)"
PIECE = re.compile(rf'"[^"]*"?|{SHEET}(?:{AREA}|{TABLE}|{FUNCTION}|{CONSTANT}|{OTHER})')
CORNER = re.compile(r"([A-Z]+)(\d+)")
END = re.compile(r"(\$?[A-Z]+)?(\$?\d+)?")


def affected_formulas(formulas, changed, tables):
    """Returns the changed cells, and all that are calculated from them or from what can't be told.

    Cells are given as ("Counts", "B", 3), formulas as the attributes and the content of their cells, and tables as
    ("Counts", "A1:C9") by their names.
    """
    # Sheets are divided into blocks of 1, 2, 4, 8 … rows and columns. Even large areas consist of few of them.
    readers, sizes = defaultdict(list), defaultdict(set)
    tables = {name.upper(): table for name, table in tables.items()}
    affected, waiting, shared = set(changed), list(changed), {}
    for cell, (_, content) in formulas.items():
        areas = areas_read(cell, content, shared, tables)
        if areas is None:
            affected.add(cell)
            waiting.append(cell)
        for sheet, rows, columns in areas or ():
            for (height, row), (width, column) in product(blocks(*rows), blocks(*columns)):
                sizes[sheet].add((height, width))
                readers[sheet, height, row, width, column].append(cell)
    while waiting:
        name, letters, number = waiting.pop()
        sheet, row, column = name.upper(), number - 1, order(letters) - 1
        for height, width in sizes[sheet]:
            new = readers.pop((sheet, height, row >> height, width, column >> width), ())
            waiting += [cell for cell in new if cell not in affected]
            affected.update(new)
    return affected


def areas_read(cell, content, shared, tables):
    """Returns the sheet, rows and columns of each area that a formula reads, or nothing if that can't be told."""
    sheet, column, row = cell
    text, group = TEXT.search(content), SHARED.search(content)
    if not text or 't="array"' in text[0]:
        return None
    references, down, right = None, 0, 0
    if text[1]:
        references = references_in(unescape(text[1]).upper().replace("[0]", ""), row, tables)
    if group and text[1]:
        # Of the cells that share a formula, only the first one has its text.
        shared[sheet, group[1]] = references, row, order(column)
    elif group and (sheet, group[1]) in shared:
        references, first_row, first_column = shared[sheet, group[1]]
        down, right = row - first_row, order(column) - first_column
    if references is None:
        return None
    areas = []
    for place, area in references:
        columns, rows = zip(*(END.fullmatch(end).groups() for end in area.split(":")))
        areas.append((place or sheet.upper(), lines(rows, down, ROWS), lines(columns, right, COLUMNS)))
    return areas


def references_in(text, row, tables):
    """Returns the sheet, if one is named, and the area of each reference, or nothing if one of them can't be told."""
    references = []
    for sheet, area, table, columns, other in PIECE.findall(text):
        if "[" in sheet:
            # Another workbook.
            continue
        if other or ":" in sheet or (table and table not in tables):
            return None
        if sheet.startswith("'"):
            sheet = sheet[1:-1].replace("''", "'")
        if table:
            sheet, corners = tables[table][0].upper(), CORNER.findall(tables[table][1])
            is_row = "[#THIS ROW]" in columns
            area = ":".join(f"${letters}{row}" if is_row else f"${letters}${number}" for letters, number in corners)
        if area:
            references.append((sheet, area))
    return references


def lines(ends, moved, count):
    """Returns the first and the last row or column of an area, counted from 0. Those without ends have all."""
    numbers = []
    for end in filter(None, ends):
        line = end.lstrip("$")
        numbers.append((int(line) if line.isdecimal() else order(line)) - 1 + (0 if end[0] == "$" else moved))
    return (min(numbers), max(numbers)) if numbers else (0, count - 1)


def blocks(first, last):
    """Returns blocks that make up these lines. Block 5 of size 3 has the eight lines from 40 on."""
    size, found = 0, []
    while first <= last:
        if first % 2:
            found.append((size, first))
            first += 1
        if last % 2 == 0:
            found.append((size, last))
            last -= 1
        first, last, size = first // 2, last // 2, size + 1
    return found


@cache
def order(column):
    """Returns 1 for A, and 27 for AA."""
    return reduce(lambda number, letter: 26 * number + ord(letter) - 64, column, 0)
