import type { VisualOutput, VisualValue } from '../../contracts/geo-layers.ts';

/** A value that the map computes for each feature, either a constant or an operator with its arguments. */
export type StyleValue =
  string | number | boolean | null | readonly StyleValue[] | { readonly [option: string]: StyleValue };

/** Stands for a property without a number. It is lower than any number in the data. */
const NO_NUMBER = -Number.MAX_VALUE;
export const NO_DATA_COLOR = '#9ca3af';
export const USUAL_FILL_OPACITY = 0.5;
/** In pixels. */
export const USUAL_RADIUS = 6;
export const USUAL_WIDTH = 3.5;
const SMALLEST_SIZE = 2;

export function colorValue(visual: VisualValue | undefined, otherwise: string): StyleValue {
  return styleValue(visual, otherwise, NO_DATA_COLOR, drawableColor);
}

export function numberValue(visual: VisualValue | undefined, otherwise: number): StyleValue {
  return styleValue(visual, otherwise);
}

/** Returns the radius or width of features. */
export function sizeValue({ size, color }: Looks, otherwise: number): StyleValue {
  return styleValue(size, otherwise, missingSize({ size, color }, otherwise));
}

/**
 * Returns the colour of features that also have a size. Where that lacks its number, it says nothing, so they are grey.
 * But if the colour shows another field, it still says something.
 */
export function colorOfSized({ size, color }: Looks, otherwise: string): StyleValue {
  const shown = colorValue(color, otherwise);
  if (!isNumeric(size) || showOtherFields({ size, color })) return shown;
  return ['case', hasNumber(size.field), shown, NO_DATA_COLOR];
}

/** How large features are that lack the number for it: never larger than others, and smaller if only that marks them. */
export function missingSize({ size, color }: Looks, otherwise: number): number {
  if (!isNumeric(size)) return otherwise;
  const outputs = size.stops.map(({ output }) => Number(output));
  if (size.mode === 'step') outputs.push(Number(size.default));
  const smallest = Math.min(otherwise, Math.max(SMALLEST_SIZE, Math.min(...outputs)));
  return showOtherFields({ size, color }) ? smallest / 2 : smallest;
}

interface Looks {
  /** The radius or the width. */
  readonly size: VisualValue | undefined;
  readonly color: VisualValue | undefined;
}

/** Whether the colour of features shows something else than their size. */
export function showOtherFields({ size, color }: Looks): boolean {
  return Boolean(size && color && 'field' in size && 'field' in color && size.field !== color.field);
}

function isNumeric(visual: VisualValue | undefined) {
  return visual?.mode === 'step' || visual?.mode === 'continuous';
}

export function hasNumber(field: string): StyleValue {
  return ['!=', numberOf(field), NO_NUMBER];
}

/** A constant text of a label is the name of the property to show. */
export function labelValue(visual: VisualValue | undefined): StyleValue {
  if (visual?.mode !== 'constant') return styleValue(visual, '');
  const field = String(visual.value);
  return ['case', ['has', field], ['to-string', ['get', field]], field];
}

/** A feature without a number belongs to no class. A road where nobody counted isn't an empty road. */
function styleValue(
  visual: VisualValue | undefined,
  otherwise: VisualOutput,
  missing = otherwise,
  draw: (output: VisualOutput) => VisualOutput = (output) => output,
): StyleValue {
  if (!visual) return otherwise;
  if (visual.mode === 'constant') return Array.isArray(visual.value) ? otherwise : draw(visual.value);
  if (visual.mode === 'categorical') {
    const property = ['get', visual.field];
    const values = new Set(visual.categories.map(({ value }) => value));
    const hasBothForms = new Set([...values].map(String)).size < values.size;
    const branches = visual.categories.flatMap(({ value, output }) => [
      // The same code may be a number in the data and a text in the scene.
      hasBothForms ? ['==', property, value] : ['==', ['to-string', property], String(value)],
      draw(output),
    ]);
    return branches.length > 0 ? ['case', ...branches, draw(visual.fallback)] : draw(visual.fallback);
  }
  const number = numberOf(visual.field);
  const stops = visual.stops.flatMap(({ value, output }) => [value, draw(output)]);
  const scale =
    visual.mode === 'step'
      ? ['step', number, draw(visual.default), ...stops]
      : ['interpolate', ['linear'], number, ...stops];
  return ['case', ['==', number, NO_NUMBER], missing, scale];
}

function numberOf(field: string): StyleValue {
  const property = ['get', field];
  // An empty property would otherwise count as 0.
  return ['match', ['to-string', property], '', NO_NUMBER, ['to-number', property, NO_NUMBER]];
}

/** Browsers can't draw colours with five or seven digits, so their last digit is dropped. */
export function drawableColor<Output extends VisualOutput>(output: Output): Output | string {
  if (typeof output !== 'string') return output;
  if (output.length === 6) return output.slice(0, 4);
  return output.length === 8 ? output.slice(0, 7) : output;
}
