/*
 * Checks a decoded module manifest and rebuilds it from the members it knows, going on after a
 * fault so that one run reports several. The top-level texts are read first, then entrypoints and
 * contributes, and last the presentation, because its entries may refer only to skill paths and
 * asset ids that were accepted before. One Findings object passes through all steps, and a helper
 * that returns nothing doesn't end the run. The value is withheld at the end if an error was
 * collected. The check for directory names stands apart and isn't part of parsing.
 */
import { asRecord } from './common.ts';
import type { ParseResult } from './diagnostic.ts';
import {
  complete,
  type Fault,
  Fields,
  type Findings,
  fault,
  list,
  listOf,
  matching,
  members,
  oneOf,
  parse,
  present,
  type Reader,
  record,
  shape,
  text,
} from './parser-kit.ts';
import { unknownVersionDiagnostic } from './version.ts';

/**
 * The `manifest.json` at the root of a module package. It says what the module is, what it needs, and which files, data
 * and views it adds to a conversation.
 */

export const MODULE_MANIFEST_VERSION = 2;
/**
 * The type, the reader and the fault's message are all derived from this list, so a new value
 * needs to be added only here.
 */
export const MODULE_TYPES = ['module', 'capability', 'domain'] as const;
export type ModuleType = (typeof MODULE_TYPES)[number];

export interface ModuleManifest {
  manifestVersion: 2;
  id: string;
  name: string;
  version: string;
  type: ModuleType;
  /** The major versions of the platform with which the module works, such as ">=3 <4". */
  platformVersion: string;
  /** The ids of modules that must be enabled before this one can be. */
  dependencies: string[];
  presentation?: ModulePresentation;
  entrypoints?: ModuleEntrypoints;
  contributes?: ModuleContributions;
}

/** Paths in the package. */
export interface ModuleEntrypoints {
  piExtensions?: string[];
  skills?: string[];
  /** Only the prompt of a domain module reaches a conversation. */
  prompts?: string[];
}

/**
 * In a parsed manifest, the lists of records are absent rather than empty, while the two lists of
 * texts can be empty.
 */
export interface ModuleContributions {
  artifactTypes?: string[];
  assets?: ModuleAsset[];
  nativeRuntimes?: ModuleNativeRuntime[];
  /** The ids of native runtimes that must be declared for the present machine. */
  requiredNativeRuntimes?: string[];
  canvasViews?: ModuleCanvasView[];
}

export interface ModuleAsset {
  id: string;
  kind: 'knowledge' | 'data' | 'template';
  /** The asset's directory in the package. */
  path: string;
  /** If false, the directory may be missing. */
  required?: boolean;
  /** The path of a checksum file in the asset's directory, relative to the package. */
  integrityFile?: string;
}

export interface ModuleNativeRuntime {
  id: string;
  kind: 'ffmpeg';
  platform: 'darwin' | 'win32';
  arch: 'arm64' | 'x64';
  version: string;
  executables: { ffmpeg: ModuleExecutable; ffprobe: ModuleExecutable };
  notices?: string;
}

export interface ModuleExecutable {
  path: string;
  /**
   * Has 64 hexadecimal digits, in lower case once parsed, whatever the manifest used.
   */
  sha256: string;
}

export interface ModuleCanvasView {
  adapterId: string;
  kind: string;
  protocolVersion: string;
}

export interface LocalizedText {
  name: string;
  description: string;
  features?: string[];
}

/**
 * A parsed presentation always has a text for its default locale; the other locale may be absent.
 */
export interface LocalizedPresentation {
  defaultLocale: 'zh-CN' | 'en-US';
  locales: { 'zh-CN'?: LocalizedText; 'en-US'?: LocalizedText };
}

export interface ModulePresentation extends LocalizedPresentation {
  /** The keys are the declared paths of the skills. */
  skills?: Record<string, LocalizedPresentation>;
  /** The keys are the ids of the assets. */
  assets?: Record<string, LocalizedPresentation>;
}

const LOCALES = ['zh-CN', 'en-US'] as const;
const MAXIMUM_FEATURES = 12;

