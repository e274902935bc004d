import PptxGenJS from 'pptxgenjs'
import { soundPackage } from '../soundPackage'
import { areAmounts } from '../text/areAmounts'
import { parseInlineRuns, splitListMark } from '../text/textMarks'
import type { Deck, ThemeName } from './prepareDeck'
import { slideWidth, tableTop, tableWidth, textBoxWidth, textSizes, type Layout, type Page } from './toPages'
import { mendSlides } from './mendSlides'
import { fittingSize } from './textSize'

type Look = PptxGenJS.TextPropsOptions

interface Theme {
  fg: string
  bg: string
  accent: string
  accent2: string
  /** Readable on the accent. */
  onAccent: string
}

const themes: Record<ThemeName, Theme> = {
  light: { fg: '333333', bg: 'FFFFFF', accent: '4361EE', accent2: '7209B7', onAccent: 'FFFFFF' },
  dark: { fg: 'E0E0E0', bg: '1A1A2E', accent: '4361EE', accent2: '7209B7', onAccent: 'FFFFFF' },
  blue: { fg: 'FFFFFF', bg: '0B3D91', accent: 'FFC107', accent2: '00BCD4', onAccent: '0B3D91' },
  green: { fg: '2E7D32', bg: 'F1F8E9', accent: '1B5E20', accent2: '4CAF50', onAccent: 'FFFFFF' },
}

const fontFace = 'Microsoft YaHei'

/** The slides as the bytes of a .pptx file. */
export async function packSlides(
  { title, author, theme = 'light', pages }: Deck,
  onProgress: (text: string) => void = () => {},
): Promise<Uint8Array> {
  const file = new PptxGenJS()
  file.layout = 'LAYOUT_WIDE'
  file.author = author || 'AI Agent'
  file.title = title
  file.theme = { headFontFace: fontFace, bodyFontFace: fontFace }
  for (const [index, page] of pages.entries()) {
    onProgress(`处理幻灯片 ${index + 1}/${pages.length}`)
    addSlide(file.addSlide(), page, themes[theme])
  }
  onProgress('打包 PowerPoint 文件...')
  return soundPackage((await file.write({ outputType: 'uint8array' })) as Uint8Array, mendSlides)
}

function addSlide(slide: PptxGenJS.Slide, page: Page, theme: Theme): void {
  slide.background = { color: theme.bg }
  layouts[page.layout](slide, page, theme)
  if (page.notes) slide.addNotes(page.notes)
}

type Layer = (slide: PptxGenJS.Slide, page: Page, theme: Theme) => void

const layouts: Record<Layout, Layer> = {
  title(slide, { title, subtitle, paragraphs }, { accent, fg }) {
    addText(slide, title, {
      ...centered(0.9),
      y: 1.8,
      h: 1.5,
      size: 36,
      color: accent,
      bold: true,
      valign: 'middle',
    })
    addText(slide, subtitle, { ...centered(0.8), y: 3.5, h: 1, size: 18, color: fg, valign: 'top' })
    addText(slide, paragraphs.join('\n'), { ...centered(0.8), y: 4.5, h: 1.5, size: 14, color: fg })
  },

  section(slide, { title, subtitle }, { accent, fg }) {
    if (title)
      slide.addShape('rect', { x: 0, y: 2.8, w: '100%', h: 1.8, fill: { color: accent, transparency: 85 } })
    addText(slide, title, {
      ...centered(0.9),
      y: 3,
      h: 1.5,
      size: 30,
      color: accent,
      bold: true,
      valign: 'middle',
    })
    addText(slide, subtitle, { ...centered(0.8), y: 4.7, h: 0.8, size: 16, color: fg })
  },

  table(slide, page, theme) {
    addText(slide, page.title, {
      x: 0.5,
      y: 0.3,
      w: tableWidth,
      h: 0.7,
      margin: 0,
      size: 22,
      color: theme.accent,
      bold: true,
    })
    if (!page.table) return
    const { rows, hasHeader, columnWidths } = page.table
    const header = { bold: true, color: theme.onAccent, fill: { color: theme.accent } }
    const body = rows.slice(hasHeader ? 1 : 0)
    const alignment = rows[0]?.map((_, column) =>
      column > 0 && areAmounts(body.map((row) => row[column]!)) ? 'right' : 'left',
    )
    slide.addTable(
      rows.map((row, index) =>
        row.map((cell, column) => ({
          text: plain(cell),
          options: { align: alignment?.[column], ...(hasHeader && index === 0 && header) },
        })),
      ),
      {
        x: 0.5,
        y: tableTop(page),
        w: tableWidth,
        colW: columnWidths,
        h: Math.min(5.5, (0.45 * rows.length + 0.3) * page.scale),
        rowH: 0.4 * page.scale,
        fontSize: textSizes.table * page.scale,
        fontFace,
        color: theme.fg,
        valign: 'middle',
        border: { type: 'solid', pt: 0.5, color: 'CCCCCC' },
      },
    )
  },

  content(slide, { title, points, paragraphs, scale, pointsTop, paragraphsTop }, { fg, accent, accent2 }) {
    addText(slide, title, {
      x: 0.5,
      y: 0.3,
      w: tableWidth,
      h: 0.7,
      margin: 0,
      size: 24,
      color: accent,
      bold: true,
    })
    if (title) slide.addShape('rect', { x: 0.5, y: 1.05, w: 2, h: 0.04, fill: { color: accent2 } })
    const box = { x: 0.8, w: textBoxWidth, fontFace, color: fg, valign: 'top' } as const
    if (points.length > 0)
      slide.addText(
        points.map((point) => ({
          text: plain(point),
          options: { bullet: !splitListMark(point).mark, breakLine: true },
        })),
        { ...box, y: pointsTop, h: 5.5, fontSize: textSizes.point * scale, lineSpacing: 32 * scale },
      )
    if (paragraphs.length > 0)
      slide.addText(paragraphs.map(plain).join('\n\n'), {
        ...box,
        y: paragraphsTop,
        h: Math.max(0.5, 7 - paragraphsTop),
        fontSize: textSizes.paragraph * scale,
        lineSpacing: 24 * scale,
      })
  },
}

/** In the middle of the slide, over a share of its width. */
function centered(share: number) {
  return { x: (slideWidth * (1 - share)) / 2, w: slideWidth * share, align: 'center' } as const
}

type Box = Omit<Look, 'x' | 'y' | 'w' | 'h'> & { x: number; y: number; w: number; h: number; size: number }

/** Writes a text in the wanted size, or smaller where it would run out of its box. */
function addText(slide: PptxGenJS.Slide, text: string, { size, ...box }: Box): void {
  if (text.trim()) slide.addText(plain(text), { ...box, fontFace, fontSize: fittingSize(text, box, size) })
}

/** Without the marks of Markdown. */
function plain(text: string): string {
  return parseInlineRuns(text)
    .map((run) => run.text)
    .join('')
}
