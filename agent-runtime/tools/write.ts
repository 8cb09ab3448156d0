import type { ToolDefinition } from '../../contracts/extension.ts';
import { textOutput } from '../toolbox.ts';
import { assertWorkspace, resolvePath, saveFile } from './files.ts';

export function writeTool(cwd: string): ToolDefinition {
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
    run: ({ input }) => {
      const path = resolvePath(cwd, input.path);
      const content = String(input.content);
      assertWorkspace(cwd);
      saveFile(path, content);
      return textOutput(`Wrote ${Buffer.byteLength(content)} bytes to ${path}`);
    },
  };
}
