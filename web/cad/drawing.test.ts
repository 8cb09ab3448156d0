import { expect, test } from 'vitest';
import { buildDrawing } from './drawing-builder.ts';
import { boundsOf, cssColor, entitiesAt, entitiesIn } from './drawing-model.ts';
import { isWhite } from './white-texts.ts';

/** Writes pairs of codes and values as a drawing program does. */
function dxf(...sections: (readonly [string, ...(string | number)[]])[]): Uint8Array {
  const text = sections.flatMap(([name, ...pairs]) => [0, 'SECTION', 2, name, ...pairs, 0, 'ENDSEC']);
  return new TextEncoder().encode(`${[...text, 0, 'EOF'].join('\r\n')}\r\n`);
}

const layer = (name: string, color: number, flags = 0) => [0, 'LAYER', 2, name, 70, flags, 62, color, 6, 'CONTINUOUS'];
/** Far from zero, like all surveyed drawings. */
const [X, Y] = [512_300, 3_456_700];
const square = (size: number) =>
  [0, 1, 2, 3].flatMap((corner) => [10, X + (corner % 3 ? size : -size), 20, Y + (corner > 1 ? size : -size)]);

test('a drawing is read with its layers, blocks and areas, and its entities are found where they lie', () => {
  const model = buildDrawing(
    dxf(
      ['TABLES', ...layer('ROAD', 1), ...layer('OLD', -3), ...layer('SIGNS', 5, 1)],
      ['BLOCKS', 0, 'BLOCK', 2, 'POLE', 10, 1, 20, 0, 0, 'LINE', 8, 0, 62, 0, 10, 1, 20, 0, 11, 1, 21, 2, 0, 'ENDBLK'],
      [
        'ENTITIES',
        // A half circle above a straight line, from -10 to 10.
        ...[0, 'LWPOLYLINE', 5, 'a1', 8, 'ROAD', 90, 2, 70, 1, 10, X + 10, 20, Y, 42, 1, 10, X - 10, 20, Y],
        // The block's line appears at 50, twice as high, with the colour and the layer of its insertion.
        ...[0, 'INSERT', 5, 'A2', 8, 'ROAD', 62, 3, 2, 'Pole', 10, X + 50, 20, Y, 41, 2, 42, 2],
        ...[0, 'HATCH', 5, 'A3', 8, 'ROAD', 2, 'SOLID', 70, 1, 71, 0, 91, 2],
        ...[92, 3, 72, 0, 73, 1, 93, 4, ...square(100), 97, 0, 92, 2, 72, 0, 73, 1, 93, 4, ...square(80), 97, 0, 75, 0],
        ...[0, 'LINE', 5, 'A4', 8, 'Old', 10, X, 20, Y, 11, X, 21, Y + 5],
        // Half a disc, whose arc runs across 0 degrees.
        ...[0, 'HATCH', 5, 'A6', 8, 'ROAD', 70, 1, 91, 1, 92, 1, 93, 2, 72, 2, 10, X + 200, 20, Y, 40, 9],
        ...[50, 270, 51, 90, 73, 1, 72, 1, 10, X + 200, 20, Y + 9, 11, X + 200, 21, Y - 9, 97, 0, 75, 0],
        ...[0, 'LINE', 5, 'A5', 67, 1, 8, 'ROAD', 10, 0, 20, 0, 11, 1, 21, 1],
      ],
    ),
  );
  const at = (x: number, y: number) => {
    const [originX, originY] = model.origin;
    return entitiesAt(model, X + x - originX, Y + y - originY, 0.1).map((entity) => model.handles[entity]);
  };
  expect(at(0, 10)).toEqual(['A1']);
  expect(at(50, 3.9)).toEqual(['A2']);
  expect(at(90, 0)).toEqual(['A3']);
  expect(at(70, 30)).toEqual([]);
  expect(at(205, 0)).toEqual(['A6']);
  // Nothing can be found on a layer that is switched off, however the entity spells its name.
  expect(at(0, 3)).toEqual([]);
  expect(model.handles).not.toContain('A5');

  const [originX, originY] = model.origin;
  const [left, bottom] = [X + 40 - originX, Y + 1 - originY];
  expect(entitiesIn(model, { left, bottom, right: left + 20, top: bottom + 1 })).toEqual([1]);
  expect(model.layers.map(({ name, color, isOn, isFrozen }) => [name, cssColor(color), isOn, isFrozen])).toEqual([
    ['ROAD', '#FF0000', true, false],
    ['OLD', '#00FF00', false, false],
    ['SIGNS', '#0000FF', true, true],
  ]);
  const pole = model.chunks.find(({ owners }) => owners.includes(1));
  expect(pole?.colors).toEqual(Uint32Array.of(0xff00ff00));
});

