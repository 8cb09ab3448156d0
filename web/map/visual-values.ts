import type { VisualOutput, VisualValue } from '../../contracts/geo-layers.ts';

/** What the map evaluates for each feature: a value, or an operator followed by its arguments. */
export type StyleValue =
  string | number | boolean | null | readonly StyleValue[] | { readonly [option: string]: StyleValue };

/** Stands for a property that holds no number; below every number that data has. */
const NO_NUMBER = -Number.MAX_VALUE;
export const NO_DATA_COLOR = '#9ca3af';
export const USUAL_FILL_OPACITY = 0.5;

export function colorValue(visual: VisualValue | undefined, otherwise: string): StyleValue {
  return styleValue(visual, otherwise, NO_DATA_COLOR, drawableColor);
}

export function numberValue(visual: VisualValue | undefined, otherwise: number): StyleValue {
  return styleValue(visual, otherwise);
}

/** A label's constant text names the property that it shows. */
export function labelValue(visual: VisualValue | undefined): StyleValue {
  if (visual?.mode !== 'constant') return styleValue(visual, '');
  const field = String(visual.value);
  return ['case', ['has', field], ['to-string', ['get', field]], field];
}

/** A feature without a number is in none of the numbered classes: a road that nobody counted is no empty road. */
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
  // An empty property would count as 0.
  return ['match', ['to-string', property], '', NO_NUMBER, ['to-number', property, NO_NUMBER]];
}

/** Colours may have five or seven digits, which no browser draws: the last one is left out. */
export function drawableColor<Output extends VisualOutput>(output: Output): Output | string {
  if (typeof output !== 'string') return output;
  if (output.length === 6) return output.slice(0, 4);
  return output.length === 8 ? output.slice(0, 7) : output;
}
