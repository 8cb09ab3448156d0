import type { JsonRecord } from '../../contracts/common.ts';
import type { GeoLayer, GeoValueFormat } from '../../contracts/geo-layers.ts';

/** Builds a feature's popup from text nodes only, so that nothing in the data can become markup. */
export function popupContent(layer: GeoLayer, properties: JsonRecord): HTMLElement {
  const content = document.createElement('div');
  const header = document.createElement('strong');
  header.textContent = layer.title ?? layer.id;
  const list = document.createElement('dl');
  for (const { field, label, format } of layer.popup?.fields ?? []) {
    const term = document.createElement('dt');
    term.textContent = label;
    const value = document.createElement('dd');
    value.textContent = formatPopupValue(properties[field], format);
    list.append(term, value);
  }
  content.append(header, list);
  return content;
}

export function formatPopupValue(value: unknown, format?: GeoValueFormat): string {
  if (value === undefined || value === null || value === '') return '—';
  if (typeof value !== 'number') return typeof value === 'object' ? JSON.stringify(value) : String(value);
  const options: Partial<Record<GeoValueFormat, Intl.NumberFormatOptions>> = {
    integer: { maximumFractionDigits: 0 },
    decimal: { maximumFractionDigits: digitsOf(value, 2) },
    percent: { style: 'percent', maximumFractionDigits: digitsOf(100 * value, 1) },
  };
  const chosen = format && options[format];
  if (!chosen) return String(value);
  // As in the legend, a year has no comma.
  const language = document.documentElement.lang || 'zh-CN';
  return new Intl.NumberFormat(language, { ...chosen, useGrouping: 'min2', signDisplay: 'negative' }).format(value);
}

/** Returns how many decimals to write. A small number keeps two digits, because a low rate isn't 0. */
function digitsOf(value: number, usual: number): number {
  return Math.min(6, Math.max(usual, 1 - Math.floor(Math.log10(Math.abs(value)))));
}