test('a drawing is fitted to what is visible, and names what cannot be drawn', () => {
  const line = (name: string, end: number) => [0, 'LINE', 8, name, 10, 0, 20, 0, 11, end, 21, end];
  const lost = [0, 'INSERT', 8, '0', 2, 'GONE', 10, 0, 20, 0, 0, 'POLYLINE', 8, '0', 70, 16, 0, 'SEQEND'];
  const nowhere = [0, 'POINT', 8, '0', 10, 1e20, 20, 0];
  const elsewhere = [0, 'INSERT', 8, '0', 2, 'SITE', 10, 0, 20, 0];
  const model = buildDrawing(
    dxf(
      ['TABLES', ...layer('OLD', -3)],
      ['BLOCKS', 0, 'BLOCK', 2, 'SITE', 70, 4, 1, 'site.dwg', 0, 'ENDBLK'],
      ['ENTITIES', ...nowhere, ...line('0', 5), ...line('OLD', 900), ...lost, ...elsewhere],
    ),
  );
  expect(boundsOf(model)).toEqual({ left: 0, bottom: 0, right: 5, top: 5 });
  expect(model.missing).toEqual([
    { type: 'POINT', count: 1 },
    { type: 'INSERT', count: 1 },
    { type: 'MESH', count: 1 },
    { type: 'XREF', count: 1 },
  ]);
});

test.each([
  { scale: [-1, 1], rotation: 0, align: 'right', baseline: 'alphabetic' },
  { scale: [1, -1], rotation: 0, align: 'left', baseline: 'top' },
  { scale: [-1, -1], rotation: 180, align: 'left', baseline: 'alphabetic' },
])(
  'a text in a block inserted at the scale $scale can be read in its place',
  ({ scale: [x = 1, y = 1], ...expected }) => {
    const sign = [
      'BLOCKS',
      0,
      'BLOCK',
      2,
      'SIGN',
      0,
      'TEXT',
      8,
      '0',
      10,
      0,
      20,
      0,
      40,
      1,
      1,
      'Stop',
      0,
      'ENDBLK',
    ] as const;
    const { texts } = buildDrawing(dxf(sign, ['ENTITIES', 0, 'INSERT', 8, '0', 2, 'SIGN', 10, 5, 20, 5, 41, x, 42, y]));
    const [{ rotation = 0, align, baseline } = {}] = texts;
    expect({ rotation: Math.round(Math.abs(rotation * 180) / Math.PI) % 360, align, baseline }).toEqual(expected);
  },
);

test('texts are decoded by their code page and lose their formatting codes', () => {
  const encoded = dxf(
    ['HEADER', 9, '$ACADVER', 1, 'AC1015', 9, '$DWGCODEPAGE', 3, 'ANSI_936'],
    [
      'ENTITIES',
      0,
      'MTEXT',
      5,
      '1',
      8,
      '0',
      10,
      0,
      20,
      0,
      40,
      2,
      71,
      5,
      1,
      '{\\fSimSun|b0;@@}\\PR=12%%d \\S1/2; 10^ 3',
    ],
  );
  const chinese = [0xc2, 0xb7];
  const marks = encoded.findIndex((byte, index) => byte === 0x40 && encoded[index + 1] === 0x40);
  encoded.set(chinese, marks);
  expect(buildDrawing(encoded).texts).toMatchObject([
    { lines: ['路', 'R=12° 1/2 10^3'], align: 'center', baseline: 'middle', height: 2 },
  ]);
});

