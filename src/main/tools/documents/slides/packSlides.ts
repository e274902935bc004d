/*
 * Draws prepared pages with pptxgenjs and returns the bytes of the .pptx file. Each page goes to
 * the function that `layouts` holds for its layout, and texts pass through `textRuns`, which turns
 * inline Markdown into formatted runs. Pages arrive already divided, with the `box` and `size` for
 * their content, so changes to positions here must stay in step with `toPages`. Positions are in
 * inches and font sizes in points. The finished package is corrected once more by `fixSlides`,
 * after the library has written it.
 */
import PptxGenJS from 'pptxgenjs'
import { fixPackage } from '../fixPackage'
import { areAmounts } from '../text/areAmounts'
import { parseInlineRuns, splitListMark, withoutBullet } from '../text/textMarks'
import type { Deck, ThemeName } from './prepareDeck'
import { pictureBox, slideWidth, tableWidth, type Box, type Layout, type Page } from './toPages'
import { fixSlides } from './fixSlides'
import { countLines, fittingSize, pointsPerInch } from './textSize'

type TextOptions = PptxGenJS.TextPropsOptions

interface Theme {
  fg: string
  bg: string
  accent: string
  accent2: string
  /** A text colour that is readable on the accent colour. */
  onAccent: string
}

/**
 * Colours are hex digits without `#`, as pptxgenjs expects. A name added to `themeNames` needs an
 * entry here to compile.
 */
const themes: Record<ThemeName, Theme> = {
  light: { fg: '333333', bg: 'FFFFFF', accent: '4361EE', accent2: '7209B7', onAccent: 'FFFFFF' },
  dark: { fg: 'E0E0E0', bg: '1A1A2E', accent: '4361EE', accent2: '7209B7', onAccent: 'FFFFFF' },
  blue: { fg: 'FFFFFF', bg: '0B3D91', accent: 'FFC107', accent2: '00BCD4', onAccent: '0B3D91' },
  green: { fg: '2E7D32', bg: 'F1F8E9', accent: '1B5E20', accent2: '4CAF50', onAccent: 'FFFFFF' },
}

const fontFace = 'Microsoft YaHei'

/** Creates the .pptx file of a presentation. */
export async function packSlides(
  { title, author, theme = 'light', pages }: Deck,
  onProgress: (text: string) => void = () => {},
): Promise<Uint8Array> {
  const file = new PptxGenJS()
  // The wide layout is 13.33 by 7.5 inches. The fixed positions below are chosen for that size.
  file.layout = 'LAYOUT_WIDE'
  file.author = author || 'AI Agent'
  file.title = title
  file.theme = { headFontFace: fontFace, bodyFontFace: fontFace }
  for (const [index, page] of pages.entries()) {
    onProgress(`处理幻灯片 ${index + 1}/${pages.length}`)
    addSlide(file.addSlide(), page, themes[theme])
  }
  onProgress('打包 PowerPoint 文件...')
  // The library's return type covers all its output types, so the cast states the one requested
  // here.
  const bytes = (await file.write({ outputType: 'uint8array' })) as Uint8Array
  return fixPackage(bytes, (parts) => fixSlides(parts, themes[theme].accent))
}

function addSlide(slide: PptxGenJS.Slide, page: Page, theme: Theme): void {
  slide.background = { color: theme.bg }
  layouts[page.layout](slide, page, theme)
  if (page.notes) slide.addNotes(page.notes)
}

type LayoutWriter = (slide: PptxGenJS.Slide, page: Page, theme: Theme) => void

