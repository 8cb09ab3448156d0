"""Finds out how cells look, and how they show what they hold."""

import re
from collections import defaultdict
from datetime import datetime, timedelta
from decimal import Decimal
from xml.etree import ElementTree

from workbook_cells import FORMULA, NUMBER, TYPE, Cell, new_content

# Excel keeps 15 digits of a number.
LONG_ID = re.compile(r"\d{16,}")
POINT_OR_MINUS = re.compile(r"-?\d+\.\d+|-\d+")
SHARE = re.compile(r"-?\d+(\.\d+)?%")
DAY = re.compile(r"\d{4}-\d\d-\d\d([ T]\d\d:\d\d(:\d\d)?)?")
TIME = re.compile(r"(\d+):([0-5]\d)(?::([0-5]\d))?")
COLUMN = re.compile(r'<col\b(?=[^>]*\bmin="(\d+)")(?=[^>]*\bmax="(\d+)")([^>]*?)/?>')
WIDTH = re.compile(r'\swidth="([\d.]+)"')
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


def style_of(cell):
    style = STYLE.search(cell.attributes)
    return int(style[1]) if style else 0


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

    def has_numbers(self, there, *columns):
        """Returns whether columns have formulas, or at least as many numbers as texts such as 1.9."""
        cells = [row[column] for row in there.values() for column in columns if column in row]
        held = [self.held_by(cell) for cell in cells]
        numbers = sum(bool(number) for _, number in held)
        versions = sum(bool(POINT_OR_MINUS.fullmatch(text)) for text, _ in held)
        return numbers >= max(versions, 1) or any(FORMULA.search(cell.content) for cell in cells)

    def changed_cell(self, value, look, own, may_be_version):
        """Returns the attributes and the content of a cell, which stays empty without a value."""
        style = style_of(look)
        attributes, content = "", ""
        if value is not None:
            text, number = self.held_by(look)[0], self.held_by(own)[1]
            is_text = value.isdecimal() and (text.isdecimal() or (re.match("0.", value) and not number))
            is_text = is_text or (may_be_version and all(map(POINT_OR_MINUS.fullmatch, [value, text])))
            is_text = is_text or LONG_ID.fullmatch(value)
            # With = in front, digits are a number in any cell.
            typed = not is_text and NUMBER.fullmatch(value.removeprefix("="))
            attributes, content = new_content(value, typed[0] if typed else self.read(value, look))
            if 't="b"' in look.attributes and value.upper() in ("TRUE", "FALSE"):
                attributes, content = ' t="b"', f"<v>{int(value.upper() == 'TRUE')}</v>"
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
