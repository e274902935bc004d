import { AlignmentType, ImageRun, Paragraph, TextRun } from 'docx'
import type { Block } from '../structure/toBlocks'
import { pageTextWidth, type WordFormat } from '../wordFormat'
import { wordsOf } from '../words'
import { imageSize, type ImageType } from './imageSize'

const imageTypes: Record<string, ImageType> = { png: 'png', jpeg: 'jpg', jpg: 'jpg', gif: 'gif', bmp: 'bmp' }

/** In pixels, of which 1440 twentieths of a point hold 96. */
const twipsInPixel = 15
const highest = 700

/** An embedded image in its own proportions, or a note in its place. Nothing is fetched and no file is read. */
export function imageParagraphs(
  { source, caption, width }: Extract<Block, { type: 'image' }>,
  format: WordFormat,
): Paragraph[] {
  const words = wordsOf(format.isEnglish)
  const image = parseDataUri(source)
  if (!image) return placeholder(caption || words.image, words.missingImage)
  if (image.type === 'image/svg+xml') return placeholder(caption || words.image, words.svgImage)
  const type = imageTypes[image.type.slice('image/'.length)]
  const size = type && imageSize(image.data, type)
  if (!size) return placeholder(caption || words.image, words.brokenImage) // Word refuses a file with it
  const scale = Math.min(
    (width ?? size.width) / size.width,
    pageTextWidth(format) / twipsInPixel / size.width,
    highest / size.height,
  )
  const name = caption || words.image
  const picture = new ImageRun({
    type,
    data: image.data,
    transformation: {
      width: Math.max(1, Math.round(size.width * scale)),
      height: Math.max(1, Math.round(size.height * scale)),
    },
    altText: { name, title: name, description: name },
  })
  return [
    new Paragraph({
      alignment: AlignmentType.CENTER,
      keepNext: true,
      spacing: { before: 200, after: 60 },
      children: [picture],
    }),
    ...(caption ? [captionLine(words.figure(caption), '666666')] : []),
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
    children: [new TextRun({ text, size: 18, color })],
  })
}
