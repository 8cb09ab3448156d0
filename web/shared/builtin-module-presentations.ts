/*
 * Maps module ids to ready-made presentations in Chinese and English. The whole map is built once,
 * when this module is first imported, by passing two lists of words and the ids of assets through
 * makeBuiltinPresentation. Both helpers stand below the map and are called before their lines are
 * reached, which works because function declarations are hoisted; as arrow functions in constants
 * they would throw on import.
 */
import type { ModulePresentation } from '../../contracts/module.ts';

/**
 * The position decides the meaning: first the name, then the description, and whatever follows is
 * a feature. The transit network has five English strings, so it gets three features. Both
 * languages share this type, so the compiler can't notice if the Chinese and the English list are
 * swapped.
 */
type Words = readonly [name: string, description: string, ...features: string[]];

/** Texts for modules from before manifests had descriptions. People still install them. */
export const BUILTIN_MODULE_PRESENTATIONS: ReadonlyMap<string, ModulePresentation> = new Map([
  [
    'com.orbanquel.data.road-network',
    makeBuiltinPresentation(
      ['城市路网', '带等级、车道数和限速的道路中心线，供空间分析与地图使用。', '道路等级与车道', '路口拓扑'],
      [
        'City road network',
        'Road centre lines with class, lanes and speed limits, for spatial analysis and maps.',
        'Road classes and lanes',
        'Junction topology',
      ],
      ['data:road-network'],
    ),
  ],
  [
    'com.orbanquel.data.detector-flow',
    makeBuiltinPresentation(
      ['检测器流量', '路段检测器的流量、速度与占有率时间序列。', '流量、速度、占有率', '按时段汇总'],
      [
        'Detector flows',
        'Time series of volume, speed and occupancy from road detectors.',
        'Volume, speed and occupancy',
        'Totals by period',
      ],
      ['data:detector-flow'],
    ),
  ],
  [
    'com.orbanquel.data.transit-network',
    makeBuiltinPresentation(
      ['公共交通线网', '公交与轨道的线路、站点和班次。', '线路走向与站点', '发车间隔', '换乘关系'],
      [
        'Public transport network',
        'Lines, stops and timetables of buses and urban rail.',
        'Routes and stops',
        'Headways',
        'Transfers',
      ],
      ['data:transit-network'],
    ),
  ],
  [
    'com.orbanquel.data.signal-timing',
    makeBuiltinPresentation(
      ['信号配时', '路口信号的相位、周期与绿信比方案。', '相位与周期', '分时段方案'],
      [
        'Signal timing',
        'Phases, cycles and green splits of signalised junctions.',
        'Phases and cycles',
        'Plans by time of day',
      ],
      ['data:signal-timing'],
    ),
  ],
  [
    'com.orbanquel.data.land-use',
    makeBuiltinPresentation(
      ['用地与人口', '交通小区的用地性质、人口与岗位。', '用地性质', '人口与岗位密度'],
      [
        'Land use and population',
        'Land use, residents and jobs of each traffic zone.',
        'Land use classes',
        'Density of residents and jobs',
      ],
      ['data:land-use'],
    ),
  ],
  [
    'com.orbanquel.data.travel-survey',
    makeBuiltinPresentation(
      ['居民出行调查', '抽样调查得到的出行目的、方式与起讫点。', '出行方式结构', '起讫点矩阵'],
      [
        'Travel survey',
        'Purposes, modes, origins and destinations of trips from a sample survey.',
        'Mode shares',
        'Origin-destination matrix',
      ],
      ['data:travel-survey'],
    ),
  ],
  [
    'com.orbanquel.knowledge.traffic-standards',
    makeBuiltinPresentation(
      ['交通规范知识库', '道路、信号与公共交通规范的条文，可在回答中引用。', '按条文检索', '引用到条款'],
      [
        'Traffic standards',
        'Clauses of road, signal and public transport standards that answers can cite.',
        'Search by clause',
        'Citations down to the clause',
      ],
      ['knowledge:traffic-standards'],
    ),
  ],
  [
    'com.orbanquel.chart-style',
    makeBuiltinPresentation(
      ['图表样式', '让报告中的图表使用统一的配色、字体与标注。', '统一配色与字体', '单位与来源标注'],
      [
        'Chart style',
        'Gives the charts of a report the same colours, fonts and labels.',
        'Consistent colours and fonts',
        'Units and sources on every chart',
      ],
    ),
  ],
  [
    'com.orbanquel.video',
    makeBuiltinPresentation(
      ['视频处理', '查看路口录像，截取片段与画面，并读取其中的指标。', '按时间定位', '截取片段与画面'],
      [
        'Video processing',
        'Looks through junction recordings, cuts clips and stills, and reads their metrics.',
        'Find a moment by its time',
        'Cut clips and stills',
      ],
    ),
  ],
]);

/** The module's own texts also serve for its assets. */
export function makeBuiltinPresentation(
  chinese: Words,
  english: Words,
  assetIds: readonly string[] = [],
): ModulePresentation {
  // Still without assets, because this same object is used below for each asset, and an asset's
  // entry should hold texts only.
  const presentation: ModulePresentation = {
    defaultLocale: 'zh-CN',
    locales: { 'zh-CN': textOf(chinese), 'en-US': textOf(english) },
  };
  // Modules that pass no asset ids, such as the chart style, get no assets property at all, rather
  // than an empty one.
  if (assetIds.length === 0) return presentation;
  // For the road network this gives assets with the single key data:road-network, whose value is
  // the object from above. The module and its assets share the same locale objects, so changing a
  // text in one place would change it in the others.
  return { ...presentation, assets: Object.fromEntries(assetIds.map((id) => [id, presentation])) };
}

/**
 * With only a name and a description, features is an empty array, never undefined.
 */
function textOf([name, description, ...features]: Words) {
  return { name, description, features };
}
