import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { ROOT } from './setup.mjs';

/**
 * The folders from which the PDF library loads character maps, colour profiles, fonts and decoders while it reads a
 * file.
 */
const FOLDERS = ['cmaps', 'iccs', 'standard_fonts', 'wasm'];
const ADDRESS = /^\/pdf\/(\w+)\/([\w.-]+)$/;
const folderOf = (name) => join(ROOT, 'node_modules', 'pdfjs-dist', name);

/** Serves those files under `/pdf/`, both in the built workbench and in pages served from the sources. */
export function pdfResources() {
  return {
    name: 'pdf-resources',
    generateBundle() {
      for (const folder of FOLDERS) {
        for (const file of readdirSync(folderOf(folder))) {
          const source = readFileSync(join(folderOf(folder), file));
          this.emitFile({ type: 'asset', fileName: `pdf/${folder}/${file}`, source });
        }
      }
    },
    configureServer({ middlewares }) {
      middlewares.use((req, res, next) => {
        const [, folder, file] = ADDRESS.exec(req.url ?? '') ?? [];
        const path = FOLDERS.includes(folder) && join(folderOf(folder), file);
        if (path && existsSync(path)) res.end(readFileSync(path));
        else next();
      });
    },
  };
}