/**
 * The first character must be a letter or a digit, so "-roads" is refused. Up to 199 more may
 * follow, 200 in all. Canvas adapter ids obey the same pattern.
 */
const moduleId = matching(/^[A-Za-z0-9][A-Za-z0-9._-]{0,199}$/, 200);
const packagePath = text(500);

/** Items are trimmed. A blank one would name the package itself. */
const texts = listOf((value) => text(500)(value)?.trim() || undefined);
const TEXTS_FAULT = fault('invalid_type', 'Expected an array of non-empty strings.');
const LOCALIZED_FAULT = fault(
  'invalid_type',
  'Expected localized names, descriptions and optional feature lists for zh-CN/en-US.',
);

/**
 * Whether the text can be the name of a single, visible directory on every system. The ids and versions of packages
 * become folders in the modules directory.
 */
export function isDirectoryName(name: string): boolean {
  // The lookahead refuses a leading dot, which rules out "." and ".." as well as hidden names. The
  // last character has a stricter class than the others: blanks and dots may occur inside a name
  // but not at its end.
  return /^(?!\.)[^\\/:*?"<>|\0-\x1f]*[^\\/:*?"<>|\0-\x1f\s.]$/.test(name);
}

export function parseModuleManifest(input: unknown): ModuleManifest | undefined {
  return parseModuleManifestStructured(input).value;
}

export function parseModuleManifestStructured(input: unknown): ParseResult<ModuleManifest> {
  return parse<ModuleManifest>((findings) => {
    // This is the only fault that ends the parse at once, since there are no members to read.
    const manifest = record(input, '$', findings, fault('invalid_type', 'Module manifest must be an object.'));
    if (!manifest) return undefined;
    checkManifestVersion(manifest);
    // The destructured names must keep the order of the keys, which is also the order of their
    // findings.
    const [id, name, version, platformVersion] = ['id', 'name', 'version', 'platformVersion'].map((key) =>
      manifest.required(key, text(200), fault('missing_text_field', `${key} is required.`)),
    );
    // The pattern is checked apart from the length, so that an absent id is reported as missing
    // and a malformed one as unsupported, but never as both.
    if (id !== undefined && !moduleId(id)) {
      const message = 'id may contain only letters, numbers, dots, underscores and hyphens.';
      manifest.fail('id', fault('unsupported_value', message));
    }
    const type = manifest.required(
      'type',
      oneOf(MODULE_TYPES),
      fault('unsupported_value', `Expected one of: ${MODULE_TYPES.join(', ')}.`),
    );
    const dependencies = manifest.optional('dependencies', texts, TEXTS_FAULT);
    // An empty list passes, because a module may need no others, but the member itself must be
    // there.
    if (!dependencies) manifest.fail('dependencies', fault('missing_required_field', 'dependencies is required.'));

    // Both groups are opened before their members are read, so a group that isn't an object is
    // reported ahead of faults inside either one.
    const entrypointFields = group(manifest, 'entrypoints');
    const contributionFields = group(manifest, 'contributes');
    const entrypoints =
      entrypointFields &&
      present({
        piExtensions: entrypointFields.optional('piExtensions', texts, TEXTS_FAULT),
        skills: entrypointFields.optional('skills', texts, TEXTS_FAULT),
        prompts: entrypointFields.optional('prompts', texts, TEXTS_FAULT),
      });
    const contributes = contributionFields && contributions(contributionFields);
    // Keys are compared with the trimmed skill paths. If the list of skills was refused, nothing
    // is declared, and each skill entry here is reported as well.
    const presentation = manifest.checkOptional('presentation', (value, path) =>
      modulePresentation(
        value,
        path,
        findings,
        entrypoints?.skills ?? [],
        (contributes?.assets ?? []).map((asset) => asset.id),
      ),
    );
    // An optional member that was refused is dropped here just like an absent one. Its finding is
    // what keeps the incomplete manifest from being accepted.
    return complete(
      {
        manifestVersion: MODULE_MANIFEST_VERSION,
        id,
        name,
        version,
        type,
        platformVersion,
        dependencies,
        presentation,
        entrypoints,
        contributes,
      },
      ['presentation', 'entrypoints', 'contributes'],
    );
  });
}

