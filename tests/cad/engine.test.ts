import { type ChildProcess, execFile } from 'node:child_process';
import { createHash } from 'node:crypto';
import { copyFileSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { beforeAll, describe, expect, test } from 'vitest';
import {
  parseCadDrawResultStructured,
  parseCadInspectResultStructured,
  parseCadVerifyResultStructured,
} from '../../contracts/cad/cad.ts';
import type { CadOperation } from '../../contracts/cad/cad-operations.ts';
import type { ParseResult } from '../../contracts/diagnostic.ts';
import { buildDrawing } from '../../web/cad/drawing-builder.ts';
import { hasPythonLibraries, pythonFile } from '../support/python.ts';
import { temporaryFolder } from '../support/temporary-folder.ts';

const ENGINE = fileURLToPath(new URL('../../modules/capabilities/cad/scripts/cad_engine.py', import.meta.url));
const SKILL = fileURLToPath(new URL('../../modules/capabilities/cad/skills/cad/SKILL.md', import.meta.url));
const workspace = temporaryFolder();
const PARSERS = {
  draw: parseCadDrawResultStructured,
  inspect: parseCadInspectResultStructured,
  verify: parseCadVerifyResultStructured,
};
type Result<Action extends keyof typeof PARSERS> =
  ReturnType<(typeof PARSERS)[Action]> extends ParseResult<infer Value> ? Value : never;

/** Runs the real engine as the host does, and reads its answer with the host's own parser. */
async function run<Action extends keyof typeof PARSERS>(action: Action, request: object) {
  const jobDir = mkdtempSync(join(workspace, 'job-'));
  const file = join(jobDir, 'request.json');
  const head = { protocol: 'brelk-cad-engine', version: '1.0', action, workspaceRoot: workspace, jobDir };
  writeFileSync(file, JSON.stringify({ ...head, request }));
  const { code, stdout, stderr } = await output([ENGINE, '--request', file]);
  if (code !== 0) throw new Error(stderr.trim());
  const { value, diagnostics } = PARSERS[action](JSON.parse(stdout)) as ParseResult<Result<Action>>;
  if (!value) throw new Error(JSON.stringify(diagnostics));
  return { result: value, out: (name: string) => join(jobDir, 'out', name), jobDir };
}

function output(parameters: string[]): Promise<{ code: ChildProcess['exitCode']; stdout: string; stderr: string }> {
  return new Promise((resolve) => {
    const env = { ...process.env, PYTHONDONTWRITEBYTECODE: '1' };
    const child = execFile(pythonFile, parameters, { cwd: workspace, env }, (_, stdout, stderr) =>
      resolve({ code: child.exitCode, stdout, stderr }),
    );
  });
}

function write(path: string, content: string): string {
  mkdirSync(dirname(join(workspace, path)), { recursive: true });
  writeFileSync(join(workspace, path), content);
  return createHash('sha256').update(content).digest('hex');
}

const feature = (kind: string, type: string, coordinates: unknown) => ({
  type: 'Feature',
  properties: { kind, name: '解放东路' },
  geometry: { type, coordinates },
});
const SITE = {
  type: 'FeatureCollection',
  features: [
    feature('路', 'LineString', [
      [121.47, 31.23],
      [121.48, 31.23],
    ]),
    feature('绿地', 'Polygon', [
      [
        [121.471, 31.231],
        [121.474, 31.231],
        [121.474, 31.233],
        [121.471, 31.231],
      ],
    ]),
    feature('灯', 'Point', [121.475, 31.23]),
  ],
};
const CONVERSION = {
  kind: 'from-geojson',
  fileId: 'site',
  sourcePath: 'site.geojson',
  sourceCrs: 'EPSG:4326',
  target: { kind: 'epsg', code: 'EPSG:4549' },
  units: 'm',
  layerKey: 'kind',
  layerMap: { 路: '道路边线', 绿地: '绿化', 灯: '信号灯' },
  dryRun: false,
};

/** An entity that the library doesn't know, with data that some other program stored in it. */
const FOREIGN = [0, 'STREETLAMP', 5, 'FFF1', 100, 'AcDbEntity', 8, '0', 100, 'AcDbLamp', 1, '路灯', 90, 7];

describe.skipIf(!hasPythonLibraries)('the drawing engine', () => {
  let first = '';
  beforeAll(async () => {
    write('site.geojson', JSON.stringify(SITE));
    const { out } = await run('draw', CONVERSION);
    const drawn = readFileSync(out('r1.dxf'), 'utf8');
    const owner = /\nLWPOLYLINE\n {2}5\n\w+\n330\n(\w+)/.exec(drawn)?.[1] ?? '';
    const record = [...FOREIGN.slice(0, 4), 330, owner, ...FOREIGN.slice(4)].join('\n');
    first = write('cad/site/r1.dxf', drawn.replace('\nENTITIES\n', `\nENTITIES\n${record}\n`));
  });

  const edit = (operations: CadOperation[], more = {}) =>
    run('draw', {
      kind: 'edit',
      fileId: 'site',
      baseRevision: 1,
      expectedSha256: first,
      operations,
      dryRun: false,
      ...more,
    });
  const inspect = (request = {}) =>
    run('inspect', { path: 'cad/site/r1.dxf', include: ['entities', 'geometry'], limit: 500, ...request });

  test('prints nothing but its answer', async () => {
    expect(JSON.parse((await output([ENGINE, '--health'])).stdout)).toEqual({ ok: true, ezdxf: expect.any(String) });
  });

  test('draws places with their true lengths, on layers of their own', async () => {
    const { result } = await inspect({ include: ['layers', 'geometry'] });
    expect(result.summary).toMatchObject({ units: 'm', sha256: first });
    const road = result.entities?.find(({ layer }) => layer === '道路边线')?.geometry;
    const [start, end] = road?.kind === 'polyline' ? road.points : [];
    if (!start || !end) throw new Error('No road');
    // This is 0.01 degrees along this parallel of the ellipsoid. East is to the right.
    expect(end[0] - start[0]).toBeCloseTo(952.7, 0);
    expect(start[0]).toBeCloseTo(640_060.3, 0);
    expect(result.layers?.map(({ name }) => name)).toEqual(expect.arrayContaining(['道路边线', '绿化', '信号灯']));

    // The second point of this spline steers it, but isn't on it.
    const points = [0, 16, 0].flatMap((flags, x) => [0, 'VERTEX', 8, '0', 10, x, 20, flags, 70, flags]);
    const spline = [0, 'SECTION', 2, 'ENTITIES', 0, 'POLYLINE', 70, 4, ...points, 0, 'SEQEND', 0, 'ENDSEC', 0, 'EOF'];
    write('spline.dxf', spline.join('\n'));
    const [kerb] = (await inspect({ path: 'spline.dxf' })).result.entities ?? [];
    expect(kerb?.geometry).toHaveProperty('points.length', 2);

    const target = { kind: 'local', origin: [121.47, 31.23], rotationDeg: 90, scale: 1 };
    const local = await run('draw', { ...CONVERSION, target });
    expect(local.result.drawing?.extents?.max[1]).toBeCloseTo(952.7, 0);
    // The British datum is known to 2 m, while nobody knows a conversion to that of Xian 1980.
    write(
      'london.geojson',
      JSON.stringify(
        feature('路', 'LineString', [
          [-0.1, 51.5],
          [-0.1, 51.6],
        ]),
      ),
    );
    const datum = async (code: string, sourcePath = 'site.geojson') => {
      const { result } = await run('draw', { ...CONVERSION, sourcePath, target: { kind: 'epsg', code }, dryRun: true });
      return result.warnings.find((warning) => warning.code === 'cad.datum')?.message;
    };
    expect(await datum('EPSG:27700', 'london.geojson')).toContain('up to 2 m');
    expect(await datum('EPSG:2385')).toContain('up to a hundred metres');
    const distorted = await run('draw', { ...CONVERSION, target: { kind: 'epsg', code: 'EPSG:3857' }, dryRun: true });
    expect(distorted.result.warnings).toMatchObject([{ code: 'cad.distortion' }]);
  });

  test('changes what an edit names and nothing else', async () => {
    const { entities = [] } = (await inspect()).result;
    const [road, lamp] = ['道路边线', '信号灯'].map((name) => entities.find(({ layer }) => layer === name));
    if (!road || !lamp) throw new Error('Incomplete drawing');
    const { result, out } = await edit([
      { op: 'move', selector: { kind: 'handle', handle: road.handle }, dx: 5, dy: 0 },
      { op: 'copy', selector: { kind: 'layer', layer: '信号灯' }, dx: 0, dy: 10, count: 2 },
      { op: 'delete', selector: { kind: 'handle', handle: lamp.handle } },
      { op: 'drawText', layer: '标注', position: [640_100, 3_457_450], text: '待行区 ^50%\u0007', height: 2 },
      { op: 'drawText', layer: '标注', position: [640_100, 3_457_440], text: '10^3\n{a}', height: 2 },
      {
        op: 'drawHatch',
        layer: '标线',
        boundary: [
          [640_100, 3_457_400],
          [640_104, 3_457_400],
          [640_104, 3_457_404],
        ],
      },
    ]);
    expect(result).toMatchObject({
      ok: true,
      plan: { operationCount: 6, wouldCreate: 5, wouldModify: 1, wouldDelete: 1 },
      drawing: { revision: 2, path: 'cad/site/r2.dxf', units: 'm' },
    });
    const written = readFileSync(out('r2.dxf'), 'utf8').replace(/^ +/gm, '');
    expect(written.includes(FOREIGN.slice(4).join('\n'))).toBe(true);

    copyFileSync(out('r2.dxf'), join(workspace, 'edited.dxf'));
    const after = (await inspect({ path: 'edited.dxf' })).result.entities ?? [];
    const untouched = entities.filter((entity) => entity !== road && entity !== lamp);
    expect(after).toEqual(expect.arrayContaining(untouched));
    expect(after.find(({ handle }) => handle === road.handle)?.bounds?.min[0]).toBeCloseTo(
      (road.bounds?.min[0] ?? 0) + 5,
    );
    expect(after.some(({ handle }) => handle === lamp.handle)).toBe(false);
    expect(after.map(({ text }) => text)).toEqual(expect.arrayContaining(['待行区 ^50%', '10^3\n{a}']));

    const renamed = await edit([{ op: 'setLayer', selector: { kind: 'layer', layer: '道路边线' }, layer: '绿线' }]);
    copyFileSync(renamed.out('r2.dxf'), join(workspace, 'renamed.dxf'));
    const { layers } = (await inspect({ path: 'renamed.dxf', include: ['layers'] })).result;
    expect(layers).toContainEqual(expect.objectContaining({ name: '绿线', color: 7 }));
  });

  test('accepts what an agent draws in the way that its skill teaches, with true lengths', async () => {
    const noted = await edit([
      { op: 'drawText', layer: '标注', position: [640_100, 3_457_450], text: '路', height: 2 },
    ]);
    copyFileSync(noted.out('r2.dxf'), join(workspace, 'cad/site/r2.dxf'));
    const [script = ''] = /(?<=<<'PY'\n)import ezdxf$.*?(?=^PY$)/ms.exec(readFileSync(SKILL, 'utf8')) ?? [];
    const [handle = ''] = noted.result.plan?.sampleHandles ?? [];
    const [road] = (await inspect()).result.entities?.filter(({ layer }) => layer === '道路边线') ?? [];
    const lines = script
      .replace('site/r3', 'site/r2')
      .replace('1A2', handle)
      .replace('1C4', road?.handle ?? '')
      .split('\n');
    // This drawing has neither a block with attributes nor a dimension.
    const taught = await output(['-c', lines.filter((line) => !/get_attrib|^dim\b/.test(line)).join('\n')]);
    expect(taught).toMatchObject({ code: 0, stderr: '' });

    const base = { fileId: 'site', baseRevision: 2, expectedSha256: noted.result.drawing?.sha256 };
    const candidate = { kind: 'commit-candidate', sourcePath: 'draft.dxf', candidateMode: 'based-on-current' };
    const { result, out } = await run('draw', { ...candidate, ...base, dryRun: false });
    expect(result).toMatchObject({ ok: true, plan: { wouldCreate: 2, wouldModify: 2, wouldDelete: 0 } });
    expect(readFileSync(out('r3.dxf'), 'utf8')).toMatch(/^3\.50$/m);
  });

  test('a dimension that an agent changes reads its new length, written as the former one', async () => {
    // 4.1 is a rounded length of 4.06, and 4.5 a number that was wrong before.
    const former = ['4.00', '4,00 m', '4', '4.1', '4.5', '4,000', 'as built'];
    const script = `
import ezdxf
document = ezdxf.new(units=6)
for y, text in enumerate(${JSON.stringify(former)}):
    length = {"4,000": 4000, "4.1": 4.06, "4.5": 4.06}.get(text, 4)
    by_hand = text if text == "as built" else "<>"
    dimension = document.modelspace().add_aligned_dim((0, 9 * y), (length, 9 * y), 3, by_hand).render().dimension
    dimension.get_geometry_block().query("MTEXT").first.text = text
document.saveas("lanes.dxf")`;
    expect(await output(['-c', script])).toMatchObject({ code: 0 });
    mkdirSync(join(workspace, 'cad/lanes'), { recursive: true });
    copyFileSync(join(workspace, 'lanes.dxf'), join(workspace, 'cad/lanes/r1.dxf'));
    const expectedSha256 = createHash('sha256')
      .update(readFileSync(join(workspace, 'lanes.dxf')))
      .digest('hex');

    const narrowed = async (lines: string) => {
      const change = `
import ezdxf
doc = ezdxf.readfile("lanes.dxf")
for dim in doc.modelspace().query("DIMENSION"):
    dim.dxf.defpoint3 = dim.dxf.defpoint2.lerp(dim.dxf.defpoint3, 0.875)
    ${lines}
doc.saveas("draft.dxf")`;
      expect(await output(['-c', change])).toMatchObject({ code: 0 });
      const base = { fileId: 'lanes', baseRevision: 1, expectedSha256, dryRun: false };
      const candidate = { kind: 'commit-candidate', sourcePath: 'draft.dxf', candidateMode: 'based-on-current' };
      const { warnings } = (await run('draw', { ...candidate, ...base })).result;
      return warnings.map(({ severity, message }) => [
        severity,
        [...message.matchAll(/reads "(.*?)"/g)].map(([, text]) => text),
      ]);
    };
    const [taught = ''] = /^dim\.dxf\.discard.*$/m.exec(readFileSync(SKILL, 'utf8')) ?? [];
    expect(await narrowed(taught)).toEqual([['info', ['3.50', '3,50 m', '3,5', '3.6', '3.55', '3,500', 'as built']]]);
    // The library rounds to whole metres in files that it has saved before, which is right for 3,500 m.
    expect(await narrowed('dim.render()')).toEqual([['warning', ['4', '4', '4', '4', '4']]]);
    expect(await narrowed('pass')).toEqual([['warning', ['4.00', '4,00 m', '4', '4.1', '4.5', '4,000']]]);
  });

  test('a dimension that is imported without its lines reads its true length', async () => {
    const script = `
import ezdxf
document = ezdxf.new(units=6)
model = document.modelspace()
unnamed, missing, empty = [model.add_aligned_dim((0, y), (3.55, y), 1).render().dimension for y in (0, 5, 10)]
unnamed.dxf.discard("geometry")
missing.dxf.geometry = "*D99"
empty.get_geometry_block().delete_all_entities()
for dimension in (unnamed, missing, empty): dimension.dxf.actual_measurement = 4
document.saveas("bare.dxf")`;
    expect(await output(['-c', script])).toMatchObject({ code: 0 });
    const { out } = await run('draw', { kind: 'import', fileId: 'bare', sourcePath: 'bare.dxf', dryRun: false });
    const { texts } = buildDrawing(readFileSync(out('r1.dxf')));
    expect(texts.flatMap(({ lines }) => lines)).toEqual(['3,55', '3,55', '3,55']);
  });

  test.each([
    { letters: 'gbk', page: 'GB2312', texts: ['解放东路', '人行道'] },
    // The script's library writes the letter that this code page lacks as "\xb2".
    { letters: 'gbk', page: 'ANSI_936', texts: ['解放东路', 'D:\\xb2'], added: '5 m² C:\\x86' },
    { letters: 'gbk', page: 'ascii', texts: ['解放东路', '人行道'] },
    { letters: 'big5', page: 'BIG5', texts: ['解放東路', '人行道'] },
    { letters: 'big5', page: 'undefined', texts: ['解放東路', '人行道'] },
    { letters: 'cp949', page: 'undefined', texts: ['서울특별시 강서구 중앙로', '방충망설치 교체공사'] },
    { letters: 'cp1252', page: 'undefined', texts: ['Straße', 'für 3 m²'] },
    { letters: 'cp850', page: 'dos850', texts: ['Straße', 'für Ø 3'] },
    { letters: 'utf-8', page: 'ANSI_936', texts: ['解放东路', '人行道'] },
  ])('shows texts in $letters named $page, which survive a change', async ({ letters, page, texts, added = '新' }) => {
    const name = `${letters}-${page}`;
    const path = join(workspace, 'cad', name, 'r1.dxf');
    mkdirSync(dirname(path), { recursive: true });
    const script = `
import ezdxf, pathlib
path = pathlib.Path("cad/${name}/r1.dxf")
document = ezdxf.new("R2000", units=6)
for text in [*${JSON.stringify(texts)}, "\\\\M+5C2B7"]: document.modelspace().add_text(text)
document.saveas(path, encoding="${letters}")
path.write_bytes(path.read_bytes().replace(b"ANSI_1252", b"${page}"))
document = ezdxf.readfile(path)
document.modelspace().add_text(${JSON.stringify(added)})
document.saveas("draft.dxf")`;
    expect(await output(['-c', script])).toMatchObject({ code: 0 });
    const shown = (file: string) => buildDrawing(readFileSync(file)).texts.flatMap(({ lines }) => lines);
    expect(shown(path)).toEqual([...texts, '路']);
    const expectedSha256 = createHash('sha256').update(readFileSync(path)).digest('hex');
    const base = { fileId: name, baseRevision: 1, expectedSha256, dryRun: false };
    const candidate = { kind: 'commit-candidate', sourcePath: 'draft.dxf', candidateMode: 'based-on-current' };
    const { out } = await run('draw', { ...candidate, ...base });
    expect(shown(out('r2.dxf'))).toEqual([...texts, '路', added]);
    // Older programs need the older version.
    expect(readFileSync(out('r2.dxf'), 'latin1')).toContain('AC1015');
  });

  test('a plan in feet stays one, while inches may be those of a template', async () => {
    const changed = async (units: number) => {
      const name = `units-${units}`;
      const script = `
import ezdxf, pathlib
document = ezdxf.new(units=${units})
document.modelspace().add_line((0, 0), (328, 0), {"layer": "KERB"})
pathlib.Path("cad/${name}").mkdir()
document.saveas("cad/${name}/r1.dxf")`;
      expect(await output(['-c', script])).toMatchObject({ code: 0 });
      const { summary } = (await inspect({ path: `cad/${name}/r1.dxf` })).result;
      const note: CadOperation = { op: 'drawText', layer: 'NOTES', position: [0, 0], text: '328 ft', height: 2 };
      return edit([note], { fileId: name, expectedSha256: summary.sha256 });
    };
    const { result, out } = await changed(2);
    expect(result.drawing).toMatchObject({ units: null });
    expect(readFileSync(out('r2.dxf'), 'utf8')).toMatch(/\$INSUNITS\n *70\n *2\n/);
    expect((await changed(1)).result.diagnostics).toMatchObject([{ code: 'cad.units_missing' }]);
  });

  test.each([
    { what: 'a sign', place: 0, doubts: 0 },
    { what: 'a surveyed plan with the units of a template', place: 3_456_700, doubts: 1 },
  ])('double lines of $what are not taken for one', async ({ place, doubts }) => {
    const script = `
import ezdxf
document = ezdxf.new(units=4)
for y in (${place}, ${place} + 0.12): document.modelspace().add_line((0, y), (600, y), {"layer": "KERB"})
document.saveas("double-${place}.dxf")`;
    expect(await output(['-c', script])).toMatchObject({ code: 0 });
    const { checks } = (await run('verify', { path: `double-${place}.dxf`, policy: 'traffic-v1' })).result;
    const counts = Object.fromEntries(checks.map(({ id, count }) => [id, count]));
    expect(counts).toMatchObject({ units: doubts, overlaps: 0 });
  });

  test('coloured sites and lanes lie on their road but below its markings, and so does a copied bay', async () => {
    const script = `
import ezdxf, pathlib
document = ezdxf.new("R2000", units=6)
model = document.modelspace()
def area(layer, left, bottom, right, top):
    corners = [(x - y, x + y) for x, y in ((left, bottom), (right, bottom), (right, top), (left, top))]
    hatch = model.add_hatch(dxfattribs={"layer": layer})
    hatch.paths.add_polyline_path(corners)
    return hatch
streets = [(-166, -174), (214, 206), (216, 204), (-164, -176)]
model.add_lwpolyline(streets, dxfattribs={"layer": "STREET", "const_width": 2})
document.blocks.new("MAP").add_lwpolyline(streets, dxfattribs={"const_width": 2})
model.add_blockref("MAP", (0, 0), {"layer": "MAP"})
model.add_line((-1, 3), (37, 41), {"layer": "FORMER"})
area("PATH", 0, 10, 60, 11)
area("STRIPE", 5, 8.5, 25, 10.5)
for start, end, width in (((-6, 14), (19, 39), 1.7), ((-5, 13), (20, 38), 1.7), ((-9.5, 11.5), (44.5, 65.5), 0.2)):
    model.add_lwpolyline([start, end], dxfattribs={"layer": "STRIPE", "color": 7, "const_width": width})
model.add_circle((39.5, 60.5), 0.3, {"layer": "TREE"})
model.add_line((34.5, 55.5), (31, 59), {"layer": "FENCE"})
area("HOUSE", 44, 13, 46, 15)
area("ROAD", 0, 0, 20, 7)
area("ROAD", 5, 1.8, 8, 2.2).dxf.color = 2
model.add_lwpolyline([(16.5, 23.5, 12, 9), (36.5, 43.5, 9, 9)], format="xyse", dxfattribs={"layer": "ROAD", "color": 7})
area("MEDIAN", 1, 4, 35, 6).set_pattern_fill("ANSI31")
document.blocks.new("HEDGE").add_solid([(0, 0), (16, 16), (-2, 2), (14, 18)])
for x in (2, 18):
    model.add_blockref("HEDGE", (x, x - 4), {"layer": "HEDGE"})
model.add_lwpolyline([(19, 21), (12, 28)], dxfattribs={"layer": "STOP"})
model.add_text("P", height=0.2, dxfattribs={"layer": "NAME"}).set_placement((4, 8))
model.add_point((15, 19), {"layer": "SURVEY"})
model.add_text("BUS", dxfattribs={"layer": "BAY"}).set_placement((2, -2))
bay = area("BAY", 0, -3, 20, 0)
bay.set_pattern_fill("ANSI31", scale=0.5, angle=30)
model.set_redraw_order({bay.dxf.handle: "1"})
pathlib.Path("cad/lane").mkdir()
document.saveas("cad/lane/r1.dxf")`;
    expect(await output(['-c', script])).toMatchObject({ code: 0 });
    const expectedSha256 = createHash('sha256')
      .update(readFileSync(join(workspace, 'cad/lane/r1.dxf')))
      .digest('hex');
    const hatch = (layer: string, left: number, bottom: number, right: number, top: number): CadOperation => {
      const corners = [left, right, right, left].map((x, index) => ({ x, y: index < 2 ? bottom : top }));
      return { op: 'drawHatch', layer, boundary: corners.map(({ x, y }) => [x - y, x + y]) };
    };
    const { result, out } = await edit(
      [
        hatch('SITE', 3, -2, 30, 11),
        hatch('CYCLE', 0, 1, 40, 3),
        hatch('GREEN', -160, -7, 200, 11),
        { op: 'copy', selector: { kind: 'layer', layer: 'BAY' }, dx: 90, dy: 0 },
      ],
      { fileId: 'lane', expectedSha256 },
    );
    expect(result.warnings).toContainEqual(expect.objectContaining({ message: expect.stringContaining('R2004') }));
    const order = `
import ezdxf, sys
model = ezdxf.readfile(sys.argv[1]).modelspace()
print(*(entity.dxf.layer for entity in model.entities_in_redraw_order() if entity.dxf.layer != "BAY"))
print(*(entity.dxftype() for entity in model.entities_in_redraw_order() if entity.dxf.layer == "BAY"))
for bay in model.query("HATCH[layer=='BAY']"):
    print(*(f"{line.offset.magnitude:.2f} at {line.angle:.0f}° from {line.base_point.x:.0f}" for line in bay.pattern.lines))`;
    const { stdout } = await output(['-c', order, out('r2.dxf')]);
    expect(stdout.trim().split('\n')).toEqual([
      'STREET GREEN MAP FORMER PATH FENCE HOUSE ROAD ROAD SITE CYCLE STRIPE STRIPE STRIPE STRIPE TREE ROAD MEDIAN HEDGE HEDGE STOP NAME SURVEY',
      'HATCH TEXT HATCH TEXT',
      '1.59 at 75° from 0',
      '1.59 at 75° from 90',
    ]);
  });

  test('finds what is wrong with a drawing and shows it', async () => {
    const line = (y: number, from: number, to: number): CadOperation => ({
      op: 'drawPolyline',
      layer: '道路边线',
      points: [
        [640_100 + from, 3_457_500 + y],
        [640_100 + to, 3_457_500 + y],
      ],
    });
    const { out } = await edit([
      // One identical pair, one partial overlap, one narrow gap, and two lines that are parallel on purpose.
      ...[line(0, 0, 9), line(0, 9, 0), line(20, 0, 9), line(20, 5, 15), line(40, 0, 9), line(40, 9.1, 20)],
      ...[line(60, 0, 50), line(60.2, 0, 50)],
      { op: 'drawText', layer: '0', position: [640_100, 3_457_500], text: '???路', height: 2 },
    ]);
    copyFileSync(out('r2.dxf'), join(workspace, 'faulty.dxf'));
    const previewOptions = { width: 800, height: 600 };
    const request = { path: 'faulty.dxf', policy: 'strict', exportPreview: true, previewOptions, _previewKey: 'k' };
    const { result, out: file } = await run('verify', request);
    const counts = Object.fromEntries(result.checks.map(({ id, count }) => [id, count]));
    expect(counts).toMatchObject({ structure: 0, texts: 1, overlaps: 2, gaps: 2 });
    expect(result).toMatchObject({
      ok: false,
      preview: { png: 'cad/previews/k.png', pdf: 'cad/previews/k.pdf', width: 800, height: 600 },
    });
    expect(readFileSync(file('preview.png')).readUInt32BE(16)).toBe(800);
    expect(readFileSync(file('preview.pdf')).subarray(0, 5).toString()).toBe('%PDF-');
  });

  test('shows arrows that are drawn as one line of changing width, and names what is in other files', async () => {
    const script = `
import ezdxf
document = ezdxf.new(units=6)
document.modelspace().add_solid([(400, 0), (410, 0), (400, 4), (410, 4)], {"color": 1})
for x, word in (400, "M"), (404, "MM"):
    document.modelspace().add_text(word, height=3, dxfattribs={"insert": (x, 0.5), "color": 255})
arrow = [(0, 0, 0, 0), (10, 0, 2, 0), (14, 0, 0, 0)]
document.blocks.new("arrow").add_lwpolyline(arrow)
document.modelspace().add_blockref("arrow", (0, 0), dxfattribs={"rotation": 90})
arm = document.blocks.new("arm")
arm.add_linear_dim(base=(0, 3), p1=(0, 0), p2=(10, 0)).render()
flat = document.modelspace().add_blockref("arm", (100, 0), dxfattribs={"xscale": -1})
lawn = document.blocks.new("lawn").add_hatch()
lawn.set_pattern_fill("ANSI31", scale=0.001)
lawn.paths.add_polyline_path([(0, 0), (10, 0), (10, 4), (0, 4)])
document.modelspace().add_blockref("lawn", (200, 0), dxfattribs={"xscale": -1})
field = document.modelspace().add_hatch()
field.set_pattern_fill("ANSI31")
# Some programs write these zeros, but the library would replace them.
vars(flat.dxf)["zscale"] = vars(field.dxf)["pattern_scale"] = 0
road = [(300, 0), (310, 0)]
document.modelspace().add_lwpolyline(road, dxfattribs={"const_width": 10, "color": 254})
street = document.modelspace().add_mtext("{\\\\fArial;.}", {"insert": (303, 0), "char_height": 4})
street.set_bg_color("canvas")
zigzag = [(300 + index % 2 * 10, index / 20 - 4) for index in range(120)]
document.modelspace().add_lwpolyline(zigzag, dxfattribs={"color": 9, "lineweight": 100})
verge = document.modelspace().add_hatch()
verge.set_gradient((180, 220, 140), (210, 230, 180))
verge.paths.add_polyline_path([(300, -5), (310, -5), (310, -3), (300, -3)])
document.layers.get("0").rgb = (255, 255, 255)
wall = document.modelspace().add_hatch(256)
wall.paths.add_polyline_path([(-1, 8), (1, 8), (1, 10), (-1, 10)])
document.layers.add("MASK", color=255, true_color=0xFFFFFF)
mask = document.modelspace().add_hatch(256, {"layer": "MASK"})
mask.paths.add_polyline_path([(303, 1), (309, 1), (309, 2), (303, 2)])
document.add_xref_def("site.dwg", "SITE")
document.modelspace().add_blockref("SITE", (0, 0))
document.saveas("arrow.dxf")`;
    expect(await output(['-c', script])).toMatchObject({ code: 0 });
    const head = { min: [-0.5, 9.5], max: [0.5, 10.5] };
    const previewOptions = { bounds: head, width: 256, height: 256 };
    const request = { path: 'arrow.dxf', policy: 'basic', exportPreview: true, previewOptions, _previewKey: 'k' };
    const { result, out } = await run('verify', request);
    const blackness = `
import sys, matplotlib.image
print((matplotlib.image.imread(sys.argv[1])[:, :, 0] < 0.5).mean())`;
    expect(Number((await output(['-c', blackness, out('preview.png')])).stdout)).toBeGreaterThan(0.9);
    // Neither a pale road nor the lines on it, the ground of its name, a gradient or a mask turn black.
    const name = { ...request, previewOptions: { bounds: { min: [303, -4], max: [309, 2] } } };
    const street = (await run('verify', name)).out('preview.png');
    expect(Number((await output(['-c', blackness, street])).stdout)).toBeLessThan(0.1);
    // White words on dark areas stay white. Those that are longer than the area have a black edge.
    for (const x of [400, 408]) {
      const title = { ...request, previewOptions: { bounds: { min: [x, 0], max: [x + 3, 4] } } };
      const bar = (await run('verify', title)).out('preview.png');
      const edge = Number((await output(['-c', blackness, bar])).stdout);
      expect([edge > 0, edge < 0.1]).toEqual([x === 408, true]);
    }
    expect(result).toMatchObject({ ok: true, diagnostics: [{ code: 'cad.external' }] });
    // Dimensions and patterns too fine to be seen are mirrored together with their block.
    for (const x of [90, 190]) {
      const mirrored = { ...request, previewOptions: { bounds: { min: [x, 0], max: [x + 10, 4] } } };
      expect((await run('verify', mirrored)).result.diagnostics).toMatchObject([{ code: 'cad.external' }]);
    }
    // The file is sound, so it is taken over as it is.
    const taken = await run('draw', { kind: 'import', fileId: 'arrow', sourcePath: 'arrow.dxf', dryRun: false });
    expect(taken.result.warnings).toMatchObject([{ code: 'cad.external' }]);
    expect(readFileSync(taken.out('r1.dxf')).equals(readFileSync(join(workspace, 'arrow.dxf')))).toBe(true);
  });

  test('reports every entity that it loses', async () => {
    const script = `
import ezdxf, pathlib
document = ezdxf.new(units=6)
model = document.modelspace()
model.add_line((0, 0), (9, 0), {"layer": "KERB_"})
model.add_leader([(1, 1), (2, 2), (4, 2)])
for x in range(3): model.add_blockref("直行箭头", (x, 0))
# What CAD programs open all the same isn't damage.
document.mline_styles.new("EMPTY")
document.saveas("junction.dxf")
file = pathlib.Path("junction.dxf")
file.write_bytes(file.read_bytes().replace(b"KERB_", b"KERB?"))`;
    expect(await output(['-c', script])).toMatchObject({ code: 0 });
    const verified = await run('verify', { path: 'junction.dxf', policy: 'basic' });
    expect(verified.result).toMatchObject({ ok: false });
    expect(verified.result.checks).toContainEqual({
      id: 'entities',
      status: 'fail',
      count: 3,
      message: expect.stringMatching(/"直行箭头" is missing: \w+, \w+, \w+\./),
    });

    const imported = await run('draw', {
      kind: 'import',
      fileId: 'junction',
      sourcePath: 'junction.dxf',
      dryRun: false,
    });
    expect(imported.result).toMatchObject({
      ok: true,
      plan: { wouldCreate: 2 },
      drawing: { entityCount: 2 },
      warnings: [{ code: 'cad.lost', severity: 'warning', message: expect.stringContaining('直行箭头') }],
    });

    // Bounds match a leader like anything else.
    mkdirSync(join(workspace, 'cad/junction'), { recursive: true });
    copyFileSync(imported.out('r1.dxf'), join(workspace, 'cad/junction/r1.dxf'));
    const everything = {
      kind: 'bounds' as const,
      min: [-1, -1] as [number, number],
      max: [10, 10] as [number, number],
    };
    const moved = await edit([{ op: 'move', selector: everything, dx: 50, dy: 0 }], {
      fileId: 'junction',
      expectedSha256: imported.result.drawing?.sha256,
    });
    expect(moved.result).toMatchObject({ plan: { matchedCount: 2, wouldModify: 2 }, warnings: [] });
  });

  test('describes a long drawing page by page', async () => {
    const { entities = [] } = (await inspect()).result;
    const seen: string[] = [];
    let cursor: string | undefined;
    do {
      const { result } = await inspect({ limit: 3, ...(cursor && { cursor }) });
      seen.push(...(result.entities ?? []).map(({ handle }) => handle));
      cursor = result.nextCursor;
    } while (cursor);
    expect(seen).toEqual(entities.map(({ handle }) => handle));
  });

  test("says plainly why something can't be drawn, and leaves nothing behind", async () => {
    write('swapped.geojson', JSON.stringify({ type: 'Point', coordinates: [31.2, 121.5] }));
    write('deep.geojson', '['.repeat(100_000));
    write('bare.dxf', '0\nSECTION\n2\nENTITIES\n0\nLINE\n8\n0\n10\n0\n20\n0\n11\n5\n21\n5\n0\nENDSEC\n0\nEOF\n');
    write('hollow.dxf', '0\nSECTION\n2\nENTITIES\n0\n3DSOLID\n5\nA2\n0\nENDSEC\n0\nEOF\n');
    const whole = readFileSync(join(workspace, 'cad/site/r1.dxf'), 'utf8');
    write('cut.dxf', whole.slice(0, (2 * whole.length) / 3));
    const cases: [request: object, message: RegExp][] = [
      [{ ...CONVERSION, sourcePath: 'swapped.geojson' }, /no longitudes and latitudes/],
      [{ ...CONVERSION, sourcePath: 'deep.geojson' }, /nested too deeply/],
      [{ ...CONVERSION, sourceCrs: '+proj=longlat +nadgrids=/etc/passwd' }, /no coordinate system/],
      [{ ...CONVERSION, target: { kind: 'epsg', code: 'EPSG:4326' } }, /has no metres/],
      [{ kind: 'import', fileId: 'a', sourcePath: 'bare.dxf', dryRun: false }, /declares no units/],
      [{ kind: 'import', fileId: 'a', sourcePath: 'cut.dxf', dryRun: false }, /incomplete/],
      [{ kind: 'import', fileId: 'a', sourcePath: 'hollow.dxf', dryRun: false }, /is damaged\. Repair it/],
      [{ kind: 'import', fileId: 'a', sourcePath: 'site.geojson', dryRun: false }, /no DXF drawing/],
      [{ kind: 'import', fileId: 'a', sourcePath: '../../etc/hosts', dryRun: false }, /no file of the workspace/],
    ];
    await Promise.all(
      cases.map(async ([request, message]) => {
        const { result, jobDir } = await run('draw', request);
        expect(result).toMatchObject({
          ok: false,
          diagnostics: [{ severity: 'error', message: expect.stringMatching(message) }],
        });
        expect(readdirSync(jobDir)).toEqual(['request.json']);
      }),
    );
    await expect(inspect({ path: 'site.geojson' })).rejects.toThrow(/^site.geojson is no DXF drawing.$/);
    const nobody: CadOperation = { op: 'delete', selector: { kind: 'layer', layer: 'NOBODY' } };
    expect((await edit([nobody])).result).toMatchObject({ ok: false, diagnostics: [{ code: 'cad.selection' }] });
  });
});
