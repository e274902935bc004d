import { AlignmentType, ImageRun, Paragraph, TextRun } from 'docx'

const imageTypes = { png: 'png', jpeg: 'jpg', jpg: 'jpg', gif: 'gif', bmp: 'bmp' } as const
type ImageSubtype = keyof typeof imageTypes

/** The first bytes of each kind: Word refuses a file whose image is none. */
const signatures: Record<(typeof imageTypes)[ImageSubtype], number[]> = {
  png: [0x89, 0x50, 0x4e, 0x47],
  jpg: [0xff, 0xd8, 0xff],
  gif: [0x47, 0x49, 0x46, 0x38],
  bmp: [0x42, 0x4d],
}

/** An embedded image, or a note in its place. Nothing is fetched and no file is read. */
export function imageParagraphs(source: string, caption: string): Paragraph[] {
  const image = parseDataUri(source)
  if (!image) return placeholder(caption, '（图片内容详见导出的 HTML/Markdown 版本）')
  if (image.type === 'image/svg+xml')
    return placeholder(caption, '（SVG 图片无法嵌入 DOCX，请查看 HTML/Markdown 版本）')
  const type = imageTypes[image.type.slice('image/'.length) as ImageSubtype]
  if (!type || !signatures[type].every((byte, index) => image.data[index] === byte))
    return placeholder(caption, '（图片嵌入失败，请查看 HTML/Markdown 版本）')
  const picture = new ImageRun({
    type,
    data: image.data,
    transformation: { width: 500, height: 350 },
    altText: { name: caption, title: caption, description: caption },
  })
  return [
    new Paragraph({
      alignment: AlignmentType.CENTER,
      keepNext: true,
      spacing: { before: 200, after: 60 },
      children: [picture],
    }),
    captionLine(`图：${caption}`, '666666'),
  ]
}

function parseDataUri(text: string): { type: string; data: Buffer } | undefined {
  const [, type, data] = /^data:(image\/(?:\w+|svg\+xml));base64,(.+)$/i.exec(text) ?? []
  return type && data ? { type: type.toLowerCase(), data: Buffer.from(data, 'base64') } : undefined
}

function placeholder(caption: string, note: string): Paragraph[] {
  return [
    new Paragraph({
      alignment: AlignmentType.CENTER,
      keepNext: true,
      spacing: { before: 200, after: 60 },
      children: [new TextRun({ text: `📊 ${caption}`, bold: true, size: 22, color: '4A90D9' })],
    }),
    captionLine(note, '999999'),
  ]
}

function captionLine(text: string, color: string): Paragraph {
  return new Paragraph({
    alignment: AlignmentType.CENTER,
    spacing: { before: 0, after: 200 },
    children: [new TextRun({ text, italics: true, size: 18, color })],
  })
}
