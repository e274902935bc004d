/*
 * Reads a range of lines from a text file, or from the text of a document, and returns it with the
 * line numbers needed to read on. `run` checks the path and then takes one of two sources,
 * `readLineRange` for plain text or `documentLines` for documents. Both give the same fields, so
 * the later checks and the result don't depend on the source. For a PDF, `showPages` also saves
 * scanned pages as PNG files and names them in the result.
 */
import { mkdtemp, stat, writeFile } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { isReadableDocument } from '../../../shared/isReadableDocument'
import { ignoreMissing } from '../../base/files/fileEntry'
import type { JsonSchema, ToolArgs, ToolContext, ToolDisplay } from '../registry/types'
import { FILE_PATH, FileTool } from './FileTool'
import { readLineRange } from '../../workspace/files/readLineRange'
import { missingFileError } from './missingFileError'
import { isEditableDocument } from '../documents/edit/editDocument'
import { nextOffset } from './nextOffset'
import { privateTempFolder } from '../../base/files/privateTempFolder'
import { picturePagesIn, readPages } from '../../base/documents/readPages'
import { imageMarker } from '../registry/imageMarker'
import { documentBytes, type DocumentToRead, readDocumentBytes } from '../../base/documents/readDocument'
import { hiddenReviews } from '../../base/documents/reviews'
import { requireFile } from '../../workspace/files/requireFile'
import { nameForPrograms } from '../../workspace/files/textFormat'

/** Tool results above this length aren't kept for the check that a file was read before it is edited. */
const MAX_RESULT = 1_000_000

const PROJECT_FILE_PURPOSES: Record<string, string> = {
  'package.json': '了解项目配置与依赖',
  'tsconfig.json': '了解 TypeScript 编译配置',
  'vite.config.ts': '了解构建配置',
  'webpack.config.js': '了解构建配置',
  'vue.config.js': '了解构建配置',
  'README.md': '了解项目说明',
  '.env.example': '了解环境变量',
  'requirements.txt': '了解 Python 依赖',
  'pyproject.toml': '了解 Python 项目配置',
  'go.mod': '了解 Go 依赖',
  'Cargo.toml': '了解 Rust 依赖',
}

type Args = {
  offset?: number
  limit?: number
}

export class FileReadTool extends FileTool<Args> {
  readonly name = 'file-read'
  readonly description =
    '读取文本文件的内容（不带行号的原文），以及 Word、Excel、PowerPoint 和 PDF 文件中的文字。大文件用 offset 和 limit 分页，nextOffset 是下一页的起始行号。'
  readonly securityLevel = 'low'
  override readonly display: ToolDisplay = { icon: 'FileText', label: '读取' }
  override readonly showsFiles = true
  /** True because scanned pages of a PDF are shown as images. */
  override readonly showsImages = true
  protected readonly use = 'read'
  readonly inputSchema: JsonSchema = {
    type: 'object',
    properties: {
      path: FILE_PATH,
      offset: { type: 'number', description: '起始行号，从 1 开始' },
      limit: { type: 'number', description: '行数，默认到末尾' },
    },
    required: ['path'],
  }

  override purposeOf({ path }: ToolArgs): string | undefined {
    // Only the last part of the path counts, so `packages/app/package.json` gets the same purpose
    // as one in the root. Names that aren't in the table give undefined.
    return PROJECT_FILE_PURPOSES[basename(String(path))]
  }

