"""Finds the formulas of a workbook whose results depend on changed cells."""

import re
from collections import defaultdict
from functools import cache, reduce
from html import unescape
from itertools import product

ROWS, COLUMNS = 2**20, 2**14
SHARED = re.compile(r'<f\b[^>]*\bsi="(\d+)"')
TEXT = re.compile(r"<f\b[^>]*>([^<]*)")
# What names consist of. LibreOffice writes sheets such as Q1·2026 without quotes.
WORD = r"""[^\s"'!#$%&()*+,\-/:;<=>@[\]^{}]"""
# The other sheet or workbook to which a piece of a formula refers.
SHEET = rf"(?:('(?:[^']|'')*'|(?:\[\d+])?{WORD}*)!)?"
# Names may look like cells beyond the last ones, such as YTD2025.
COLUMN = r"\$?(?:[A-Z]{1,2}|[A-W][A-Z]{2}|X[A-E][A-Z]|XF[A-D])"
ROW = r"\$?(?:[1-9]\d{0,5}|10\d{5})"
AREA = rf"({COLUMN}{ROW}(?::{COLUMN}{ROW})?|{COLUMN}:{COLUMN}|{ROW}:{ROW})(?!{WORD}|[(!])"
TABLE = rf"({WORD}*)(\[(?:'.|[^]['])*(?:\[(?:'.|[^]['])*](?:'.|[^]['])*)*])"
FUNCTION = rf"(?!(?:INDIRECT|OFFSET)\(){WORD}+\("
CONSTANT = rf"(?:TRUE|FALSE|[\d.]+(?:E[-+]?\d+)?)(?!{WORD})|#[A-Z\d/]+[!?]?"
# Whatever else may refer to cells, such as names, and ranges between anything but two cells.
OTHER = rf"({WORD}+|'(?:[^']|'')*'?|:)"
PIECE = re.compile(rf'"[^"]*"?|{SHEET}(?:{AREA}(?=\s*(\)?))|{TABLE}|{FUNCTION}|{CONSTANT}|{OTHER})')
# The columns that a reference to a table names, but not [#This Row] and the like.
NAME = re.compile(r"\[((?:'.|[^]['#])(?:'.|[^]['])*)]")
CORNER = re.compile(r"([A-Z]+)(\d+)")
END = re.compile(r"(\$?[A-Z]+)?(\$?\d+)?")


def affected_formulas(formulas, changed, tables):
    """Returns the changed cells, and all that are calculated from them or from what can't be told.

    Cells are given as ("Counts", "B", 3), formulas as the attributes and the content of their cells, and tables as
    ("Counts", "A1:B9", ["Day", "Cars"]) by their names.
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
        sheet, column, row = waiting.pop()
        sheet, column, row = sheet.upper(), order(column) - 1, row - 1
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
        references = references_in(unescape(text[1]).upper(), row, tables)
    if group and text[1]:
        # Of the cells that share a formula, only the first one has its text.
        shared[sheet, group[1]] = references, row, order(column)
    elif group and (sheet, group[1]) in shared:
        references, first_row, first_column = shared[sheet, group[1]]
        down, right = row - first_row, order(column) - first_column
    if references is None:
        return None
    areas = []
    for place, area, is_extended in references:
        columns, rows = zip(*(END.fullmatch(end).groups() for end in area.split(":")))
        rows, columns = lines(rows, down, ROWS), lines(columns, right, COLUMNS)
        if is_extended and areas:
            height, width = (max(area[side][1] - area[side][0] for area in areas) for side in (1, 2))
            rows = rows[0], max(rows[1], rows[0] + height)
            columns = columns[0], max(columns[1], columns[0] + width)
        areas.append((place or sheet.upper(), rows, columns))
    return areas


def references_in(text, row, tables):
    """Returns the references of a formula, or nothing if one of them can't be told.

    Each has its sheet, if one is named, its area, and whether it is extended to the size of those before it:
    SUMIF(A2:A9,"North",B2) adds up as many cells as it compares.
    """
    references, extends = [], "SUMIF(" in text or "AVERAGEIF(" in text
    for sheet, area, end, table, columns, other in PIECE.findall(text):
        if sheet.startswith("'"):
            sheet = sheet[1:-1].replace("''", "'")
        # Workbook 0 is this one.
        sheet = sheet.removeprefix("[0]")
        if "[" in sheet:
            continue
        if other or ":" in sheet or (columns and table not in tables):
            return None
        if table:
            sheet, area = tables[table][0], area_in_table(*tables[table][1:], columns, row)
        if area:
            references.append((sheet.upper(), area, extends and end))
    return references


def area_in_table(place, headings, columns, row):
    """Returns the area that Counts[Cars] or Counts[[#This Row],[Cars]] means in this row, and in doubt all cells."""
    (left, top), (right, bottom) = CORNER.findall(place)[0], CORNER.findall(place)[-1]
    named = [re.sub("'(.)", r"\1", name) for name in NAME.findall(columns)]
    found = [order(left) + headings.index(name) for name in named if name in headings]
    if found and len(found) == len(named):
        left, right = letters(min(found)), letters(max(found))
    if "[#THIS ROW]" in columns:
        return f"${left}{row}:${right}{row}"
    return f"${left}${top}:${right}${bottom}"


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


def letters(number):
    """Returns A for 1, and AA for 27."""
    return letters((number - 1) // 26) + chr((number - 1) % 26 + 65) if number else ""
