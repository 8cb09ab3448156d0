/*
 * Runs an inline Python script that puts a manifest and a skill text into a zip file, under a
 * folder for the module's id and version.
 */
import { execFileSync } from 'node:child_process';

const WRITE_ARCHIVE = `
import json, sys, zipfile
manifest = dict(manifestVersion=2, id='audit', name='Audit', version='1.0.0', type='module', platformVersion='>=3',
                dependencies=[], entrypoints=dict(skills=['SKILL.md']))
with zipfile.ZipFile(sys.argv[1], 'w') as archive:
    archive.writestr('audit/1.0.0/manifest.json', json.dumps(manifest))
    archive.writestr('audit/1.0.0/SKILL.md', '# Audit')
`;

/** Writes an archive that contains only the module "Audit". */
export function writeModuleArchive(file: string): void {
  // Needs `python3` on the path, and throws if the script fails.
  execFileSync('python3', ['-c', WRITE_ARCHIVE, file]);
}
