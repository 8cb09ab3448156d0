/** Cited files and why one cannot be read. */
export const citationMessages = {
  'citation.openCurrent': ['打开当前文件（非引用版本）', 'Open current file (not the cited version)'],
  'citation.waits': [
    '会话运行后显示引用版本，发送一条消息即可',
    'The cited version appears once the conversation runs: send a message',
  ],
  'citation.error.content-changed': [
    '原文件已被修改，引用时的版本已不可用。当前文件不代表引用时的内容。',
    'The original file was modified and the cited version is unavailable. The current file does not represent the cited content.',
  ],
  'citation.error.view-mismatch': [
    '视图请求的哈希与登记版本不匹配，请重新打开对应引用。',
    'The requested hash does not match the registered version. Reopen the corresponding citation.',
  ],
  'citation.error.missing': ['引用原件或版本记录不存在。', 'The cited original or version record is missing.'],
  'citation.error.forbidden': [
    '没有权限读取此文件，或文件已超出授权范围。',
    'This file is inaccessible or outside the authorized scope.',
  ],
  'citation.error.unsupported': [
    '此资源不支持当前读取方式。',
    'This resource does not support the requested operation.',
  ],
  'citation.error.read-failed': [
    '读取引用资源失败，请重试；详情中可查看错误诊断。',
    'The citation resource could not be read. Retry or inspect the error diagnostics in its details.',
  ],
} as const;
