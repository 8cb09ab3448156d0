import { statSync } from 'node:fs';
import type { ToolDefinition } from '../../contracts/extension.ts';
import { encodingOf } from '../../contracts/text-encoding.ts';
import { textOutput } from '../toolbox.ts';
import { assertWorkspace, resolvePath, saveFile, startOf } from './files.ts';
import type { SeenFiles } from './seen-files.ts';

/** Excel recognises UTF-8 by this mark at the beginning. */
const BYTE_ORDER_MARK = '\ufeff';

export function writeTool(cwd: string, seen: SeenFiles): ToolDefinition {
  return {
    name: 'write',
    description: 'Writes a UTF-8 text file, new or in place of the old content. Missing folders are made.',
    parameters: {
      type: 'object',
      properties: {
        path: { type: 'string', description: 'Absolute, or relative to the workspace directory' },
        content: { type: 'string', description: 'The whole content of the file' },
      },
      required: ['path', 'content'],
    },
    run: async ({ input }) => {
      const path = resolvePath(cwd, input.path);
      const text = String(input.content);
      assertWorkspace(cwd);
      if (seen.isOutdated(path)) {
        throw new Error(
          `${path} exists, and you haven't read it as it is now. To change it, call "read" first and keep what others have written. For a new file, take another name.`,
        );
      }
      const before = statSync(path, { throwIfNoEntry: false })?.isFile() ? await startOf(path) : Buffer.alloc(0);
      const isMarked = before.toString('utf8', 0, 3) === BYTE_ORDER_MARK;
      const content = isMarked && !text.startsWith(BYTE_ORDER_MARK) ? BYTE_ORDER_MARK + text : text;
      saveFile(path, content);
      const details = seen.mark(path);
      const result = `Wrote ${Buffer.byteLength(content)} bytes to ${path}`;
      const encoding = encodingOf(before);
      if (encoding === 'utf-8') return textOutput(result, details);
      const former = encoding?.toUpperCase() ?? 'another encoding';
      return textOutput(
        `${result}\n\n[It was in ${former} and is now in UTF-8. Programs that expect the former will show wrong letters: for them, convert it back with a script.]`,
        details,
      );
    },
  };
}
