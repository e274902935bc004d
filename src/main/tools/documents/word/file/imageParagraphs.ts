import { AlignmentType, ImageRun, Paragraph, TextRun } from 'docx'
import { imageSize, partsOfData } from '../../pictures/imageSize'
import type { Block } from '../structure/toBlocks'
import { pageTextWidth, type WordFormat } from '../wordFormat'
import { wordsOf } from '../words'

/** In pixels, of which 1440 twentieths of a point hold 96. */
export const twipsInPixel = 15
/** Two such pictures share a page. */
const highest = 440

/** An embedded image in its own proportions, with its caption. */
export function imageParagraphs(
  { source, caption, width }: Extract<Block, { type: 'image' }>,
  format: WordFormat,
): Paragraph[] {
  const words = wordsOf(format.isEnglish)
  const name = caption || words.image
  const picture = pictureRun(source, { name, width, mostWidth: pageTextWidth(format) / twipsInPixel })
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

interface PictureLook {
  name: string
  /** As wide as it is shown, in pixels, where that isn't its own width. */
  width?: number
  mostWidth: number
}

/** A picture in its own proportions, from the data URI of one that Word shows. */
export function pictureRun(source: string, { name, width, mostWidth }: PictureLook): ImageRun {
  const { type, data, width: ownWidth } = partsOfData(source)
  const size = imageSize(data, type)!
  const scale = Math.min(
    (width ?? ownWidth ?? size.width) / size.width,
    mostWidth / size.width,
    highest / size.height,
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
