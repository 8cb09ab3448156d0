"""Sets up new layers as a road draughtsman would, judging by the words in their names."""

import re
from dataclasses import dataclass
from typing import Optional

# Dashes and gaps in the metric standard lengths, drawn at half size for millimetres on a sheet of 1:500.
LINE_TYPES = {
    "DASHED": ("Dashed __ __ __ __", [19.05, 12.7, -6.35]),
    "CENTER": ("Center ____ _ ____ _", [50.8, 31.75, -6.35, 6.35, -6.35]),
}
LINE_TYPE_SCALE = 0.5
# The first is for the content of blocks, and the second is never printed.
SPECIAL_LAYERS = frozenset(["0", "defpoints"])
LABEL_STYLE = "LABEL"
LABEL_FONT = "simhei.ttf"


@dataclass(frozen=True)
class LayerStyle:
    color: int
    weight: int = 25  # In hundredths of a millimetre.
    line_type: str = "Continuous"
    fill: Optional[tuple] = None  # The colour with which areas are filled. By default, this is the layer's own.


KNOWN_LAYERS = [
    (r"标注|注记|文字|名称|label|text|anno|name|dimension|\bdim", LayerStyle(7, 18)),
    (r"停止线|stop.?line", LayerStyle(1, 50)),
    (r"中心线|中线|轴线|center|centre|\baxis", LayerStyle(1, 18, "CENTER")),
    (r"车道线|分道线|分界线|^lanes?$|(?:^|[^a-z])lane.?(line|mark|divid|separat)", LayerStyle(8, 25, "DASHED")),
    (r"标线|斑马|人行横道|箭头|导流|marking|crosswalk|zebra|arrow", LayerStyle(7, 25)),
    (r"路缘|边线|红线|边界|kerb|curb|edge|boundary|border", LayerStyle(7, 35)),
    (r"信号|标志|signal|traffic.?light|\bsigns?\b", LayerStyle(1, 35)),
    (r"检测|监控|detector|camera|sensor", LayerStyle(210, 30)),
    (r"公交|站点|车站|\bbus|stop|station", LayerStyle(30, 35)),
    (r"地铁|轨道|铁路|metro|subway|rail|tram", LayerStyle(200, 50)),
    (r"非机动|自行车|骑行|cycl|bike", LayerStyle(150, 30)),
    (r"人行|步行|sidewalk|footway|pedestrian|walk", LayerStyle(34, 25, fill=(205, 186, 160))),
    (r"绿|树|公园|green|park\b|(?<![a-z])tree|grass|vegetation", LayerStyle(94, 18, fill=(143, 188, 130))),
    (r"水|河|湖|water|river|lake", LayerStyle(150, 18, fill=(125, 175, 215))),
    (r"建筑|房屋|building|house", LayerStyle(8, 25, fill=(170, 170, 165))),
    (r"主干|快速|高速|arterial|primary|trunk|motorway|highway|expressway", LayerStyle(30, 50)),
    (r"次干|secondary|collector", LayerStyle(40, 35)),
    (r"支路|tertiary|residential|service", LayerStyle(8, 25)),
    (r"道路|路网|路面|街|road|street|carriageway|network", LayerStyle(7, 35, fill=(160, 163, 168))),
]
OTHER_LAYERS = [LayerStyle(color, 25) for color in (5, 30, 94, 200, 150, 34, 130, 240, 54, 170)]


def style_for(name, taken=0):
    """`taken` is the number of unknown layers so far, so that each gets a different colour."""
    known = (style for words, style in KNOWN_LAYERS if re.search(words, name, re.IGNORECASE))
    return next(known, OTHER_LAYERS[taken % len(OTHER_LAYERS)])


def ensure_layer(document, name, former="0"):
    """Returns whether the layer had to be created. It looks like the former one, but is never hidden."""
    if name in document.layers:
        return False
    if former in document.layers and former.lower() not in SPECIAL_LAYERS:
        layer = document.layers.duplicate_entry(former, name)
        layer.on()
        layer.thaw()
        return True
    style = style_for(name, len(document.layers))
    # A drawing without this line type has dashes of another scale.
    line_type = style.line_type if style.line_type in document.linetypes else "Continuous"
    layer = document.layers.add(name, color=style.color, linetype=line_type)
    if document.dxfversion != "AC1009":
        layer.dxf.lineweight = style.weight
    return True


def add_line_types(document):
    for name, (description, pattern) in LINE_TYPES.items():
        document.linetypes.add(name, pattern, description=description)
    document.header["$LTSCALE"] = LINE_TYPE_SCALE


def label_style(document):
    """Returns a text style with a font that has Chinese characters on machines where drawings are usually opened."""
    if LABEL_STYLE not in document.styles:
        style = document.styles.add(LABEL_STYLE, font=LABEL_FONT)
        style.set_extended_font_data(family="SimHei")
    return LABEL_STYLE