test('what a text says of its columns does not turn it', () => {
  const columns = [101, 'Embedded Object', 10, 1, 20, 0, 11, 40, 21, 115, 40, 65, 41, 0];
  const note = [0, 'MTEXT', 5, '1', 8, '0', 10, 40, 20, 115, 40, 10, 1, 'Splines', ...columns];
  const { texts } = buildDrawing(dxf(['ENTITIES', ...note, 0, 'TEXT', 8, '0', 10, 9, 20, 9, 40, 1, 1, 'After it']));
  expect(texts).toMatchObject([{ lines: ['Splines'], rotation: 0, width: 0 }, { lines: ['After it'] }]);
});

test('areas lie where somebody has sent them, and those that cannot be seen are found last', () => {
  const area = (handle: string, ...more: number[]) => {
    return [0, 'SOLID', 5, handle, 8, '0', ...more, 10, 0, 20, 0, 11, 9, 21, 0, 12, 0, 22, 9, 13, 9, 23, 9];
  };
  const areas = [...area('A'), ...area('B', 440, 0x2000080), ...area('C'), ...area('D', 440, 0x2000000)];
  const order = (handle: string, ...pairs: string[]) => {
    return [0, 'SORTENTSTABLE', 5, handle, 330, '1', ...pairs.flatMap((value, index) => [index % 2 ? 5 : 331, value])];
  };
  const file = dxf(['ENTITIES', ...areas], ['OBJECTS', ...order('E', 'C', 'A', 'A', 'B', 'B', 'C'), ...order('F')]);
  // The file may end after its entities.
  for (const bytes of [file, file.subarray(0, -20)]) {
    const model = buildDrawing(bytes);
    expect(entitiesAt(model, 3, 3, 0.1).map((entity) => model.handles[entity])).toEqual(['B', 'A', 'C', 'D']);
    expect(model.chunks.map(({ opacity }) => opacity)).toEqual([1, 0x80 / 0xff, 0]);
  }
});

test('a text is found before the sign below it, which has a text and an area', () => {
  const text = (handle: string) => [0, 'TEXT', 5, handle, 8, '0', 10, 0, 20, 0, 40, 5, 1, '50'];
  const area = [0, 'SOLID', 8, '0', 10, 0, 20, 0, 11, 9, 21, 0, 12, 0, 22, 9, 13, 9, 23, 9];
  const model = buildDrawing(
    dxf(
      ['BLOCKS', 0, 'BLOCK', 2, 'SIGN', ...area, ...text('1'), 0, 'ENDBLK'],
      ['ENTITIES', 0, 'INSERT', 5, 'A', 8, '0', 2, 'SIGN', ...text('B')],
    ),
  );
  expect(entitiesAt(model, 3, 3, 0.1).map((entity) => model.handles[entity])).toEqual(['B', 'A']);
});

test('a file with nothing but a paper sheet says so', () => {
  const model = buildDrawing(dxf(['ENTITIES', 0, 'VIEWPORT', 67, 1, 0, 'LINE', 67, 1, 10, 0, 20, 0, 11, 5, 21, 5]));
  expect(model.missing).toEqual([{ type: 'LAYOUT', count: 1 }]);
});

test('a file that is not a drawing is refused', () => {
  for (const text of ['', 'Not found', '{"error": 1}\n2\n']) {
    expect(() => buildDrawing(new TextEncoder().encode(text))).toThrow('Not a DXF file');
  }
  const whole = dxf(['ENTITIES', 0, 'LINE', 5, '1', 8, '0', 10, 0, 20, 0, 11, 1, 21, 1]);
  expect(() => buildDrawing(whole.subarray(0, -30))).toThrow('it ends in the middle');
});