/**
 * The comparison is strict, so the text "2" is refused. The other members are still read by the
 * rules of the current version.
 */
function checkManifestVersion(manifest: Fields): void {
  const received = manifest.raw('manifestVersion');
  if (received === MODULE_MANIFEST_VERSION) return;
  const path = manifest.at('manifestVersion');
  const expected = MODULE_MANIFEST_VERSION;
  manifest.findings.add(unknownVersionDiagnostic({ path, field: 'schemaVersion', received, expected }));
}

function group(manifest: Fields, key: string): Fields | undefined {
  const found = manifest.optional(key, asRecord, fault('invalid_type', `${key} must be an object.`));
  // The value has already passed as a record, so this step only gives its members their path; the
  // fault is there because the call requires one.
  return found && record(found, manifest.at(key), manifest.findings, TEXTS_FAULT);
}

function contributions(fields: Fields): ModuleContributions {
  const artifactTypes = fields.optional('artifactTypes', texts, TEXTS_FAULT);
  const requiredNativeRuntimes = fields.optional('requiredNativeRuntimes', texts, TEXTS_FAULT);
  const canvasViews = accepted(
    fields,
    'canvasViews',
    canvasView,
    fault('invalid_type', 'Canvas view requires adapterId, kind and protocolVersion.'),
    ({ adapterId }, earlier, path) => {
      // Only accepted views are compared. If the second of three equal ids belongs to a refused
      // view, the third is still reported as a duplicate of the first.
      if (!earlier.some((view) => view.adapterId === adapterId)) return true;
      const repeated = fault('duplicate_id', `Duplicate Canvas adapterId: ${adapterId}`);
      fields.findings.report(repeated, `${path}.adapterId`, adapterId);
      return false;
    },
  );
  const assets = accepted(fields, 'assets', asset, fault('invalid_type', 'Asset requires id, kind and path.'));
  const nativeRuntimes = accepted(
    fields,
    'nativeRuntimes',
    nativeRuntime,
    fault(
      'invalid_type',
      'Native runtime requires an id, supported platform/architecture, version, and SHA-256 executable entries.',
    ),
  );
  return present({ artifactTypes, assets, nativeRuntimes, requiredNativeRuntimes, canvasViews });
}

/** Returns the valid entries, to which presentations can refer even if another entry was refused. */
function accepted<T>(
  fields: Fields,
  key: string,
  read: Reader<T>,
  refused: Fault,
  isNew: (entry: T, earlier: readonly T[], path: string) => boolean = () => true,
): T[] | undefined {
  const entries: T[] = [];
  const values = fields.optional(key, list, fault('invalid_type', `${key} must be an array.`)) ?? [];
  values.forEach((value, index) => {
    // The index is that of the manifest's own list, so paths stay right after an earlier entry was
    // refused.
    const path = `${fields.at(key)}[${index}]`;
    const entry = read(value);
    if (entry === undefined) fields.findings.report(refused, path, value);
    else if (isNew(entry, entries, path)) entries.push(entry);
  });
  return entries.length > 0 ? entries : undefined;
}

/**
 * Unlike the readers for assets and runtimes, this one refuses a view with an unknown member
 * instead of leaving that member out.
 */
const canvasView = shape<ModuleCanvasView>({ adapterId: moduleId, kind: text(80), protocolVersion: text(40) });

const assetMembers = members<Pick<ModuleAsset, 'id' | 'kind' | 'path'>>({
  id: text(200),
  kind: oneOf(['knowledge', 'data', 'template']),
  path: packagePath,
});

/**
 * The two optional members are read outside the strict reader, which would refuse the whole asset
 * for a malformed one. Here only that member is dropped, so "required: null" has the same result
 * as no such member.
 */
function asset(value: unknown): ModuleAsset | undefined {
  const found = assetMembers(value);
  const { required, integrityFile } = asRecord(value) ?? {};
  return (
    found && {
      ...found,
      ...present({
        required: typeof required === 'boolean' ? required : undefined,
        integrityFile: packagePath(integrityFile),
      }),
    }
  );
}

const executable = members<ModuleExecutable>({
  path: packagePath,
  sha256: (value) => matching(/^[0-9a-f]{64}$/i, 64)(value)?.toLowerCase(),
});

