/*
 * Stops plain text from being written under the extension of a binary format. The extension picks
 * an entry of the table, which supplies the reason and the advice for the error. An extension that
 * the table lacks passes, so a new binary format has to be added there.
 */
import { basename, extname } from 'node:path'
import { isEditableDocument } from '../documents/edit/editDocument'

/** Binary formats, which writing plain text would destroy, and the tools to use instead. */
const formats = [
  {
    extensions: 'docx docm doc dotx wps odt',
    kind: ' Word 文件',
    advice: '改已有文件中的内容请用 replace-in-file，新建请用 docx-generate',
    currentFormat: 'docx',
  },
  {
    extensions: 'xlsx xlsm xlsb xls xltx et ods',
    kind: ' Excel 文件',
    advice: '改已有文件中的单元格请用 replace-in-file，新建请用 xlsx-generate',
    currentFormat: 'xlsx',
  },
  {
    extensions: 'pptx pptm ppt potx ppsx dps odp',
    kind: ' PowerPoint 文件',
    advice: '改已有文件中的文字请用 replace-in-file，新建请用 pptx-generate',
    currentFormat: 'pptx',
  },
  {
    extensions: 'pdf',
    kind: ' PDF 文件',
    advice: '请用 docx-generate 生成 Word 文件，或用 code-exec、shell-exec 生成 PDF',
  },
  {
    extensions: 'png jpg jpeg gif webp bmp ico tif tiff avif heic psd',
    kind: '图片',
    advice: '请用 image-gen 生成，或用 code-exec 处理图片',
  },
  {
    extensions:
      'zip rar 7z gz tgz tar bz2 xz exe dll so dylib jar class wasm sqlite db mp3 wav m4a flac mp4 mov avi mkv webm ttf otf woff woff2',
    kind: '文本文件',
    advice: '请用 code-exec 或 shell-exec 处理',
    isNot: true,
  },
]

/** Throws if a path's extension isn't a text format, because the file couldn't be opened afterwards. */
export function requireTextFormat(path: string): void {
  // `Report.DOCX` becomes `docx`. A name without an extension gives an empty string, which matches
  // no format.
  const extension = extname(path).slice(1).toLowerCase()
  // Whole words are compared, so `xls` isn't found by way of `xlsx`.
  const format = formats.find(({ extensions }) => extension && extensions.split(' ').includes(extension))
  if (!format) return
  const reason = format.isNot ? `不是${format.kind}` : `是${format.kind}，不能写成纯文本`
  // Where `isEditableDocument` says no, the advice is to convert first: such an `.odt` would
  // become `.docx` and then go to replace-in-file.
  const { currentFormat } = format
  const advice =
    currentFormat && !isEditableDocument(path)
      ? `要改已有的文件，请先用 shell-exec 执行 soffice --headless --convert-to ${currentFormat} 转成 .${currentFormat}（需要 LibreOffice），再用 replace-in-file；新建请用 ${currentFormat}-generate`
      : format.advice
  throw new Error(`没有写入：“${basename(path)}” ${reason}。${advice}`)
}
