import { readFileSync } from 'node:fs';
import { accepted, diagnosticsMessage, type ParseResult } from '../../contracts/diagnostic.ts';
import { type ModuleManifest, parseModuleManifestStructured } from '../../contracts/module.ts';
import { Failure } from '../../node/failure.ts';

/** A file that can't be read, or holds no JSON, fails; what the manifest says wrongly is in the result. */
export function parseManifestFile(file: string): ParseResult<ModuleManifest> {
  return parseModuleManifestStructured(JSON.parse(readFileSync(file, 'utf8')));
}

export function readManifest(file: string): ModuleManifest {
  return acceptedManifest(parseManifestFile(file));
}

/** The manifest, or one failure that names everything that is wrong with it. */
export function acceptedManifest(result: ParseResult<ModuleManifest>): ModuleManifest {
  return accepted(result, (findings) => new Failure(diagnosticsMessage(findings)));
}
