/*
 * Handles what an agent runtime says it can do, in two steps. The parser turns an unknown value
 * into a typed one or into findings, and the matcher then compares a typed value with what this
 * build needs. The functions share no mutable state. They are tied together by the imported
 * version constants and the list of UI kinds, so changing one of these moves the defaults, the
 * parser and the matcher at once.
 */
import type { ParseResult } from './diagnostic.ts';
import { boolean, complete, type Fault, listOf, oneOf, parse, record, text } from './parser-kit.ts';
import { BRIDGE_ENVELOPE_SCHEMA_VERSION, GEO_ENVELOPE_VERSION, PI_RUNTIME_MINIMUM } from './version.ts';

/** The abilities that an agent runtime declares, and whether they are enough for this build. */

export const SUPPORTED_EXTENSION_UI_KINDS = ['select', 'confirm', 'input', 'editor', 'notify'] as const;
/**
 * Derived from the list, so a kind added there widens this type, the parser and the matcher
 * without further edits.
 */
export type ExtensionUiKind = (typeof SUPPORTED_EXTENSION_UI_KINDS)[number];

export interface RuntimeCapabilities {
  piVersion: string;
  bridgeVersion: number;
  geoSceneVersion: string;
  extensionUiKinds: ExtensionUiKind[];
  eventReplay: boolean;
}

export interface CapabilityMismatch {
  field: keyof RuntimeCapabilities;
  message: string;
  /**
   * Left out for missing UI kinds, whose message already names them.
   */
  expected?: number | string;
  received: unknown;
}

export type CapabilityMatch =
  | { ok: true; capabilities: RuntimeCapabilities }
  | { ok: false; capabilities: RuntimeCapabilities; mismatches: CapabilityMismatch[] };

/** Returns the capabilities assumed for a runtime that declares none. */
export function runtimeCapabilities(piVersion: string = PI_RUNTIME_MINIMUM): RuntimeCapabilities {
  // The kinds are spread into a new array, so a caller that changes its result leaves the shared
  // list alone.
  return {
    piVersion,
    bridgeVersion: BRIDGE_ENVELOPE_SCHEMA_VERSION,
    geoSceneVersion: GEO_ENVELOPE_VERSION,
    extensionUiKinds: [...SUPPORTED_EXTENSION_UI_KINDS],
    eventReplay: true,
  };
}

export function parseRuntimeCapabilities(value: unknown): ParseResult<RuntimeCapabilities> {
  return parse((findings) => {
    const capabilities = record(value, 'capabilities', findings, {
      code: 'invalid_type',
      message: 'Runtime capabilities must be an object.',
    });
    // Without an object there are no fields to read, so the checks below would have nothing to
    // work on.
    if (!capabilities) return undefined;
    // The message is built from the raw value because the typed one doesn't exist yet.
    // JSON.stringify keeps the types apart: a number 2 reads as 2, a string as "2".
    const version = (key: string, expected: number | string): Fault => ({
      code: 'unknown_schema_version',
      message: `Unsupported ${key} ${JSON.stringify(capabilities.raw(key))}.`,
      expected,
      received: true,
    });
    // No check returns early from here on, so one run looks at all five fields even if the first
    // is bad.
    const piVersion = capabilities.required('piVersion', text(), {
      code: 'invalid_type',
      message: 'piVersion must be a non-empty string.',
    });
    const bridgeVersion = capabilities.required(
      'bridgeVersion',
      oneOf([BRIDGE_ENVELOPE_SCHEMA_VERSION]),
      version('bridgeVersion', BRIDGE_ENVELOPE_SCHEMA_VERSION),
    );
    const geoSceneVersion = capabilities.required(
      'geoSceneVersion',
      oneOf([GEO_ENVELOPE_VERSION]),
      version('geoSceneVersion', GEO_ENVELOPE_VERSION),
    );
    // This concerns kinds outside the list. Kinds that are absent from a valid list are left to
    // matchCapabilities.
    const extensionUiKinds = capabilities.required('extensionUiKinds', listOf(oneOf(SUPPORTED_EXTENSION_UI_KINDS)), {
      code: 'unsupported_value',
      message: 'extensionUiKinds contains an unsupported value.',
    });
    const eventReplay = capabilities.required('eventReplay', boolean, {
      code: 'invalid_type',
      message: 'eventReplay must be a boolean.',
    });
    return complete({ piVersion, bridgeVersion, geoSceneVersion, extensionUiKinds, eventReplay });
  });
}

/** Reports where the capabilities fall short of what this build needs. It never corrects them. */
export function matchCapabilities(capabilities: RuntimeCapabilities): CapabilityMatch {
  // Every comparison adds to this list instead of returning, so one call reports all shortfalls
  // together.
  const mismatches: CapabilityMismatch[] = [];
  if (capabilities.bridgeVersion !== BRIDGE_ENVELOPE_SCHEMA_VERSION) {
    mismatches.push({
      field: 'bridgeVersion',
      message: 'Bridge envelope version is incompatible.',
      expected: BRIDGE_ENVELOPE_SCHEMA_VERSION,
      received: capabilities.bridgeVersion,
    });
  }
  if (capabilities.geoSceneVersion !== GEO_ENVELOPE_VERSION) {
    mismatches.push({
      field: 'geoSceneVersion',
      message: 'Geo scene version is incompatible.',
      expected: GEO_ENVELOPE_VERSION,
      received: capabilities.geoSceneVersion,
    });
  }
  // Numeric collation compares runs of digits as numbers, so 0.10.0 counts as newer than 0.9.0. A
  // plain string comparison would put it first, because "1" sorts before "9". Newer versions than
  // the minimum pass.
  if (capabilities.piVersion.localeCompare(PI_RUNTIME_MINIMUM, 'en', { numeric: true }) < 0) {
    mismatches.push({
      field: 'piVersion',
      message: `Pi runtime is older than minimum ${PI_RUNTIME_MINIMUM}.`,
      expected: PI_RUNTIME_MINIMUM,
      received: capabilities.piVersion,
    });
  }
  // The check runs from the needed kinds to the declared ones, so order and duplicates don't
  // matter.
  const missing = SUPPORTED_EXTENSION_UI_KINDS.filter((kind) => !capabilities.extensionUiKinds.includes(kind));
  if (missing.length > 0) {
    const kinds = missing.join(', ');
    mismatches.push({ field: 'extensionUiKinds', message: `Missing extension UI kinds: ${kinds}.`, received: kinds });
  }
  return mismatches.length === 0 ? { ok: true, capabilities } : { ok: false, capabilities, mismatches };
}
