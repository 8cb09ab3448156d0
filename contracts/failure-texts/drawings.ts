/** Failures and notices when somebody opens a drawing, in the words of the host, the drawing engine or the viewer. */
export const DRAWING_FAILURES = [
  [
    '这个文件在这里编辑过之后，又被其他程序修改，因此作为单独的图纸打开。可以让 Agent 把两份图纸合并。',
    'This file was changed by another program after it had been edited here, so it opened as a drawing of its own. The agent can join the two.',
  ],
  [
    '在这里编辑过的版本已不在 cad 文件夹中，现在显示的是原文件。',
    'The version edited here is no longer in the cad folder, so this is the original file.',
  ],
  [
    '这份图纸的记录已损坏，因此重新打开了原文件。之前的版本在 cad 文件夹中。',
    'The records of this drawing are damaged, so the file opened anew. Its earlier versions are in the cad folder.',
  ],
  [
    '这份图纸的文件不在此工作区的 cad 文件夹中。',
    'The file of this drawing isn’t in the cad folder of this workspace.',
  ],
  ['{{name}} 不是 DXF 图纸。', '{{name}} is no DXF drawing.'],
  [
    '{{name}} 是 DWG 文件，请先在 CAD 程序中另存为 DXF。',
    '{{name}} is a DWG file. Save it as DXF in your CAD program first.',
  ],
  [
    '{{name}} 不完整：文件在中途结束。请重新保存或复制。',
    '{{name}} is incomplete: the file ends in the middle. Save or copy it again.',
  ],
  ['无法将 {{name}} 作为 DXF 图纸读取：{{reason}}', "{{name}} can't be read as a DXF drawing: {{reason}}"],
  [
    '图纸的文件不完整：在中途结束。请重新保存或复制。',
    'The DXF file is incomplete: it ends in the middle. Save or copy it again.',
  ],
  ['图纸中的块嵌套过深。', "The drawing's blocks are nested too deeply."],
  ['图纸过大，内存不足，无法打开。', 'The drawing needs more memory than one drawing may take.'],
  ['磁盘空间不足，无法保存图纸。', 'There is no room left on the disk for the drawing.'],
  ['读取图纸时出错：{{reason}}', 'The CAD engine failed: {{reason}}'],
  [
    '图纸的文件已损坏。请在 CAD 程序中修复（例如使用“核查”命令）并重新保存。',
    'The drawing is damaged. Repair it in your CAD program, for example with its audit, and save it again.',
  ],
  [
    '{{name}} 已损坏。请在 CAD 程序中修复（例如使用“核查”命令）并重新保存。',
    '{{name}} is damaged. Repair it in your CAD program, for example with its audit, and save it again.',
  ],
  ['图纸正在被其他程序保存，请稍后再打开。', 'The drawing was saved while it was being opened. Open it again.'],
  ['找不到图纸：{{path}}', 'There is no drawing at {{path}}', 'CAD file not found: {{path}}'],
  [
    '图纸必须在工作区内，不能通过链接打开：{{path}}',
    "Drawings must be in the workspace and can't be opened through a link: {{path}}",
    'CAD path cannot use symbolic links: {{path}}',
  ],
  ['图纸超过 50 MiB。', 'Drawings larger than 50 MiB can’t be opened.', 'CAD input exceeds {{limit}} bytes.'],
  ['用时过长，已停止。', 'This took too long and was stopped.', 'Analysis timed out'],
] as const;
