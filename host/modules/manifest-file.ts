import { readFileSync } from 'node:fs';
import { accepted, diagnosticsMessage, type ParseResult } from '../../contracts/diagnostic.ts';
import { type ModuleManifest, parseModuleManifestStructured } from '../../contracts/module.ts';
import { Failure } from '../../node/failure.ts';

/** Throws if the file can't be read or contains no JSON. Faults in the manifest are part of the result. */
export function parseManifestFile(file: string): ParseResult<ModuleManifest> {
  return parseModuleManifestStructured(JSON.parse(readFileSync(file, 'utf8')));
}

export function readManifest(file: string): ModuleManifest {
  return acceptedManifest(parseManifestFile(file));
}

/** Returns the manifest, or throws one failure that names everything wrong with it. */
export function acceptedManifest(result: ParseResult<ModuleManifest>): ModuleManifest {
  return accepted(result, (findings) => new Failure(diagnosticsMessage(findings)));
}
