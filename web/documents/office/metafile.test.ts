/*
 * Builds small metafiles from lists of whole numbers and checks the SVG that metafileToSvg makes
 * of them, or that it gives undefined. The helpers add the header, the size of each record and the
 * end record, so a test lists only the type and the values that follow the size.
 */
import { expect, test } from 'vitest';
import { metafileToSvg } from './metafile.ts';

/** Creates a picture of 100 by 50 pixels from records of whole numbers. */
function picture(...records: readonly (readonly number[])[]): Uint8Array {
  return pictureOf(records);
}

/**
 * Takes the records as one array, since hundreds of thousands of them spread as arguments can
 * overflow the stack.
 */
function pictureOf(records: readonly (readonly number[])[]): Uint8Array {
  const [width, height] = [100, 50];
  const header = [0, 0, width, height, 0, 0, width * 100, height * 100, 0x464d4520, 0, 0, 0, 0, 0, 0, 0, width, height];
  const all = [[1, ...header, width, height], ...records, [14, 0, 0, 0]];
  return new Uint8Array(
    Int32Array.from(all.flatMap(([type = 0, ...values]) => [type, 8 + values.length * 4, ...values])).buffer,
  );
}

test('the picture of an embedded sheet keeps its backgrounds, lines and text', () => {
  // Two UTF-16 letters share one whole number, so the text needs an even count of them.
  const letters = new Int32Array(new Uint16Array([...'路口'].map((letter) => letter.charCodeAt(0))).buffer);
  const svg = metafileToSvg(
    picture(
      // Twice as many units as pixels.
      [17, 8],
      [9, 200, 100],
      [11, 100, 50],
      [39, 7, 0, 0x0000ff, 0],
      [37, 7],
      [76, 0, 0, 0, 0, 20, 10, 40, 20, 0xf00021, ...Array<number>(15).fill(0)],
      [27, 0, 0],
      [54, 200, 100],
      [84, 0, 0, 0, 0, 2, 0, 0, 20, 40, letters.length * 2, 76, 0, 0, 0, 0, 0, 0, ...letters],
    ),
  );
  expect(svg).toContain('viewBox="0 0 100 50"');
  expect(svg).toContain('<path d="M10 5L30 5 30 15 10 15Z" fill="#ff0000"/>');
  expect(svg).toContain('d="M0 0L100 50"');
  expect(svg).toMatch(/<text x="10"[^>]*>路口</);
});

test('an empty picture or a file of another kind is not converted', () => {
  expect(metafileToSvg(picture())).toBeUndefined();
  expect(metafileToSvg(new TextEncoder().encode('not a picture'))).toBeUndefined();
});

test('a chart of many points keeps its letters, or counts as a picture that can’t be shown', () => {
  const letters = [84, 0, 0, 0, 0, 2, 0, 0, 20, 40, 1, 76, 0, 0, 0, 0, 0, 0, 0x41];
  // Records of type 0 draw nothing, but they count towards the limit on records.
  const chart = (points: number) => pictureOf([...Array<number[]>(points).fill([0]), letters]);
  expect(metafileToSvg(chart(300_000))).toMatch(/>A</);
  expect(metafileToSvg(chart(1_000_000))).toBeUndefined();
});

test('a record draws nothing that lies outside of it, however much it claims', () => {
  const claimed = 20_000_000;
  const bitmap = [81, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 80, 0, 80, claimed, 0, 0, 10, 10];
  // Claims 100 points but holds two. Reading the third throws, even though the file goes on with
  // other records.
  const line = [4, 0, 0, 0, 0, 100, 1, 1, 2, 2];
  expect(metafileToSvg(picture(bitmap))?.length).toBeLessThan(1_000);
  expect(metafileToSvg(picture(line, ...Array<number[]>(100).fill([14, 0, 0, 0])))).toBeUndefined();
});
