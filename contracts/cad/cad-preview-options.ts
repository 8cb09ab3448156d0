/*
 * Reads the optional settings of a preview: an area, a choice of layers and a size in pixels. Each
 * setting is checked by itself, so a bad one is reported and left out while the others are still
 * returned. Only a value that is not an object yields no options at all.
 */
import { asRecord } from '../common.ts';
import { complete, Fields, fault, present, type Rule, record } from '../parser-kit.ts';
import type { CadExtents } from './cad-types.ts';
import { optionalInteger, parseLayerName, parsePoint2, parseStringList, rejectUnknown } from './cad-validation.ts';

/**
 * Both pixel limits are inclusive: 256 and 4096 pass, 255 and 4097 do not.
 */
const MINIMUM_PIXELS = 256;
const MAXIMUM_PIXELS = 4_096;
const MAX_LAYERS = 64;

/**
 * What the preview of a verified drawing covers. The names of the preview's files contain a digest of these members in
 * this order.
 */
export interface CadPreviewOptions {
  bounds?: CadExtents;
  layers?: string[];
  width?: number;
  height?: number;
}

/** Returns the options that are valid and reports the others. */
export const parsePreviewOptions: Rule<CadPreviewOptions> = (value, path, findings) => {
  const options = record(value, path, findings, fault('invalid_type', 'previewOptions must be an object.'));
  if (!options) return undefined;
  rejectUnknown(options, ['bounds', 'layers', 'width', 'height']);
  return present({
    bounds: options.checkOptional('bounds', parseBounds),
    layers: options.checkOptional('layers', parseLayers),
    width: pixels(options, 'width'),
    height: pixels(options, 'height'),
  });
};

const parseBounds: Rule<CadExtents> = (value, path, findings) => {
  // A value that is not a record becomes an empty object, so both corners are missing and the
  // fault below is reported.
  const bounds = new Fields(asRecord(value) ?? {}, path, findings);
  rejectUnknown(bounds, ['min', 'max']);
  const extents = complete({ min: bounds.check('min', parsePoint2), max: bounds.check('max', parsePoint2) });
  // The comparison is strict on both axes. From `[0, 0]` to `[10, 0]` the height is zero, so the
  // area is refused.
  if (extents && extents.min[0] < extents.max[0] && extents.min[1] < extents.max[1]) return extents;
  return findings.report(fault('out_of_range', 'Preview bounds must have positive width and height.'), path, value);
};

const parseLayers: Rule<string[]> = (value, path, findings) => {
  const layers = parseStringList(MAX_LAYERS, parseLayerName)(value, path, findings);
  // An empty list is refused instead of being taken as "all layers"; to leave the choice open, the
  // member has to be absent.
  return layers?.length ? layers : findings.report(fault('out_of_range', 'Select at least one layer.'), path, value);
};

function pixels(options: Fields, key: string): number | undefined {
  const found = optionalInteger(options, key, MINIMUM_PIXELS);
  // Undefined means that the option is absent or was already refused by the lower limit, so there
  // is nothing left to compare.
  if (found === undefined || found <= MAXIMUM_PIXELS) return found;
  return options.fail(key, fault('out_of_range', `Preview dimensions cannot exceed ${MAXIMUM_PIXELS} pixels.`));
}
