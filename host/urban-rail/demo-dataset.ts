/*
 * Finds the folder of the demo data in a session's plan and turns it into a description with
 * paths, row counts and origin. `demoAssetPath` picks the folder, and `readDemoDataset` then
 * checks paths, checksums, CSV headers, row counts and metadata in that order, throwing at the
 * first failure. `readObject` and `invalid` also serve the modules for results and runs, which
 * therefore report bad files in the same form.
 */
import { readFileSync, realpathSync } from 'node:fs';
import { basename, join } from 'node:path';
import { asRecord, type JsonRecord } from '../../contracts/common.ts';
import type { ResolvedSessionPlan } from '../../contracts/session-plan.ts';
import {
  URBAN_RAIL_VITALITY_ASSET_ID,
  URBAN_RAIL_VITALITY_MODULE_ID,
} from '../../contracts/urban-rail-vitality-demo.ts';
import { isFile, verifyChecksumFile } from '../../node/asset-integrity.ts';
import { conflict, Failure } from '../../node/failure.ts';
import { isWithin } from '../../node/path.ts';

/**
 * The data included with the demo. It is found through the conversation's plan, and read only if every file is intact.
 */

export interface DemoDataset {
  files: Record<DemoTable, string>;
  /**
   * Data rows per table, without the header line.
   */
  counts: Record<DemoTable, number>;
  studyArea: string;
  generatedFrom: string[];
  /** Says how far the data can be trusted. */
  warnings: string[];
}

/**
 * Derived from `TABLES`, so a new table there keeps `forEachTable` from compiling until it lists
 * that table too.
 */
export type DemoTable = keyof typeof TABLES;

const TABLES = {
  stations: {
    file: 'demo_stations.csv',
    columns: 'station_id,station_name,line_id,line_sequence,line_count,is_transfer,x_4549,y_4549',
  },
  activity: {
    file: 'demo_activity.csv',
    columns: 'activity_id,x_4549,y_4549,weight,activity_type,observation',
  },
  poi: { file: 'demo_poi.csv', columns: 'poi_id,poi_name,category,x_4549,y_4549' },
};
const SOURCE_FILE = 'SOURCE.json';
const INTEGRITY_FILE = 'SHA256SUMS';

/** Used for data without warnings of its own, which is a sample of real observations. */
const SAMPLE_WARNINGS = [
  'OD 为确定性抽取的真实观测样本，指标仅用于演示流程，不代表正式评价结论。',
  '百度 OD 已执行 GCJ-02 近似纠偏；正式研究仍需开展多源空间精度复核。',
  '当前资产按每站最高权重活动点抽取，每站记录数相同；按方案 V Demo 将无相对差异并置为 0，活动权重仍保留用于核对。',
];

export function demoAssetPath({ modules, assets }: ResolvedSessionPlan): string {
  // The module is checked before the asset, so a session without the module gets the 403 and not a
  // complaint about missing data.
  if (!modules.some(({ id }) => id === URBAN_RAIL_VITALITY_MODULE_ID)) {
    throw new Failure('当前会话未启用城市轨道交通空间活力 Module。', {
      code: 'urban_demo_module_inactive',
      status: 403,
      phase: 'host',
    });
  }
  const asset = assets.find(
    ({ id, moduleId }) => id === URBAN_RAIL_VITALITY_ASSET_ID && moduleId === URBAN_RAIL_VITALITY_MODULE_ID,
  );
  if (asset) return asset.path;
  throw invalid('urban_demo_asset_missing', '空间活力 Demo 数据资产未装配。');
}

export async function readDemoDataset(assetPath: string): Promise<DemoDataset> {
  // The root is resolved too, because the files below are compared by their real paths. An asset
  // folder that is itself a link therefore still works, while a file linked to a place outside it
  // is refused.
  const root = realpathSync(assetPath);
  for (const name of [...Object.values(TABLES).map(({ file }) => file), SOURCE_FILE, INTEGRITY_FILE]) {
    const file = realpathSync(join(root, name));
    if (!isWithin(root, file) || !isFile(file)) {
      throw invalid('urban_demo_asset_unsafe', 'Demo data asset contains an unsafe path.');
    }
  }
  // Runs before any content is parsed, so a changed file is reported as an integrity mismatch and
  // not as a wrong header or count.
  await verifyChecksumFile(root, join(root, INTEGRITY_FILE));
  const source = readObject(join(root, SOURCE_FILE));
  const files = forEachTable(({ file }) => join(root, file));
  const counts = forEachTable(({ file, columns }) => countRows(join(root, file), columns));
  const stated = asRecord(source.counts);
  // Without a `counts` record every comparison is against undefined and fails. Additional names in
  // `counts` are ignored, since the loop covers just the tables known here.
  if (Object.entries(counts).some(([table, count]) => stated?.[table] !== count)) {
    throw invalid('urban_demo_dataset_invalid', 'Demo data counts do not match SOURCE.json.');
  }
  // The default replaces an absent `warnings`. A null one fails the check below, and an empty list
  // is accepted as it is.
  const { studyArea, generatedFrom, warnings = SAMPLE_WARNINGS } = source;
  if (typeof studyArea !== 'string' || !isTexts(generatedFrom) || !isTexts(warnings)) {
    throw invalid('urban_demo_dataset_invalid', 'Demo source metadata is invalid.');
  }
  return { files, counts, studyArea, generatedFrom, warnings };
}

/** If the file isn't JSON, the parser's own error is thrown. */
export function readObject(file: string): JsonRecord {
  const value = asRecord(JSON.parse(readFileSync(file, 'utf8')));
  if (value) return value;
  throw invalid('urban_demo_invalid_json', `Invalid JSON object: ${basename(file)}`);
}

export function invalid(code: string, message: string): Failure {
  return conflict(code, message, { phase: 'validation' });
}

function countRows(file: string, columns: string): number {
  // A byte order mark would make the header comparison fail, and a final line break would count as
  // one more row. With both removed, a header followed by two lines and a line break gives 2, and
  // a header alone gives 0.
  const text = readFileSync(file, 'utf8').replace(/^\uFEFF/, '');
  const [header, ...rows] = text.trimEnd().split(/\r?\n/);
  // The header must match exactly, including the order of its columns.
  if (header === columns) return rows.length;
  throw invalid('urban_demo_dataset_invalid', `Unexpected CSV schema in ${basename(file)}`);
}

function forEachTable<Value>(make: (table: (typeof TABLES)[DemoTable]) => Value): Record<DemoTable, Value> {
  const { stations, activity, poi } = TABLES;
  return { stations: make(stations), activity: make(activity), poi: make(poi) };
}

function isTexts(value: unknown): value is string[] {
  return Array.isArray(value) && value.every((item) => typeof item === 'string');
}
