import { parseCadCanvasSelection } from '../../contracts/canvas-cad.ts';
import { asRecord } from '../../contracts/common.ts';
import { i18n } from '../i18n/i18n.ts';

const LISTED_LAYERS = 2;

/**
 * Describes what the user has selected in a view, so that selections can be told apart. Returns nothing if nothing is
 * selected.
 */
export function selectionName(selection: unknown): string | undefined {
  const { summary } = asRecord(selection) ?? {};
  if (typeof summary === 'string') return summary;
  const { count = 0, layers = [] } = parseCadCanvasSelection(selection) ?? {};
  if (count === 0) return undefined;
  const named = layers.slice(0, LISTED_LAYERS);
  const parts = [i18n.t('canvas.cad.entities', { count }), ...named];
  return parts.join(', ') + (layers.length > named.length ? ' …' : '');
}