const layouts: Record<Layout, LayoutWriter> = {
  // The title is aligned to the bottom of its box and the subtitle to the top, so both stay close
  // to the line between them, however many lines they have.
  title(slide, { title, subtitle, paragraphs }, { accent, accent2, fg }) {
    addText(slide, title, {
      ...centered(0.9),
      y: 1.6,
      h: 2,
      size: 54,
      color: accent,
      bold: true,
      valign: 'bottom',
    })
    slide.addShape('rect', { x: (slideWidth - 2) / 2, y: 3.8, w: 2, h: 0.06, fill: { color: accent2 } })
    addText(slide, subtitle, { ...centered(0.8), y: 4.05, h: 1, size: 26, color: fg, valign: 'top' })
    const below = { ...centered(0.8), y: 5.1, h: 1.7, size: 20, color: fg, valign: 'top' } as const
    addText(slide, paragraphs.join('\n'), below)
  },

  // The band from 2.5 to 4.7 inches encloses the title's box from 2.6 to 4.6. Without a title
  // there is no band, only the subtitle.
  section(slide, { title, subtitle }, { accent, fg }) {
    if (title)
      slide.addShape('rect', { x: 0, y: 2.5, w: '100%', h: 2.2, fill: { color: accent, transparency: 85 } })
    addText(slide, title, {
      ...centered(0.9),
      y: 2.6,
      h: 2,
      size: 44,
      color: accent,
      bold: true,
      valign: 'middle',
    })
    addText(slide, subtitle, { ...centered(0.8), y: 4.9, h: 1.2, size: 24, color: fg, valign: 'top' })
  },

  table(slide, page, theme) {
    addTitle(slide, page, theme)
    if (!page.table) return
    const { rows, hasHeader, columnWidths, rowHeights = [] } = page.table
    const { box, size } = page
    const header = { bold: true, color: theme.onAccent, fill: { color: theme.accent } }
    // The header is left out, since its words would keep a column of amounts from being
    // recognised.
    const body = rows.slice(hasHeader ? 1 : 0)
    // The first column stays left-aligned even if it holds numbers. Reading `row[column]` relies
    // on rows of equal length, which `readTable` ensures.
    const alignment = rows[0]?.map((_, column) =>
      column > 0 && areAmounts(body.map((row) => row[column]!)) ? 'right' : 'left',
    )
    // The table is centred vertically in its box: rows of 3 inches in total in a box of 5 start 1
    // inch below its top. A table taller than the box starts at the top.
    slide.addTable(
      rows.map((row, index) =>
        row.map((cell, column) => ({
          text: textRuns(cell),
          options: { align: alignment?.[column], ...(hasHeader && index === 0 && header) },
        })),
      ),
      {
        x: box.x,
        y: box.y + Math.max(0, box.h - rowHeights.reduce((sum, height) => sum + height, 0)) / 2,
        w: tableWidth,
        colW: columnWidths,
        rowH: rowHeights,
        fontSize: size,
        fontFace,
        color: theme.fg,
        valign: 'middle',
        border: { type: 'solid', pt: 0.5, color: 'CCCCCC' },
      },
    )
  },

  content(slide, page, theme) {
    addTitle(slide, page, theme)
    const { points, paragraphs, picture, box, size } = page
    if (picture) slide.addImage({ data: picture.data, ...pictureBox(page, picture) })
    const columns = cardColumns(page)
    // Cards replace the plain text box. Otherwise all points and paragraphs go into one box as
    // separate paragraphs.
    if (columns > 0) return addCards(slide, page, columns, theme)
    // A single text on a slide gets no bullet.
    const isOnly = points.length + paragraphs.length === 1
    const texts = [
      ...points.map((text) => (isOnly ? textRuns(text) : pointRuns(text))),
      ...paragraphs.map((text) => textRuns(text)),
    ]
    // A slide with only a picture has no texts and gets no text box. The space after a paragraph
    // grows with the font: 12 pt at size 20.
    if (texts.length > 0)
      slide.addText(texts.flat(), {
        ...{ ...box, fontFace, fontSize: size, color: theme.fg, valign: 'middle', fit: 'shrink' },
        lineSpacingMultiple: 1.1,
        paraSpaceAfter: size * 0.6,
      })
  },
}

function addTitle(slide: PptxGenJS.Slide, { title, box }: Page, { accent, accent2 }: Theme): void {
  // Uses the full table width and not `box.w`, so the title's width doesn't depend on the
  // content's box. Without a margin, the text starts exactly above the line below it.
  const place = { x: box.x, y: 0.35, w: tableWidth, h: 0.75, margin: 0 }
  addText(slide, title, { ...place, size: 30, color: accent, bold: true, valign: 'middle' })
  if (title) slide.addShape('rect', { x: box.x, y: 1.15, w: 2, h: 0.05, fill: { color: accent2 } })
}

/**
 * Gaps, heights and margins are in inches, the text size in points.
 */
const cardGap = 0.2
const maxCardHeight = 2.2
const cardMargin = 0.3
const minCardTextSize = 20

/**
 * Returns in how many columns the points are shown as cards: one, or two if there are many short points. Returns 0 if
 * they don't fit on cards.
 */
function cardColumns({ points, paragraphs, picture, box }: Page): number {
  // Cards hold single points without nested lines, and there is no room beside them for
  // paragraphs.
  if (paragraphs.length > 0 || points.length < 2 || points.some((point) => point.includes('\n'))) return 0
  if (points.length <= 5) return 1
  // The text width of a card in two columns: a box 12.2 wide gives (12.2 - 0.2) / 2 - 0.6 = 5.4.
  const width = (box.w - cardGap) / 2 - 2 * cardMargin
  const isShort = (point: string) => countLines(point, width, minCardTextSize) === 1
  // Six or more points need two columns, so each must fit on one line at the smallest card text
  // size, and no picture may take up space.
  return !picture && points.every(isShort) ? 2 : 0
}

