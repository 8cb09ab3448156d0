/*
 * Measures whether checking maps and citations slows down in proportion to their size. Each case
 * builds its input for a given share, and the growth helper times it at a quarter and at full
 * size. The builders run before the clock starts, so only parsing or compiling is measured. Each
 * run also reports whether the input was accepted, because a quick refusal would otherwise look
 * like a fast result.
 */
import { parseCitationRegistryStructured } from '../../contracts/citation.ts';
import { compileCitations } from '../../contracts/citation-compiler.ts';
import { parseGeoSceneStructured } from '../../contracts/geo.ts';
import { median } from '../support/median.ts';

/**
 * The largest records that the contracts accept. The baseline is four times the time for a quarter of the record. As
 * long as both are similar, the cost grows only linearly.
 */
export default async function bench() {
  return [
    growth('Map scene with 256 KiB of inline features', (share) => {
      const scene = mapScene(200 * share);
      return () => parseGeoSceneStructured(scene).ok;
    }),
    growth('Citation registry of 8 MiB', (share) => {
      // With five-digit indices, a source and its evidence take 655 characters as JSON, so 12,800
      // pairs come to 8,384,000, just under the 8,388,608 of 8 MiB.
      const registry = citationRegistry(Math.floor(12_800 * share));
      return () => parseCitationRegistryStructured(registry).ok;
    }),
    growth('Report of 1 MB with 2,000 citation markers', (share) => {
      // The registry holds e_0 up to the last index that the report cites, so no marker may end up
      // unavailable. A paragraph has at most 511 characters, which gives about 1 MB for 2,000 of
      // them.
      const registry = citationRegistry(2_000 * share);
      const paragraph = (index: number) => `${'Traffic flows. `x` '.repeat(26)}[[cite:e_${index}]]\n\n`;
      const report = Array.from({ length: 2_000 * share }, (_, index) => paragraph(index)).join('');
      return () => compileCitations(report, registry).unavailableIds.length === 0;
    }),
    growth('Report of 1 MB that is only line feeds', (share) => {
      const registry = citationRegistry(1);
      const report = `${'\n'.repeat(1_000_000 * share)}x`;
      return () => compileCitations(report, registry).references.length === 0;
    }),
  ];
}

/**
 * If a quarter takes 2 ms, the baseline is 8 ms. Linear work then also takes about 8 ms, while
 * quadratic work would take about 32 ms.
 */
function growth(name: string, prepare: (share: number) => () => boolean) {
  const quarter = milliseconds(prepare(0.25));
  return { name, value: milliseconds(prepare(1)), unit: 'ms', baseline: quarter * 4 };
}

/** Returns the median of several runs after some to warm up. */
function milliseconds(run: () => boolean): number {
  const times = Array.from({ length: 15 }, () => {
    const start = performance.now();
    if (!run()) throw new Error('The record was refused.');
    return performance.now() - start;
  });
  // The first five of the 15 times are dropped, so the median covers ten.
  return median(times.slice(5));
}

function mapScene(roads: number) {
  // All points and all roads are the same two objects, so changing one would change them all. As
  // JSON a road takes 1,293 characters, and 200 of them with commas about 258,800, a little below
  // 256 KiB.
  const coordinates = Array(57).fill([120.12345, 30.54321]);
  const feature = { type: 'Feature', properties: { name: 'Road' }, geometry: { type: 'LineString', coordinates } };
  const features = Array(roads).fill(feature);
  return {
    view: { mode: 'camera', center: [120, 30], zoom: 9 },
    basemap: { id: 'light' },
    sources: [{ id: 'roads', type: 'geojson-inline', data: { type: 'FeatureCollection', features } }],
    layers: [],
    metadata: { title: 'Roads' },
  };
}

function citationRegistry(count: number) {
  const sha256 = 'a'.repeat(64);
  const content = {
    kind: 'file',
    scope: 'session',
    path: 'data/a.csv',
    mimeType: 'text/csv',
    sha256,
    size: 1,
  } as const;
  const indices = Array.from({ length: count }, (_, index) => index);
  return {
    protocol: 're-zuriziza',
    version: '3.0',
    sources: indices.map((index) => {
      const sourceVersionId = `sv_${index}`;
      return { sourceVersionId, sourceKey: `session:${index}`, title: 'Counts', acquiredAt: '2026-08-16', content };
    }),
    evidence: indices.map((index) => {
      // Rows count from 1, so evidence 0 points to row 1. Evidence and source share their index,
      // which keeps every sourceVersionId resolvable.
      const locator = { kind: 'table', rowStart: 1 + index } as const;
      const text = 'Counted at the crossing. '.repeat(10);
      return {
        evidenceId: `e_${index}`,
        sourceVersionId: `sv_${index}`,
        locator,
        contentKind: 'excerpt',
        text,
      } as const;
    }),
    schemaVersion: 2,
    sessionId: 'ws_1',
  } as const;
}
