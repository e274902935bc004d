import { basename, extname } from 'node:path'
import { isEditableDocument } from '../documents/edit/editDocument'

/** Formats that plain text would destroy, and the tools that make or change them. */
const formats = [
  {
    names: 'docx docm doc dotx wps odt',
    kind: ' Word 文件',
    advice: '改已有文件中的内容请用 replace-in-file，新建请用 docx-generate',
    today: 'docx',
  },
  {
    names: 'xlsx xlsm xlsb xls xltx et ods',
    kind: ' Excel 文件',
    advice: '改已有文件中的单元格请用 replace-in-file，新建请用 xlsx-generate',
    today: 'xlsx',
  },
  {
    names: 'pptx pptm ppt potx ppsx dps odp',
    kind: ' PowerPoint 文件',
    advice: '改已有文件中的文字请用 replace-in-file，新建请用 pptx-generate',
    today: 'pptx',
  },
  {
    names: 'pdf',
    kind: ' PDF 文件',
    advice: '请用 docx-generate 生成 Word 文件，或用 code-exec、shell-exec 生成 PDF',
  },
  {
    names: 'png jpg jpeg gif webp bmp ico tif tiff avif heic psd',
    kind: '图片',
    advice: '请用 image-gen 生成，或用 code-exec 处理图片',
  },
  {
    names:
      'zip rar 7z gz tgz tar bz2 xz exe dll so dylib jar class wasm sqlite db mp3 wav m4a flac mp4 mov avi mkv webm ttf otf woff woff2',
    kind: '文本文件',
    advice: '请用 code-exec 或 shell-exec 处理',
    isNot: true,
  },
]

/** Refuses a write of plain text to a file that its name calls something else. */
export function requireTextFormat(path: string): void {
  const extension = extname(path).slice(1).toLowerCase()
  const format = formats.find(({ names }) => extension && names.split(' ').includes(extension))
  if (!format) return
  const reason = format.isNot ? `不是${format.kind}` : `是${format.kind}，不能写成纯文本`
  const { today } = format
  const advice =
    today && !isEditableDocument(path)
      ? `要改已有的文件，请先用 shell-exec 执行 soffice --headless --convert-to ${today} 转成 .${today}（需要 LibreOffice），再用 replace-in-file；新建请用 ${today}-generate`
      : format.advice
  throw new Error(`没有写入：“${basename(path)}” ${reason}。${advice}`)
}