/**
 * Both executables are needed. A fault in either refuses the whole runtime with a single finding
 * at its index, not at the faulty member.
 */
const runtimeMembers = members<Omit<ModuleNativeRuntime, 'notices'>>({
  id: text(200),
  kind: oneOf(['ffmpeg']),
  platform: oneOf(['darwin', 'win32']),
  arch: oneOf(['arm64', 'x64']),
  version: text(100),
  executables: members<ModuleNativeRuntime['executables']>({ ffmpeg: executable, ffprobe: executable }),
});

function nativeRuntime(value: unknown): ModuleNativeRuntime | undefined {
  const found = runtimeMembers(value);
  return found && { ...found, ...present({ notices: packagePath(asRecord(value)?.notices) }) };
}

function modulePresentation(
  value: unknown,
  path: string,
  findings: Findings,
  skillPaths: readonly string[],
  assetIds: readonly string[],
): ModulePresentation | undefined {
  const own = localizedPresentation(value, path, findings);
  // The record is opened only after the localized part was accepted, so a value that isn't an
  // object is reported once instead of twice.
  const presentation = own && record(value, path, findings, LOCALIZED_FAULT);
  if (!presentation) return undefined;
  const skills = overrides(presentation, 'skills', skillPaths);
  const assets = overrides(presentation, 'assets', assetIds);
  return { ...own, ...present({ skills, assets }) };
}

function overrides(
  presentation: Fields,
  kind: string,
  declared: readonly string[],
): Record<string, LocalizedPresentation> | undefined {
  const message = 'Expected a map of declared Skill paths or asset IDs.';
  const entries = presentation.optional(kind, asRecord, fault('invalid_type', message));
  if (!entries) return undefined;
  const found: [string, LocalizedPresentation][] = [];
  for (const [key, value] of Object.entries(entries)) {
    const path = `${presentation.at(kind)}.${key}`;
    // The content of an undeclared entry isn't read, so it gives this one finding whatever it
    // contains.
    if (!declared.includes(key)) {
      const undeclared = fault('unsupported_value', 'Presentation entry must refer to a declared Skill or asset.');
      presentation.findings.report(undeclared, path, value);
      continue;
    }
    const localized = localizedPresentation(value, path, presentation.findings);
    if (localized) found.push([key, localized]);
  }
  return Object.fromEntries(found);
}

function localizedPresentation(value: unknown, path: string, findings: Findings): LocalizedPresentation | undefined {
  const presentation = asRecord(value);
  const entries = asRecord(presentation?.locales);
  const defaultLocale = oneOf(LOCALES)(presentation?.defaultLocale);
  // The default locale must be a key of the map itself. This tests only its presence; if its text
  // is faulty, the loop below reports that.
  if (!entries || !defaultLocale || !Object.hasOwn(entries, defaultLocale)) {
    return findings.report(LOCALIZED_FAULT, path, value);
  }
  const locales: LocalizedPresentation['locales'] = {};
  for (const [key, entry] of Object.entries(entries)) {
    const locale = oneOf(LOCALES)(key);
    const at = `${path}.locales.${key}`;
    // An entry that isn't an object is read as an empty one, which then lacks a name and is
    // refused. An unknown locale such as "fr-FR" is refused without a look at its text.
    const found = locale && localizedText(new Fields(asRecord(entry) ?? {}, at, findings));
    if (locale && found) locales[locale] = found;
    else findings.report(LOCALIZED_FAULT, at, entry);
  }
  return { defaultLocale, locales };
}

/**
 * Name and description are read without findings of their own, so the caller reports one fault for
 * the whole locale. A malformed features list is reported at its own path, whereas one with 13
 * items refuses the text and leaves the report to the caller.
 */
function localizedText(entry: Fields): LocalizedText | undefined {
  const features = entry.optional('features', texts, TEXTS_FAULT);
  if (features && features.length > MAXIMUM_FEATURES) return undefined;
  const name = text(200)(entry.raw('name'));
  const description = text(2_000)(entry.raw('description'));
  return complete({ name, description, features }, ['features']);
}
