import { AlignmentType, ImageRun, Paragraph, TextRun } from 'docx'
import { imageSize, parsePictureUri } from '../../pictures/imageSize'
import type { Block } from '../structure/toBlocks'
import { pageTextWidth, type WordFormat } from '../wordFormat'
import { labelsOf } from '../labels'

/** One pixel in twentieths of a point (1440 of them are 96 pixels). */
export const twipsInPixel = 15
/** The maximum height of a picture in pixels, so that two fit on a page. */
const maxHeight = 440

/** Returns an embedded picture with its caption. */
export function imageParagraphs(
  { source, caption, width }: Extract<Block, { type: 'image' }>,
  format: WordFormat,
): Paragraph[] {
  const words = labelsOf(format.isEnglish)
  const name = caption || words.image
  const picture = pictureRun(source, { name, width, maxWidth: pageTextWidth(format) / twipsInPixel })
  return [
    new Paragraph({
      alignment: AlignmentType.CENTER,
      keepNext: caption !== '' || undefined,
      spacing: { before: 200, after: 60 },
      children: [picture],
    }),
    ...(caption ? [captionLine(words.figure(caption))] : []),
  ]
}

interface PictureOptions {
  name: string
  /** The width to show the picture at, in pixels, if it differs from its own. */
  width?: number
  maxWidth: number
}

/** Creates a picture from a data URI, keeping its aspect ratio. */
export function pictureRun(source: string, { name, width, maxWidth }: PictureOptions): ImageRun {
  const { type, data, width: ownWidth } = parsePictureUri(source)
  const size = imageSize(data, type)!
  const scale = Math.min(
    (width ?? ownWidth ?? size.width) / size.width,
    maxWidth / size.width,
    maxHeight / size.height,
  )
  return new ImageRun({
    type,
    data,
    transformation: {
      width: Math.max(1, Math.round(size.width * scale)),
      height: Math.max(1, Math.round(size.height * scale)),
    },
    altText: { name, title: name, description: name },
  })
}

function captionLine(text: string): Paragraph {
  return new Paragraph({
    alignment: AlignmentType.CENTER,
    spacing: { before: 0, after: 200 },
    children: [new TextRun({ text, size: 18, color: '666666' })],
  })
}
