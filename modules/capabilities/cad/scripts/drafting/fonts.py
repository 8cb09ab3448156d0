"""Makes Chinese visible in pictures on any machine with a suitable font, whatever font a drawing names."""

from ezdxf.fonts import fonts
from fontTools.ttLib import TTCollection

# Fonts that are clear at small sizes come first. The groups are for Windows, macOS and Linux.
CHINESE_FONTS = [
    "msyh.ttc",
    "simhei.ttf",
    "Deng.ttf",
    "simsun.ttc",
    "PingFang.ttc",
    "Hiragino Sans GB.ttc",
    "STHeiti Light.ttc",
    "STHeiti Medium.ttc",
    "Songti.ttc",
    "NotoSansCJK-Regular.ttc",
    "NotoSansCJKsc-Regular.otf",
    "NotoSansSC-Regular.otf",
    "NotoSansSC-Regular.ttf",
    "SourceHanSansSC-Regular.otf",
    "SourceHanSansCN-Regular.otf",
    "wqy-microhei.ttc",
    "wqy-zenhei.ttc",
    "DroidSansFallbackFull.ttf",
    "DroidSansFallback.ttf",
    "NotoSerifCJK-Regular.ttc",
    "uming.ttc",
]
SAMPLE = "\u4e2d"


class FontCabinet:
    """Creates fonts for the library. If a font lacks a character, the whole text is set in a Chinese font instead."""

    def __init__(self):
        self.make_plain = fonts.make_font
        self.chinese_name = None
        self.has_searched = False
        self.lacks_characters = False

    def install(self):
        """Replaces the function that the library's painters call, because there is no other way to provide fonts."""
        fonts.make_font = self.make
        return self

    def make(self, name, cap_height, width_factor=1.0):
        own = self.make_plain(name, cap_height, width_factor)
        if own.font_render_type != fonts.FontRenderType.OUTLINE:
            # The line fonts of CAD programs contain no Chinese, and letters of both kinds can't be mixed.
            own = self.make_plain(fonts.font_manager.fallback_font_name(), cap_height, width_factor)
        return CompleteFont(self, own, cap_height, width_factor)

    def make_chinese(self, cap_height, width_factor):
        if not self.has_searched:
            self.has_searched = True
            self.chinese_name = find_chinese_font(self.make_plain)
        return self.chinese_name and self.make_plain(self.chinese_name, cap_height, width_factor)


class CompleteFont(fonts.AbstractFont):
    font_render_type = fonts.FontRenderType.OUTLINE

    def __init__(self, cabinet, own, cap_height, width_factor):
        super().__init__(own.measurements)
        self.cabinet = cabinet
        self.own = own
        self.size = cap_height, width_factor
        self.chinese = None

    def font_for(self, text):
        if not lacks(self.own, text):
            return self.own
        self.chinese = self.chinese or self.cabinet.make_chinese(*self.size)
        if not self.chinese or lacks(self.chinese, text):
            self.cabinet.lacks_characters = True
        return self.chinese or self.own

    def text_width(self, text):
        return self.font_for(text).text_width(text)

    def text_width_ex(self, text, cap_height, width_factor=1.0):
        return self.font_for(text).text_width_ex(text, cap_height, width_factor)

    def space_width(self):
        return self.own.space_width()

    def text_path(self, text):
        return self.font_for(text).text_path(text)

    def text_path_ex(self, text, cap_height, width_factor=1.0):
        return self.font_for(text).text_path_ex(text, cap_height, width_factor)

    def text_glyph_paths(self, text, cap_height, width_factor=1.0):
        return self.font_for(text).text_glyph_paths(text, cap_height, width_factor)


def lacks(font, text):
    characters = getattr(font.glyph_cache, "cmap", None) if hasattr(font, "glyph_cache") else None
    return characters is not None and any(ord(letter) not in characters for letter in text if letter.isprintable())


def find_chinese_font(make_font):
    manager = fonts.font_manager
    for name in CHINESE_FONTS:
        if manager.has_font(name):
            manager.get_ttf_font(name, simplified_face(name))  # From now on, the manager knows it by this name.
            if not lacks(make_font(name, 1.0), SAMPLE):
                return name
    return None


def simplified_face(name):
    """Finds the font in a collection that uses the characters of mainland China."""
    if not name.endswith(".ttc"):
        return 0
    path = fonts.font_manager._font_cache.get(name, name).file_path
    with TTCollection(path, lazy=True) as collection:
        families = [font["name"].getDebugName(1) or "" for font in collection]
    return next((index for index, family in enumerate(families) if " SC" in family or " GB" in family), 0)
