"""Reads, calculates and writes the results of a workbook's formulas."""

import re
import subprocess
import tempfile
import zipfile
from html import unescape
from math import isclose
from pathlib import Path
from xml.etree import ElementTree
from xml.sax.saxutils import escape

from workbook_cells import ARRAY, CELL, FORMULA, NUMBER, TYPE, is_filled, parts_of, sheets_of

# Asks programs to calculate all formulas when they open the file.
CALCULATION = re.compile(r'<calcPr\b[^>]*\bfullCalcOnLoad="(?:1|true)"')
TODAY = re.compile(r"<f[^>]*>TODAY\(\)</f><v>(\d+)</v>")
VALUE = re.compile(r"<v\b[^>]*?(?:/>|>(.*?)</v>)", re.S)
# Charts store the values that they show. Without these, they read them from the cells, unless somebody has typed them.
CHART_VALUES = re.compile(r'(<c:f>(?!"|&quot;)[^<\[]*</c:f>)\s*<c:(num|str)Cache>.*?</c:\2Cache>', re.S)
# The order in which formulas are calculated names each of them. It is made anew if it is missing.
CALCULATION_ORDER = re.compile(r"<(Override|Relationship)\b[^>]*calcChain[^>]*>(?:\s*</\1>)?")


def results_in(file, original=None):
    """Returns the type and the text of what each formula has calculated, or nothing in their place."""
    # The office suite renames some sheets, such as "sheet1", but keeps their order.
    names = dict(zip(sheets_of(file).values(), sheets_of(original or file).values()))
    with zipfile.ZipFile(file) as package:
        # Scripts write 0 as the result of each formula then.
        is_open = CALCULATION.search(package.read("xl/workbook.xml").decode())
    results = {(names.get(sheet), *cell): result_in(*formula) for (sheet, *cell), formula in formulas_in(file).items()}
    return {cell: None if is_open and result == ("", "0") else result for cell, result in results.items()}


def result_in(attributes, content):
    kind, value = TYPE.search(attributes), VALUE.search(content)
    kind, text = kind[1] if kind else "", value and unescape(value[1] or "")
    # An empty text is a result, as in IF(A1="","",A1). The office suite's numbers of shared texts mean nothing here.
    return (kind, text) if (text or (value and kind == "str")) and kind != "s" else None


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


def last_day(source):
    """Returns the day on which the file's formulas were calculated, if one of them says it."""
    with zipfile.ZipFile(source) as package:
        found = (TODAY.search(package.read(place).decode()) for place in sheets_of(source))
        return next((day[1] for day in found if day), "TODAY()")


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
