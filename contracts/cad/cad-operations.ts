/*
 * Turns untyped input into targets, layer maps, selectors and edit operations, and reports what
 * does not fit. The rules share one pattern: make sure of a record, read the member that names the
 * variant, refuse members foreign to that variant, then read its own members and test them for
 * completeness. Operations build on the other rules here, since five-member edits and simple
 * deletions alike name their entities through a selector. Nothing is carried out in this code; it
 * only produces plain objects.
 */
import {
  complete,
  elements,
  type Fields,
  fault,
  finite,
  matching,
  oneOf,
  positive,
  type Rule,
  record,
  rule,
  text,
} from '../parser-kit.ts';
import {
  CAD_ENTITY_TYPES,
  CAD_MAX_OPERATIONS,
  CAD_MAX_POINTS,
  CAD_MAX_TEXT_LENGTH,
  type CadEntityType,
  type CadPoint,
} from './cad-types.ts';
import {
  EPSG_CODE,
  HANDLE,
  isOrdered,
  optionalBoolean,
  optionalInteger,
  parseLayerName,
  parsePoint2,
  parsePointArray,
  rejectUnknown,
} from './cad-validation.ts';

/**
 * The position of a drawing, the selection of entities, and the operations of an edit. The CAD engine carries them out.
 */

const MAX_LAYER_MAP_ENTRIES = 200;
const MAX_COPIES = 100;

/** The coordinate system of a drawing that was made from geographic data. */
export type CadTarget =
  { kind: 'epsg'; code: string } | { kind: 'local'; origin: CadPoint; rotationDeg: number; scale: number };

/**
 * In the bounds variant, `layer` and `entityType` narrow the selection further. In the layer
 * variant the layer is required and only the type is optional.
 */
export type CadSelector =
  | { kind: 'handle'; handle: string }
  | { kind: 'layer'; layer: string; entityType?: CadEntityType }
  | { kind: 'bounds'; min: CadPoint; max: CadPoint; layer?: string; entityType?: CadEntityType };

export type CadOperation =
  | { op: 'move'; selector: CadSelector; dx: number; dy: number }
  | { op: 'copy'; selector: CadSelector; dx: number; dy: number; count?: number }
  | { op: 'delete'; selector: CadSelector }
  | { op: 'setLayer'; selector: CadSelector; layer: string }
  | { op: 'drawPolyline'; layer: string; points: CadPoint[]; closed?: boolean }
  | { op: 'drawText'; layer: string; position: CadPoint; text: string; height: number; rotationDeg?: number }
  | { op: 'drawHatch'; layer: string; boundary: CadPoint[] }
  | { op: 'insertBlock'; layer: string; name: string; position: CadPoint; rotationDeg?: number; scale?: number };

/**
 * The kind is settled first because the allowed members depend on it. An unsupported kind has been
 * reported by `required` and falls through to the last return.
 */
export const parseTarget: Rule<CadTarget> = (value, path, findings) => {
  const target = record(value, path, findings, fault('invalid_type', 'target must be an object.'));
  if (!target) return undefined;
  const kind = target.required(
    'kind',
    oneOf(['epsg', 'local']),
    fault('unsupported_value', 'target.kind must be "epsg" or "local".'),
  );
  if (kind === 'epsg') {
    rejectUnknown(target, ['kind', 'code']);
    const invalid = fault('unsupported_value', 'EPSG code must look like EPSG:32651.');
    return complete({ kind, code: target.required('code', matching(EPSG_CODE, 40), invalid) });
  }
  if (kind === 'local') {
    rejectUnknown(target, ['kind', 'origin', 'rotationDeg', 'scale']);
    // Rotation and scale default to 0 and 1 only when they are absent. Asking `has` first keeps a
    // bad value from turning into the default: a scale of -2 becomes undefined and makes the
    // target incomplete.
    const local = complete({
      kind,
      origin: target.check('origin', parsePoint2),
      rotationDeg: target.has('rotationDeg') ? finite()(target.raw('rotationDeg')) : 0,
      scale: target.has('scale') ? positive(target.raw('scale')) : 1,
    });
    const message = 'local target requires origin, finite rotationDeg and scale > 0.';
    // One message covers all three members, so it also appears when only the origin is at fault.
    return local ?? findings.report(fault('out_of_range', message), path, value);
  }
  return undefined;
};