test('the line of a note runs from its text to what it is about', () => {
  const line = [304, 'LEADER_LINE{', 10, 0, 20, 0, 91, 0, 305, '}'];
  const leader = [302, 'LEADER{', 290, 1, 10, 4, 20, 3, 11, 1, 21, 0, 40, 2, ...line, 303, '}'];
  const text = [290, 1, 304, '{\\C1;Signal} head', 12, 7, 22, 4, 171, 1, 296, 0];
  const context = [300, 'CONTEXT_DATA{', 40, 1, 41, 1.5, 140, 1, ...text, ...leader, 301, '}'];
  const model = buildDrawing(dxf(['ENTITIES', 0, 'MULTILEADER', 5, 'B', 8, 'NOTES', ...context, 271, 0]));
  const lines = model.chunks.find(({ corners }) => corners === 2);
  expect(lines?.points).toEqual(Float64Array.of(0, 0, 4, 3, 4, 3, 6, 3));
  expect(model.texts).toMatchObject([{ lines: ['Signal head'], x: 7, y: 4, height: 1.5, color: 0xfffffe }]);
});

test.each([
  { what: 'colour 7', color: [62, 7], isSeen: false },
  { what: 'colour 255', color: [62, 255], isSeen: true },
  { what: 'true white', color: [420, 0xffffff], isSeen: true },
  { what: 'a gradient', color: [420, 0xffffff, 450, 1, 421, 0xb4dc8c, 421, 0xd2e6b4], isSeen: false },
  { what: 'a white that stands for colour 7', layer: [62, 7, 420, 0xffffff], color: [], isSeen: false },
  { what: "its layer's own white", layer: [62, 255, 420, 0xffffff], color: [], isSeen: true },
  { what: 'its own white', layer: [62, 7, 420, 0xffffff], color: [420, 0xffffff], isSeen: true },
])('the sheet is seen through an area in $what: $isSeen', ({ layer = [], color, isSeen }) => {
  const corners = [92, 3, 72, 0, 73, 1, 93, 4, ...square(9), 97, 0, 75, 0];
  const { chunks } = buildDrawing(
    dxf(
      ['TABLES', 0, 'LAYER', 2, '0', ...layer],
      ['ENTITIES', 0, 'HATCH', 8, '0', ...color, 2, 'SOLID', 70, 1, 91, 1, ...corners],
    ),
  );
  const opacity = chunks.map(({ corners, colors }) => [corners, (colors[0] ?? 0) >>> 24]);
  // Its outline can be seen even so.
  expect(Object.fromEntries(opacity)).toEqual(isSeen ? { 2: 255, 3: 0 } : { 3: 255 });
});

test.each([
  { ground: 'a dark area', areas: [0x3c3c3c], staysWhite: true },
  { ground: 'the edge of a dark area', areas: [0x3c3c3c], top: 2.2, staysWhite: false },
  { ground: 'a pale area above a dark one', areas: [0x3c3c3c, 0xffcc00], staysWhite: false },
  { ground: 'the sheet', areas: [], staysWhite: false },
])('a white text on $ground stays white: $staysWhite', ({ areas, top = 9, staysWhite }) => {
  const corners = [10, 0, 20, 0, 11, 9, 21, 0, 12, 0, 22, top, 13, 9, 23, top];
  const shapes = areas.flatMap((color) => [0, 'SOLID', 8, '0', 420, color, ...corners]);
  const model = buildDrawing(dxf(['ENTITIES', ...shapes, 0, 'TEXT', 8, '0', 62, 255, 10, 1, 20, 1, 40, 2, 1, 'A 8']));
  expect(model.texts.map((text) => isWhite(model, text))).toEqual([staysWhite]);
  // Whatever lay below it may be hidden.
  for (const layer of model.layers) layer.isOn = false;
  expect(model.texts.map((text) => isWhite(model, text))).toEqual([false]);
});

test('a large drawing loses nothing when it is split into chunks', () => {
  const count = 20_000;
  const lines = Array.from({ length: count }, (_, index) => {
    const [x, y] = [(index * 7919) % 1009, (index * 104729) % 997];
    // Every hundredth line crosses the whole drawing.
    return [0, 'LINE', 5, index.toString(16), 8, '0', 10, x, 20, y, 11, index % 100 ? x + 1 : 1009 - x, 21, y + 1];
  });
  const { chunks } = buildDrawing(dxf(['ENTITIES', ...lines.flat()]));
  const owners = chunks.flatMap((chunk) => [...chunk.owners]);
  expect(chunks.length).toBeGreaterThan(2);
  expect([owners.length, new Set(owners).size]).toEqual([count, count]);
});
