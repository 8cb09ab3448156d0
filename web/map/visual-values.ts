import type { VisualOutput, VisualValue } from '../../contracts/geo-layers.ts';

/** A value that the map computes for each feature, either a constant or an operator with its arguments. */
export type StyleValue =
  string | number | boolean | null | readonly StyleValue[] | { readonly [option: string]: StyleValue };

/** Stands for a property without a number. It is lower than any number in the data. */
const NO_NUMBER = -Number.MAX_VALUE;
export const NO_DATA_COLOR = '#9ca3af';
export const USUAL_FILL_OPACITY = 0.5;

export function colorValue(visual: VisualValue | undefined, otherwise: string): StyleValue {
  return styleValue(visual, otherwise, NO_DATA_COLOR, drawableColor);
}

export function numberValue(visual: VisualValue | undefined, otherwise: number): StyleValue {
  return styleValue(visual, otherwise);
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
    const branches = visual.categories.flatMap(({ value, output }) => [
      ['==', ['get', visual.field], value],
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
