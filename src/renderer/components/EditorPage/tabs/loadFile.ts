import { FileTypeCode } from '../../../../shared/hostApi/fsBridge'
import { bytesToBase64 } from '../../../../shared/text/bytesToBase64'
import { formatFileSize } from '../../../../shared/text/formatFileSize'
import { isWholeText } from '../../../../shared/text/isWholeText'
import {
  fileExtensionOf,
  fileKindForName,
  isDocumentFile,
  languageForFileName,
  mimeTypeForName,
} from '../../../fileTypes/fileTypes'
import { readInEncoding } from './encodings'
import type { EditorTab } from './useTabs'

const MB = 1_048_576
const MAX_EDITABLE = 2 * MB
const MAX_SHOWN = 10 * MB

/** What a tab shows: a file's text, an image, or a notice that explains why it can't be shown. */
export interface LoadedFile {
  shown: Pick<EditorTab, 'kind' | 'language' | 'encoding' | 'readOnly' | 'dataUrl' | 'notice'>
  text?: { content: string; version: string }
  /** A message to show when the user opens the file. */
  message?: string
}

/** Reads a file for a tab. Rejects with a message for the user if it can't be read. */
export async function loadFile(path: string, name: string): Promise<LoadedFile> {
  const language = languageForFileName(name)
  const kind = fileKindForName(name)
  if (kind === 'image') return { shown: { kind, language, dataUrl: await readImage(path, name) } }
  if (kind === 'binary') return { shown: { kind, language, notice: binaryNotice(name) } }
  const known = await sizeOf(path)
  if (known !== undefined && known > MAX_SHOWN) return tooLarge(language, known)
  const read = await readInEncoding(path)
  if ('error' in read) throw new Error(`❌ 无法读取文件: ${read.error}`)
  const size = known ?? new Blob([read.content]).size
  if (size > MAX_SHOWN) return tooLarge(language, size)
  const { readOnly, message } = limitsOf(read, size)
  return {
    shown: { kind, language, encoding: read.encoding ?? '未知编码', readOnly },
    text: read,
    message,
  }
}

async function readImage(path: string, name: string): Promise<string> {
  const read = await hostApi.fsBridge.readFile(path)
  if ('error' in read) throw new Error(`❌ 无法读取图片: ${read.error || '未知错误'}`)
  return `data:${mimeTypeForName(name)};base64,${bytesToBase64(read.data)}`
}

/** Returns a file's size; undefined for links, whose size isn't that of their target. */
async function sizeOf(path: string): Promise<number | undefined> {
  const found = await hostApi.fsBridge.stat(path)
  return 'error' in found || found.type !== FileTypeCode.file ? undefined : found.size
}

function binaryNotice(name: string): string {
  const type = fileExtensionOf(name).toUpperCase()
  return isDocumentFile(name)
    ? `这是 ${type} 文档，无法以纯文本方式打开或编辑。可点击下方按钮用系统默认应用打开，或在对话里让 AI 读取其中的内容。`
    : `这是二进制文件（${type}），无法以文本方式打开或编辑。可用系统默认应用打开它。`
}

const tooLarge = (language: string, size: number): LoadedFile => ({
  shown: {
    kind: 'binary',
    language,
    notice: `文件过大（${formatFileSize(size)}），为避免编辑器卡死未加载内容。可用系统默认应用打开，或在对话里让 AI 读取。`,
  },
})

function limitsOf(
  text: { content: string; undecodable?: true },
  size: number,
): { readOnly?: string; message?: string } {
  if (!isWholeText(text))
    return {
      readOnly: '只读（不是完整的文本，保存会损坏文件）',
      message: '🔒 文件不是完整的文本，保存会损坏它，已以只读方式打开',
    }
  if (size <= MAX_EDITABLE) return {}
  return {
    readOnly: '只读（文件过大，已停用编辑）',
    message: `🔒 文件较大（${formatFileSize(size)}），已以只读方式打开`,
  }
}
