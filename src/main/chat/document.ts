import { mkdir, stat, writeFile } from 'node:fs/promises'
import { basename, join } from 'node:path'
import type { ArtifactInfo, DocxPreviewUpdate } from '../../shared/hostApi/artifact'
import type { ChatApi } from '../../shared/hostApi/chat'
import { KeyedQueue } from '../../shared/KeyedQueue'
import { failure } from '../../shared/result'
import { entryAt } from '../base/files/fileEntry'
import { freeName } from '../base/files/freeName'
import { titleName } from './exportName'

export interface DocumentServices {
  outputFolder: () => string
  /** Writes Markdown as a Word file. Returns an HTML preview, and notes about content that couldn't be written. */
  writeWordFile: (document: {
    markdown: string
    title: string
    path: string
  }) => Promise<{ html: string; notes: string[] }>
  /** Notifies the page about the new file. */
  notifyPage: (artifact: ArtifactInfo, preview: DocxPreviewUpdate) => void
}

/** Writes one document at a time per folder, so that two with the same title can't choose the same free name. */
const writeQueue = new KeyedQueue()

/** Saves a chat answer as a Word file, with its Markdown source next to it. */
export async function writeDocument(
  { outputFolder, writeWordFile, notifyPage }: DocumentServices,
  ...[markdown, title, format, subDir, conversationId = '']: Parameters<ChatApi['genDocFromStream']>
): ReturnType<ChatApi['genDocFromStream']> {
  try {
    if (format !== 'docx') return failure(`不支持的文档格式：${format}`)
    if (!markdown.trim()) return failure('没有可写入文档的内容')
    const folder = subDir ? join(outputFolder(), titleName(subDir)) : outputFolder()
    await mkdir(folder, { recursive: true })
    const { path, mdPath, html, notes } = await writeQueue.run(folder, async () => {
      const isTaken = (name: string) =>
        ['.md', '.docx'].some((ending) => entryAt(join(folder, name + ending)) !== undefined)
      const base = join(folder, freeName(titleName(title), isTaken))
      const [path, mdPath] = [`${base}.docx`, `${base}.md`]
      const written = await writeWordFile({ markdown, title, path })
      await writeFile(mdPath, markdown) // written last, because an older copy counts as outdated
      return { path, mdPath, ...written }
    })
    const { size } = await stat(path)
    const name = basename(path)
    notifyPage(
      { name, path, type: 'docx', html, size, conversationId },
      { title, html, docxPath: path, size, source: 'auto-gen' },
    )
    return { success: true, path, name, size, mdPath, notes }
  } catch (error) {
    return failure(error, '文档生成失败')
  }
}