/** Maps the key of each feature to the layer on which it is drawn. */
export const parseLayerMap: Rule<Record<string, string>> = (value, path, findings) => {
  // The same fault serves for a value that is not an object, an empty map and a map with more than
  // 200 entries.
  const invalid = fault('invalid_type', `layerMap must contain 1..${MAX_LAYER_MAP_ENTRIES} entries.`);
  const map = record(value, path, findings, invalid);
  if (!map) return undefined;
  const keys = Object.keys(map.value);
  if (keys.length === 0 || keys.length > MAX_LAYER_MAP_ENTRIES) return findings.report(invalid, path, value);
  const layers = new Map<string, string>();
  // The loop goes on after a bad entry, so one pass reports every key that needs attention.
  for (const key of keys) {
    const layer = map.check(key, parseLayerName);
    // Assigning to this name would change the map's prototype instead of adding an entry.
    const isName = text(120)(key) !== undefined && key !== '__proto__';
    if (isName && layer !== undefined) layers.set(key, layer);
    else map.fail(key, fault('invalid_type', 'layerMap keys and values must be non-empty strings.'));
  }
  // Keys from `Object.keys` are distinct, so equal sizes mean that each entry was accepted. A
  // single refused entry discards the map; a partial one is never returned.
  return layers.size === keys.length ? Object.fromEntries(layers) : undefined;
};

export const parseSelector: Rule<CadSelector> = (value, path, findings) => {
  const selector = record(value, path, findings, fault('invalid_type', 'selector must be an object.'));
  if (!selector) return undefined;
  const kind = selector.required(
    'kind',
    oneOf(['handle', 'layer', 'bounds']),
    fault('unsupported_value', 'selector.kind must be handle, layer or bounds.'),
  );
  if (kind === 'handle') {
    rejectUnknown(selector, ['kind', 'handle']);
    const invalid = fault('invalid_type', 'handle must be 1..16 uppercase hex characters.');
    return complete({ kind, handle: selector.required('handle', matching(HANDLE, 16), invalid) });
  }
  if (kind === 'layer') {
    rejectUnknown(selector, ['kind', 'layer', 'entityType']);
    const layer = selector.check('layer', parseLayerName);
    return complete({ kind, layer, entityType: selector.checkOptional('entityType', parseEntityType) }, ['entityType']);
  }
  if (kind === 'bounds') {
    rejectUnknown(selector, ['kind', 'layer', 'entityType', 'min', 'max']);
    const layer = selector.checkOptional('layer', parseLayerName);
    // A layer that was given but cannot be read stops here. Since `layer` is optional in the final
    // check, going on would yield a selector without it, which would reach entities on other
    // layers too.
    if (selector.has('layer') && layer === undefined) return undefined;
    const entityType = selector.checkOptional('entityType', parseEntityType);
    const extents = complete({ min: selector.check('min', parsePoint2), max: selector.check('max', parsePoint2) });
    if (extents && isOrdered(extents))
      return complete({ kind, ...extents, layer, entityType }, ['layer', 'entityType']);
    // This is reached when the corners are in the wrong order, and also when either corner is
    // missing or unreadable.
    return findings.report(fault('out_of_range', 'bounds min must not exceed max.'), path, value);
  }
  return undefined;
};

export const parseEntityType: Rule<CadEntityType> = rule(
  oneOf(CAD_ENTITY_TYPES),
  fault('unsupported_value', 'Unsupported CAD entity type.'),
);

export const parseOperations: Rule<CadOperation[]> = (value, path, findings) => {
  // The length is tested before any item is read, so an oversized list is refused without parsing
  // its operations. An empty list is a fault as well.
  if (!Array.isArray(value) || value.length === 0 || value.length > CAD_MAX_OPERATIONS) {
    const message = `operations must contain 1..${CAD_MAX_OPERATIONS} items.`;
    return findings.report(fault('out_of_range', message), path, value);
  }
  // Each operation is parsed with its own path `at`, which lets its findings point to the item
  // instead of the list.
  return elements(value, path, (operation, at) => parseOperation(operation, at, findings));
};

