/*
 * Reads an untyped value into one of seven geometry shapes, chosen by its `kind`, or reports one
 * general fault for the whole value. The exported rule wraps the value in a `Fields` reader, and
 * `readGeometry` reads just the members that belong to that kind. A required member that cannot be
 * read makes `complete` yield undefined, which travels back to the rule, where the general fault
 * is raised.
 */
import { asRecord } from '../common.ts';
import { boolean, Fields, fault, finite, listOf, positive, type Rule, text } from '../parser-kit.ts';
import { CAD_MAX_POINTS, type CadPoint } from './cad-types.ts';
import { parsePoint2, parsePointArray } from './cad-validation.ts';

/** The geometry of one inspected entity. Angles are in degrees. */
export type CadGeometry =
  | { kind: 'line'; start: CadPoint; end: CadPoint }
  | { kind: 'polyline'; points: CadPoint[]; closed: boolean /** One for each point. */; bulges?: number[] }
  | { kind: 'circle'; center: CadPoint; radius: number }
  | { kind: 'arc'; center: CadPoint; radius: number; startAngle: number; endAngle: number }
  | { kind: 'point'; position: CadPoint }
  | { kind: 'text'; position: CadPoint; height: number; rotationDeg: number }
  | {
      kind: 'insert';
      name: string;
      position: CadPoint;
      rotationDeg: number;
      scale: [x: number, y: number, z: number];
    };

/**
 * A value that is not a record is read as an empty object. Its `kind` is then undefined, so it
 * ends in the same fault as an unknown kind.
 */
export const parseCadGeometry: Rule<CadGeometry> = (value, path, findings) => {
  const geometry = readGeometry(new Fields(asRecord(value) ?? {}, path, findings));
  const invalid = fault('invalid_type', 'Invalid or unsupported CAD entity geometry.');
  return geometry ?? findings.report(invalid, path, value);
};

function readGeometry(fields: Fields): CadGeometry | undefined {
  // Points go through `check`, so their rule is given a path and can report for itself. The two
  // number helpers just return undefined and rely on the caller's fault.
  const point = (key: string) => fields.check(key, parsePoint2);
  const number = (key: string) => finite()(fields.raw(key));
  const size = (key: string) => positive(fields.raw(key));
  switch (fields.raw('kind')) {
    case 'line':
      return fields.complete({ kind: 'line', start: point('start'), end: point('end') });
    case 'polyline': {
      const points = fields.check('points', parsePointArray(1, CAD_MAX_POINTS));
      const bulges = listOf(finite())(fields.raw('bulges'));
      // With 4 points, 4 bulges pass, while 3 or 5 make the whole polyline invalid. Leaving the
      // bulges out is fine.
      const isMatching = bulges === undefined || bulges.length === points?.length;
      const closed = boolean(fields.raw('closed'));
      return isMatching ? fields.complete({ kind: 'polyline', points, closed, bulges }, ['bulges']) : undefined;
    }
    case 'circle':
      return fields.complete({ kind: 'circle', center: point('center'), radius: size('radius') });
    case 'arc':
      return fields.complete({
        kind: 'arc',
        center: point('center'),
        radius: size('radius'),
        startAngle: number('startAngle'),
        endAngle: number('endAngle'),
      });
    case 'point':
      return fields.complete({ kind: 'point', position: point('position') });
    case 'text':
      return fields.complete({
        kind: 'text',
        position: point('position'),
        height: size('height'),
        rotationDeg: number('rotationDeg'),
      });
    case 'insert':
      return fields.complete({
        kind: 'insert',
        name: text(255)(fields.raw('name')),
        position: point('position'),
        rotationDeg: number('rotationDeg'),
        scale: scale(fields.raw('scale')),
      });
    default:
      return undefined;
  }
}

function scale(value: unknown): [number, number, number] | undefined {
  // `[1, 1]` leaves `z` undefined and is refused, as is a list with a fourth number. Comparing
  // with undefined, instead of testing for truth, lets a factor of 0 through.
  const [x, y, z, ...rest] = listOf(finite(), 3)(value) ?? [];
  return x === undefined || y === undefined || z === undefined || rest.length > 0 ? undefined : [x, y, z];
}
