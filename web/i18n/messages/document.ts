/** Texts of the report reader and the PDF reader. */
export const documentMessages = {
  'document.reader': ['文档：{{title}}', 'Document: {{title}}'],
  'document.outline': ['目录', 'Contents'],
  'document.refresh': ['刷新文档', 'Refresh document'],
  'document.exportMarkdown': ['导出 Markdown', 'Export Markdown'],
  'document.unknownCitations': [
    '已导出；{{count}} 处引用没有找到来源，在文中标为“引用不可用”。',
    'Exported. {{count}} citations have no known source and are marked “Citation unavailable”.',
    'Exported. {{count}} citation has no known source and is marked “Citation unavailable”.',
  ],
  'document.citedColumns': ['相关字段：{{names}}', 'Cited fields: {{names}}'],
  'document.currentFile': ['当前文件', 'Current file'],
  'document.citationVersion': ['引用版本', 'Citation version'],
  'document.locationUnavailable': [
    '未找到引用位置，可通过目录或阅读器浏览原文。',
    'Citation location not found. Browse the contents or the original document.',
  ],
  'document.versionChanged': ['引用版本已变化。', 'The cited version changed.'],
  'document.sourceUpdated': [
    '文档已重写，当前显示的是最新内容，与引用时的版本不同。',
    'This document was rewritten. The current content differs from the cited version.',
  ],
  'document.loadFailed': ['无法读取文档（HTTP {{status}}）。', 'Could not load the document (HTTP {{status}}).'],
  'document.foreignPicture': ['加载外部图片：{{name}}', 'Load external picture: {{name}}'],
  'document.pictureMissing': [
    '未生成 PDF，因为图片无法加载：{{name}}',
    'No PDF was made, because this picture could not be loaded: {{name}}',
  ],
  'document.pdfUnavailable': [
    '内嵌 PDF 预览不可用，请下载原文件查看。',
    'Embedded PDF preview is unavailable. Download the original file to read it.',
  ],
  'document.pdfControls': ['PDF 阅读控制', 'PDF reading controls'],
  'document.pdfPage': ['PDF 页码', 'PDF page'],
  'document.pdfPrevious': ['上一页', 'Previous page'],
  'document.pdfNext': ['下一页', 'Next page'],
  'document.pdfZoomOut': ['缩小', 'Zoom out'],
  'document.pdfZoomIn': ['放大', 'Zoom in'],
  'document.pdfFitWidth': ['适应宽度', 'Fit width'],
} as const;
