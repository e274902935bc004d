import { mkdir, stat, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { ArtifactInfo, DocxPreviewUpdate } from '../../shared/hostApi/artifact'
import type { ChatApi } from '../../shared/hostApi/chat'
import { failure } from '../../shared/result'
import { newName, titleName } from './exportName'

export interface DocumentServices {
  outputFolder: () => string
  /** Writes a Word file from Markdown and answers how it looks. */
  writeWordFile: (document: { markdown: string; title: string; path: string }) => Promise<{ html: string }>
  /** Tells the page of the new file. */
  announce: (artifact: ArtifactInfo, preview: DocxPreviewUpdate) => void
}

/** Turns an answer of the chat into a Word file, with its Markdown beside it. */
export async function writeDocument(
  { outputFolder, writeWordFile, announce }: DocumentServices,
  ...[markdown, title, format, subDir]: Parameters<ChatApi['genDocFromStream']>
): ReturnType<ChatApi['genDocFromStream']> {
  try {
    if (format !== 'docx') return failure(`不支持的文档格式：${format}`)
    if (!markdown.trim()) return failure('没有可写入文档的内容')
    const folder = subDir ? join(outputFolder(), titleName(subDir)) : outputFolder()
    const base = join(folder, newName(title))
    const [path, mdPath] = [`${base}.docx`, `${base}.md`]
    await mkdir(folder, { recursive: true })
    await writeFile(mdPath, markdown)
    const { html } = await writeWordFile({ markdown, title, path })
    const { size } = await stat(path)
    const name = `${titleName(title)}.docx`
    announce(
      { name, path, type: 'docx', html, size, conversationId: '' },
      { title, html, docxPath: path, size, source: 'auto-gen' },
    )
    return { success: true, path, name, size, mdPath }
  } catch (error) {
    return failure(error, '文档生成失败')
  }
}
