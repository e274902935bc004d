/*
 * Maps an artifact's type to its icon, label and badge text; types that aren't in the table get a
 * general icon and label.
 */
import type { IconName } from './icons'

const ARTIFACT_TYPES: Record<string, [icon: IconName, label: string]> = {
  docx: ['FileText', 'Word 文档'],
  xlsx: ['FileSpreadsheet', 'Excel 电子表格'],
  pptx: ['Presentation', 'PowerPoint 演示文稿'],
  image: ['Image', '图片文件'],
  csv: ['FileSpreadsheet', 'CSV 表格'],
  md: ['FileText', 'Markdown 文档'],
  html: ['FileCode', 'HTML 网页'],
  json: ['FileJson', 'JSON 数据'],
  pdf: ['FileText', 'PDF 文档'],
  code: ['FileCode', '源代码文件'],
  txt: ['FileText', '文本文件'],
}

export const artifactIconName = (type: string): IconName => ARTIFACT_TYPES[type]?.[0] ?? 'File'
export const artifactTypeLabel = (type: string): string => ARTIFACT_TYPES[type]?.[1] ?? '文件'
/**
 * Doesn't use the table, so an unknown type is shown too: 'docx' gives 'DOCX', and only 'image' is
 * shortened.
 */
export const artifactTypeBadge = (type = ''): string => (type === 'image' ? 'IMG' : type.toUpperCase())
