const LABELS: Record<string, string> = {
  docx: 'Word 文档',
  xlsx: 'Excel 电子表格',
  pptx: 'PowerPoint 演示文稿',
  csv: 'CSV 表格',
  md: 'Markdown 文档',
  html: 'HTML 网页',
  json: 'JSON 数据',
  pdf: 'PDF 文档',
  txt: '文本文件',
}

/** Returns a user-facing name for a file extension. */
export const artifactTypeLabel = (type: string): string => LABELS[type] ?? '文件'
