"""Finds out how the texts of a drawing are encoded. Files before version AC1021 name their code page, but programs spell
it in many ways, leave it out, or write UTF-8 all the same. The canvas decides in the same way, in `text-encoding.ts`."""

import re

from ezdxf.tools.codepage import is_supported_encoding

UNICODE = "utf-8"
WESTERN = "cp1252"
FIRST_UNICODE_VERSION = b"AC1021"
# By what the name contains. An expression's group completes the encoding.
ENCODINGS = [
    (rb"936|GB", "gbk"),
    (rb"950|BIG", "cp950"),
    (rb"949|5601|KR", "cp949"),
    (rb"932|JIS", "cp932"),
    (rb"8859\D*([1-9])", "iso8859_"),
    (rb"437", "cp850"),  # Its letters are the same, and it has more of them.
    (rb"(125[0-8]|874|85[02578]|86[0-69])", "cp"),
    (rb"MAC", "mac_roman"),
]
# The Chinese letter for roads, which is also a dot in UTF-8. It may be the only one, as in "K1路".
ROAD = "路".encode("gbk")
# The library of a script writes letters that the code page lacks, such as "²", as "\\xb2", which no program reads.
NUMBERED_LETTER = re.compile(rb"\\x([a-f][0-9a-f])")
NUMBERED_LINE = re.compile(rb"^.*" + NUMBERED_LETTER.pattern + rb".*", re.MULTILINE)


def text_encodings(content, head):
    """Returns the encoding of the texts, and the one in which the library can save them for other programs."""
    named = named_encoding(head)
    saved = named if named and is_supported_encoding(named) else None
    version = re.search(rb"\$ACADVER\s+1\s+(AC\d+)", head)
    if (version and version[1] >= FIRST_UNICODE_VERSION) or is_unicode(content, named):
        return UNICODE, saved or WESTERN
    written = named or guessed_encoding(content)
    return written, saved or (written if is_supported_encoding(written) else WESTERN)


def unified(content, former, own):
    """Encodes a file as UTF-8 that a script has saved. The library keeps the bytes of texts that it can't read, but adds
    others in an encoding of its own."""

    def decoded(line):
        try:
            return line.decode(former)
        except UnicodeDecodeError:
            return line.decode(own, "surrogateescape")

    lines = content.split(b"\n")
    return b"\n".join(line if line.isascii() else decoded(line).encode(UNICODE, "replace") for line in lines)


def numbered_lines(content):
    """Returns the lines that seem to have such letters, but may mean what they say, as a path does."""
    return {line[0].rstrip() for line in NUMBERED_LINE.finditer(content)}


def readable(content, encoding, former_lines):
    """Writes the letters in the new lines of a script's file as every program reads them."""

    def mended(letter):
        is_lacking = not chr(int(letter[1], 16)).encode(encoding, "ignore")
        return b"\\U+00" + letter[1] if is_lacking else letter[0]

    def mended_line(line):
        return line[0] if line[0].rstrip() in former_lines else NUMBERED_LETTER.sub(mended, line[0])

    return NUMBERED_LINE.sub(mended_line, content)


def named_encoding(head):
    name = re.search(rb"\$DWGCODEPAGE\s+3\s+(\S+)", head)
    for pattern, encoding in ENCODINGS if name else ():
        if found := re.search(pattern, name[1].upper()):
            return encoding + "".join(group.decode() for group in found.groups())
    return None


def is_unicode(content, named):
    if content.isascii():
        return True
    try:
        content.decode(UNICODE)
    except UnicodeDecodeError:
        return False
    return named != "gbk" or not content.replace(ROAD, b"").isascii()


def guessed_encoding(content):
    words = re.findall(rb"[\x80-\xff]+", content)
    if any(len(word) == 1 for word in words) and all(len(word) < 3 for word in words):
        return WESTERN
    letters = set(re.findall(rb"[\x80-\xff][\x40-\xff]", content))
    # Only traditional Chinese often has a plain second byte.
    if sum(letter[1] < 0x80 for letter in letters) > len(letters) / 8:
        return "cp950"
    # Simplified Chinese goes on where Korean ends.
    return "cp949" if len(letters) >= 10 and sum(letter[0] > 0xC8 for letter in letters) < len(letters) / 20 else "gbk"
