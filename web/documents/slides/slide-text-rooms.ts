import { asEmu, type SourceShape, type SourceShapeNode } from '@pptx-glimpse/document';
import { EMU_PER_PIXEL } from './slide-text.ts';
import { DEFAULT_MARGIN, DEFAULT_SIDE_MARGIN, heightOfText, longestWord } from './slide-text-heights.ts';

/**
 * How much of a shape is too narrow for text at its left, top, right and bottom. The slide library uses the whole box of
 * each shape, and white letters beside a diamond or an arrow can't be seen.
 */
type Edges = readonly [left: number, top: number, right: number, bottom: number];

const ROUND: Edges = [0.146, 0.146, 0.146, 0.146];
const QUARTERS: Edges = [0.25, 0.25, 0.25, 0.25];
const SIXTHS: Edges = [0.167, 0.167, 0.167, 0.167];
const FIFTHS: Edges = [0.2, 0, 0.2, 0];

/** As shares of the width and height. */
const SHARES: Readonly<Record<string, Edges>> = {
  ellipse: ROUND,
  flowChartConnector: ROUND,
  wedgeEllipseCallout: ROUND,
  diamond: QUARTERS,
  flowChartDecision: QUARTERS,
  triangle: [0.25, 0.5, 0.25, 0],
  flowChartExtract: [0.25, 0.5, 0.25, 0],
  flowChartMerge: [0.25, 0, 0.25, 0.5],
  hexagon: SIXTHS,
  parallelogram: SIXTHS,
  flowChartPreparation: FIFTHS,
  flowChartInputOutput: FIFTHS,
  flowChartManualOperation: FIFTHS,
};

/** These have room for text in their shaft alone. Their first setting is its thickness, as a share of the arrow's. */
const LYING_ARROWS = /^(?:left|right|leftRight|notchedRight)Arrow$/;
const STANDING_ARROWS = /^(?:up|down|upDown)Arrow$/;
const USUAL_SETTING = 50_000;

export function withTextRoom(shape: SourceShapeNode, font: string): SourceShapeNode {
  if (shape.kind !== 'shape' || !shape.textBody || !shape.transform) return shape;
  const { properties, paragraphs } = shape.textBody;
  const edges = edgesOf(shape);
  if (!edges || (properties?.vert ?? 'horz') !== 'horz') return shape;
  const { width, height, flipHorizontal } = shape.transform;
  const { marginLeft = DEFAULT_SIDE_MARGIN, marginRight = DEFAULT_SIDE_MARGIN } = properties ?? {};
  const { marginTop = DEFAULT_MARGIN, marginBottom = DEFAULT_MARGIN } = properties ?? {};
  const [left, top, right, bottom] = flipHorizontal ? [edges[2], edges[1], edges[0], edges[3]] : edges;

  // No word is broken for this. With other fonts than its author's, a text may become longer than its shape is high.
  const room = width - marginLeft - marginRight;
  const longest = Math.max(0, ...paragraphs.map(({ runs }) => longestWord(runs, font) * EMU_PER_PIXEL));
  const narrowed = Math.max(room - (left + right) * width, Math.min(room, longest));
  const isTooLong = heightOfText(paragraphs, narrowed, font) > height * (1 - (top + bottom) / 2);
  const taken = isTooLong || properties?.wrap === 'none' ? 0 : room - narrowed;
  const takenLeft = (taken * left) / (left + right || 1);
  // Text in the middle needs no more than the difference, and the library would make it smaller to fit between both.
  const shared = properties?.anchor === 'middle' ? Math.min(top, bottom) : 0;
  const margins = {
    marginLeft: asEmu(marginLeft + takenLeft),
    marginRight: asEmu(marginRight + taken - takenLeft),
    marginTop: asEmu(marginTop + (top - shared) * height),
    marginBottom: asEmu(marginBottom + (bottom - shared) * height),
  };
  return { ...shape, textBody: { ...shape.textBody, properties: { ...properties, ...margins } } };
}

function edgesOf({ geometry, transform }: SourceShape): Edges | undefined {
  if (!geometry || !transform || !('preset' in geometry)) return undefined;
  const { preset, adjustValues = {} } = geometry;
  const setting = (adjustValues.adj1 ?? adjustValues.adj ?? USUAL_SETTING) / 100_000;
  const beside = Math.max(0, 1 - setting) / 2;
  if (LYING_ARROWS.test(preset)) return [0, beside, 0, beside];
  if (STANDING_ARROWS.test(preset)) return [beside, 0, beside, 0];
  const slope = Math.min(0.5, (setting * Math.min(transform.width, transform.height)) / transform.width);
  if (preset === 'chevron') return [slope, 0, slope, 0];
  return preset === 'homePlate' ? [0, 0, slope / 2, 0] : SHARES[preset];
}