function addCards(slide: PptxGenJS.Slide, { points, box }: Page, columns: number, theme: Theme): void {
  const rows = Math.ceil(points.length / columns)
  // Adding one gap first makes the cards fill the box exactly: 12.2 wide with two columns gives
  // 12.4 / 2 - 0.2 = 6, and 6 + 0.2 + 6 = 12.2.
  const w = (box.w + cardGap) / columns - cardGap
  const h = Math.min(maxCardHeight, (box.h + cardGap) / rows - cardGap)
  // Centres the cards if the height limit leaves space: two rows of 2.2 in a box of 5 take up 4.6,
  // so they start 0.2 below its top.
  const top = box.y + (box.h - rows * (h + cardGap) + cardGap) / 2
  const width = w - 2 * cardMargin
  const fits = (size: number) =>
    points.every((point) => {
      const lines = countLines(point, width, size)
      // A line takes 1.25 times the font size. A card 2.2 high offers 2.05 × 72 = 147.6 pt, so
      // three lines of 32 pt fit (120) and four don't (160).
      return (columns === 1 || lines === 1) && lines * size * 1.25 <= (h - 0.15) * pointsPerInch
    })
  let size = 32
  // All cards share one size, set by the point that needs most space. The search ends at 12 pt,
  // whether or not the text fits.
  while (size > 12 && !fits(size)) size--
  for (const [index, point] of points.entries()) {
    // Fills the first column before the second: with 7 points in 2 columns there are 4 rows, and
    // index 5 lands in column 1, row 1.
    const [column, row] = [Math.floor(index / rows), index % rows]
    const place = { x: box.x + column * (w + cardGap), y: top + row * (h + cardGap), h }
    slide.addText(textRuns(point), {
      ...{ ...place, w, shape: 'rect', fill: { color: theme.accent, transparency: 90 } },
      ...{ fontFace, fontSize: size, color: theme.fg, valign: 'middle' },
      margin: [cardMargin * pointsPerInch, cardMargin * pointsPerInch, 0, 0],
    })
    // Drawn after the card, so that this bar lies on top of its left edge.
    slide.addShape('rect', { ...place, w: 0.08, fill: { color: theme.accent } })
  }
}

/** Returns the position of a box that is centred on the slide and takes a fraction of its width. */
function centered(share: number) {
  // A share of 0.9 leaves 5% of the slide's width on each side.
  return { x: (slideWidth * (1 - share)) / 2, w: slideWidth * share, align: 'center' } as const
}

/**
 * Takes the position from `Box` instead of the library's looser types, because `fittingSize`
 * calculates with it.
 */
type TextBox = Omit<TextOptions, 'x' | 'y' | 'w' | 'h'> & Box & { size: number }

/** Adds a text in the requested size, or smaller if it doesn't fit its box. */
function addText(slide: PptxGenJS.Slide, text: string, { size, ...box }: TextBox): void {
  // Blank text adds no shape, so callers can pass empty fields.
  if (text.trim()) slide.addText(textRuns(text), { ...box, fontFace, fontSize: fittingSize(text, box, size) })
}

/** Converts a point to text runs with a bullet. Its further lines become points of the next level. */
function pointRuns(point: string): PptxGenJS.TextProps[] {
  return point.split('\n').flatMap((line, index) => {
    // Also removes the `- ` that `joinNested` put before nested lines.
    const text = withoutBullet(line).trimStart()
    // The bullet options are written into the first run, so `textRuns` must return at least one. A
    // point such as `1. 一` keeps its own number and gets no bullet.
    const runs = textRuns(text)
    // Another run with a bullet would start a new point.
    Object.assign(runs[0]!.options!, { bullet: !splitListMark(text).mark, indentLevel: Math.min(index, 1) })
    return runs
  })
}

/** Converts a paragraph with inline Markdown to formatted text runs. */
function textRuns(text: string): PptxGenJS.TextProps[] {
  // Only the last run ends the line. A break after each run would put bold words on lines of their
  // own.
  const runs = parseInlineRuns(text)
  return runs.map(({ text, bold, italic, link }, index) => ({
    text,
    options: {
      ...(bold && { bold }),
      ...(italic && { italic }),
      ...(link && { hyperlink: { url: link } }),
      breakLine: index === runs.length - 1,
    },
  }))
}