  protected async run(path: string, args: Args, context: ToolContext) {
    if (!(await stat(path).catch(ignoreMissing)))
      throw await missingFileError(path, context, this.services.search)
    await requireFile(path)
    // The pattern ends at the extension: `a.doc` is refused, while `a.docx` goes on to be read as
    // a document.
    if (/\.(?:doc|ppt)$/i.test(path)) throw new Error(`不是文本文件：${path}\n${convertFormatHint}`)
    // An offset of 2.7 becomes 2, and 0 or a negative one becomes 1.
    const start = Math.max(1, Math.floor(args.offset ?? 1))
    // A limit of 2.5 becomes 3. A missing, zero or negative limit means all lines up to the end.
    const count = args.limit && args.limit > 0 ? Math.ceil(args.limit) : Infinity
    // The bytes are kept in a variable because `showPages` needs them again, so the text and the
    // images of a PDF come from the same reading.
    const bytes = isReadableDocument(path) ? await documentBytes(path, context.checkPlace) : undefined
    const document = bytes && (await readDocumentBytes(path, bytes))
    // Compared with undefined, because a document without text gives an empty string, which still
    // has to go to `documentLines`.
    const range =
      document === undefined
        ? await readLineRange({ ...context, path, start, count, maxLength: MAX_RESULT })
        : documentLines(document, start, count)
    const { totalLines, content, length } = range
    if (start > Math.max(1, totalLines)) throw new Error(`offset 超出范围：文件共 ${totalLines} 行`)
    // With start 101 and limit 50 in a file of 120 lines, this is min(120, 150) = 120. Without a
    // limit the sum is Infinity, so the total wins.
    const endLine = Math.min(totalLines, start + count - 1)
    const next = nextOffset(content, start, totalLines)
    const hidden = document ? hiddenReviews(document, next ?? endLine + 1) : ''
    const note = [editingNote(path), hidden].filter(Boolean).join('。')
    const result = {
      startLine: start,
      endLine,
      totalLines,
      nextOffset: next,
      ...(/\.pdf$/i.test(path) ? await this.showPages({ name: path, bytes }, content) : note && { note }),
      encodingWarning: encodingWarning(range.encoding),
      content,
    }
    // The JSON is measured as well, because escaping makes it longer than the content: 600,000
    // line breaks take 1,200,000 characters there.
    if (
      length > MAX_RESULT ||
      JSON.stringify({ success: true, path, ...result }, null, 2).length > MAX_RESULT
    )
      throw new Error(tooLongMessage(length, count))
    return result
  }

  private async showPages(document: DocumentToRead, text: string) {
    // `text` is just the range that was read, so pages outside it aren't drawn.
    const { pages, hasMore } = picturePagesIn(text)
    const drawn = await readPages({ ...document, pages })
    if (drawn.length === 0) return { note: editingNote(document.name) }
    // Each call gets a new folder, since files are named by page number and `3.png` of two PDFs
    // would collide.
    const folder = await mkdtemp(join(privateTempFolder('pages'), 'pdf-'))
    const images = await Promise.all(
      drawn.map(async ({ number, png }) => {
        const file = join(folder, `${number}.png`)
        await writeFile(file, png)
        return { file, marker: imageMarker(file, png) }
      }),
    )
    const names = drawn.map(({ number }) => number).join('、')
    // If the last page taken is 5 and more follow, the note tells the model to continue at page 6.
    const more = hasMore ? `其余的扫描页请从第 ${pages.at(-1)! + 1} 页所在的行开始，用 offset 继续读取。` : ''
    const note = `第 ${names} 页是扫描的图片，下一轮会附上给你看（模型能看图时）。${more}${images.map(({ marker }) => marker).join('')}`
    return { shownImages: images.map(({ file }) => file), note }
  }
}

/**
 * Used only while `run` executes, when this constant below the class has long been initialized.
 */
const convertFormatHint =
  '请先用 shell-exec 执行 soffice --headless --convert-to 转成新格式（需要 LibreOffice）'

/** Returns a note for the model on how to change the file. */
function editingNote(path: string): string {
  if (!isReadableDocument(path)) return ''
  if (!isEditableDocument(path)) return '这是文件中的文字，不含图片和版式；文件工具不能修改这种文件'
  // One more character is required after `.xls`, as in `.xlsx` or `.xlsm`.
  return /\.xls.$/i.test(path)
    ? '用 replace-in-file 改单元格时，oldString 写地址，如 预算!C2'
    : '标题前的 #、自动编号和表格线是读取时加上的；用 replace-in-file 改文字时照样写出即可'
}

/** Returns a range of a document's text in the same form as `readLineRange`. */
function documentLines(text: string, start: number, count: number) {
  const lines = text.split('\n')
  // Line numbers start at 1 and indexes at 0: start 11 with count 5 takes indexes 10 to 14. An
  // infinite count takes the rest.
  const content = lines.slice(start - 1, start - 1 + count).join('\n')
  return { totalLines: lines.length, content, length: content.length, encoding: 'UTF-8' }
}

/**
 * Undefined as the argument means that the encoding wasn't recognized, which gives the stronger
 * warning not to edit.
 */
function encodingWarning(encoding: string | undefined): string | undefined {
  if (encoding === 'UTF-8') return undefined
  return encoding
    ? `文件是 ${nameForPrograms(encoding)} 编码，这里已转换成可读的文字；文件工具修改它时保持原编码`
    : '文件编码无法识别，部分字符无法正确显示；修改会损坏它，请勿编辑'
}

function tooLongMessage(length: number, count: number): string {
  // An infinite count means that no limit was given, so paging helps. Otherwise the chosen lines
  // themselves are too long.
  return count === Infinity
    ? `文件过大（${length} 字符），请用 offset/limit 分页读取（limit: 150）`
    : `所选的行过长（${length} 字符），请减小 limit，或用 content-search 查找所需内容`
}