export const parseOperation: Rule<CadOperation> = (value, path, findings) => {
  const operation = record(value, path, findings, fault('invalid_type', 'operation must be an object.'));
  return operation && readOperation(operation);
};

function readOperation(operation: Fields): CadOperation | undefined {
  // `op` is added to each list here, so the cases name only the members that are special to them.
  const allow = (...members: string[]) => rejectUnknown(operation, ['op', ...members]);
  // These helpers are functions, not values, because calling one reads the member and may report
  // it. Read up front, a `delete` would be faulted for lacking `dx` or `layer`.
  const selector = () => operation.check('selector', parseSelector);
  const layer = () => operation.check('layer', parseLayerName);
  const number = (key: string) =>
    operation.required(key, finite(), fault('invalid_type', `${key} must be a finite number.`));
  const rotationDeg = () =>
    operation.optional('rotationDeg', finite(), fault('invalid_type', 'rotationDeg must be finite.'));

  switch (operation.raw('op')) {
    case 'move':
      allow('selector', 'dx', 'dy');
      return complete({ op: 'move', selector: selector(), dx: number('dx'), dy: number('dy') });
    case 'copy': {
      allow('selector', 'dx', 'dy', 'count');
      // The selector and the offsets are read before the count is judged, so their findings are
      // not lost when the count ends the case early.
      const moved = { selector: selector(), dx: number('dx'), dy: number('dy') };
      const count = optionalInteger(operation, 'count', 1);
      // A count of 100 passes and 101 is refused. An absent count stays undefined and is left out
      // of the operation; no default is filled in here.
      if (count !== undefined && count > MAX_COPIES) {
        return operation.fail('count', fault('out_of_range', `count must be <= ${MAX_COPIES}.`));
      }
      return complete({ op: 'copy', ...moved, count }, ['count']);
    }
    case 'delete':
      allow('selector');
      return complete({ op: 'delete', selector: selector() });
    case 'setLayer':
      allow('selector', 'layer');
      return complete({ op: 'setLayer', selector: selector(), layer: layer() });
    case 'drawPolyline': {
      allow('layer', 'points', 'closed');
      // Two points are the fewest that make a drawn line, so the lower limit is 2. Inspected
      // polylines may have a single point.
      const shape = { layer: layer(), points: operation.check('points', parsePointArray(2, CAD_MAX_POINTS)) };
      return complete({ op: 'drawPolyline', ...shape, closed: optionalBoolean(operation, 'closed') }, ['closed']);
    }
    case 'drawText': {
      allow('layer', 'position', 'text', 'height', 'rotationDeg');
      const missing = fault('missing_text_field', 'text is required.');
      const label = {
        layer: layer(),
        position: operation.check('position', parsePoint2),
        text: operation.required('text', text(CAD_MAX_TEXT_LENGTH), missing),
        height: operation.required('height', positive, fault('out_of_range', 'height must be > 0.')),
      };
      return complete({ op: 'drawText', ...label, rotationDeg: rotationDeg() }, ['rotationDeg']);
    }
    // A boundary needs at least three points, the fewest that can enclose an area.
    case 'drawHatch':
      allow('layer', 'boundary');
      return complete({
        op: 'drawHatch',
        layer: layer(),
        boundary: operation.check('boundary', parsePointArray(3, CAD_MAX_POINTS)),
      });
    case 'insertBlock': {
      allow('layer', 'name', 'position', 'rotationDeg', 'scale');
      // Layer and position are read before the name, while the finished operation lists the name
      // between them. The split affects the order of findings, not the result.
      const place = { layer: layer(), position: operation.check('position', parsePoint2) };
      const missing = fault('missing_text_field', 'block name is required.');
      const name = operation.required('name', text(255), missing);
      // Both members may be absent. The scale is one positive number for the whole block, unlike
      // inspected inserts, which carry a factor for each axis.
      const turned = {
        rotationDeg: rotationDeg(),
        scale: operation.optional('scale', positive, fault('out_of_range', 'scale must be > 0.')),
      };
      return complete({ op: 'insertBlock', layer: place.layer, name, position: place.position, ...turned }, [
        'rotationDeg',
        'scale',
      ]);
    }
    default:
      return operation.fail('op', fault('unsupported_value', 'Unsupported CAD operation.'));
  }
}
