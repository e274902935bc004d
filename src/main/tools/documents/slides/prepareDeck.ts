/*
 * Turns the model's slide specs into pages that can be drawn. Texts are cleaned first, then each
 * spec gets a layout and becomes a `Slide` with its defaults filled in, and `toPages` turns each
 * slide into its pages. Until that last step `specs` and `slides` match by index, which the error
 * message and the notes about unused fields rely on.
 */
import { cleanTexts } from '../text/cleanTexts'
import { unusedFieldsOf } from '../resultMessage'
import { withoutBullet } from '../text/textMarks'
import { toPages, type Layout, type Page, type Slide, type SlidePicture, type Table } from './toPages'

/**
 * The arrays exist at run time for the tool's input schema, and the types are derived from them,
 * so both accept the same values.
 */
export const slideTypes = ['title', 'content', 'section', 'table', 'blank'] as const

export const themeNames = ['light', 'dark', 'blue', 'green'] as const
export type ThemeName = (typeof themeNames)[number]

/** A slide as the model describes it. */
export interface SlideSpec {
  title?: string
  subtitle?: string
  content?: string[]
  paragraphs?: string[]
  table?: { headers?: string[]; rows?: string[][] }
  /** The path or URL of a picture. */
  image?: string
  type?: (typeof slideTypes)[number]
  notes?: string
}

export type DeckContent = {
  title: string
  author?: string
  theme?: ThemeName
  slides: SlideSpec[]
}

export interface Deck {
  title: string
  author?: string
  theme?: ThemeName
  /** The slides to write. A slide with too much content is continued on further pages. */
  pages: Page[]
}

const commonFields: (keyof SlideSpec)[] = ['title', 'type', 'notes']

/** The fields that each layout can show. */
const shownFields: Record<Layout, (keyof SlideSpec)[]> = {
  title: [...commonFields, 'subtitle', 'paragraphs'],
  section: [...commonFields, 'subtitle'],
  table: [...commonFields, 'table'],
  content: [...commonFields, 'content', 'paragraphs', 'image'],
}

/**
 * Chooses the layouts of the slides. `pictures` holds the pictures that could be read, by source.
 * @returns also notes for the model about fields that the chosen layouts can't show
 */
export function prepareDeck(
  content: DeckContent,
  pictures = new Map<string, SlidePicture>(),
): { deck: Deck; specs: SlideSpec[]; unusedFields: string[] } {
  // From here on only the cleaned texts are used. They are also returned as `specs` for the
  // Markdown copy.
  const { title, author, theme, slides: specs } = cleanTexts(content)
  if (specs.length === 0) throw new Error('至少需要一张幻灯片')
  const slides = specs.map((spec, index) => readSlide(spec, layoutOf(spec, index), pictures))
  const [first] = slides
  // Must come before the check for empty slides: a title slide without texts of its own passes
  // because it borrows the deck's title.
  if (first!.layout === 'title') first!.title ||= title
  // Only a slide declared `blank` may have no content.
  const empty = slides.findIndex((slide, index) => !hasContent(slide) && specs[index]!.type !== 'blank')
  if (empty >= 0)
    throw new Error(
      `第 ${empty + 1} 张幻灯片没有内容：请填写 title，以及 content、paragraphs 或 table，或删去这一张`,
    )
  const unusedFields = specs.flatMap((spec, index) => {
    // Needs the chosen layout, not `spec.type`, which may be absent or have been replaced.
    const { layout } = slides[index]!
    const fields = unusedFieldsOf(spec, shownFields[layout])
    return fields.length > 0 ? [`第 ${index + 1} 张（${layout} 布局）未显示 ${fields.join('、')}`] : []
  })
  return { deck: { title, author, theme, pages: slides.flatMap(toPages) }, specs, unusedFields }
}

function layoutOf(spec: SlideSpec, index: number): Layout {
  // Without any cells there is no table to draw, so the slide's other content is shown instead.
  if (spec.type === 'table' && !isGiven(spec, 'table')) return 'content'
  if (spec.type) return spec.type === 'blank' ? 'content' : spec.type
  // A table wins over points: a slide with both becomes a table slide, and its `content` is
  // reported as not shown.
  if (isGiven(spec, 'table')) return 'table'
  if (isGiven(spec, 'content') || isGiven(spec, 'image')) return 'content'
  // Reached only without a table, points or picture, so a first slide with just a title, subtitle
  // or paragraphs opens the deck.
  if (index === 0) return 'title'
  return isGiven(spec, 'subtitle') && !isGiven(spec, 'paragraphs') ? 'section' : 'content'
}

function readSlide(spec: SlideSpec, layout: Layout, pictures: Map<string, SlidePicture>): Slide {
  const { title = '', subtitle = '', content = [], paragraphs = [], notes } = spec
  return {
    layout,
    title,
    subtitle,
    points: joinNested(content),
    paragraphs,
    table: readTable(spec.table),
    picture: pictures.get(spec.image ?? ''),
    notes,
  }
}

/** Removes the bullets that the model wrote, and adds indented points to the point before them. */
function joinNested(content: string[]): string[] {
  const points: string[] = []
  for (const point of content) {
    const text = withoutBullet(point).trim()
    // Only an indented line that had a bullet is nested: `- 收入` and `  - 其中华东` become the one
    // point `收入\n- 其中华东`. An indented line without a bullet, or one with no point before it, stays
    // a point of its own.
    if (points.length > 0 && /^\s/.test(point) && text !== point.trim())
      points.push(`${points.pop()}\n- ${text}`)
    else points.push(text)
  }
  return points
}

function readTable({ headers = [], rows = [] }: SlideSpec['table'] = {}): Table | undefined {
  const all = headers.length > 0 ? [headers, ...rows] : rows
  const columns = Math.max(0, ...all.map((row) => row.length))
  // A table without cells counts as absent, for the choice of layout as well as for drawing.
  if (columns === 0) return undefined
  // Fills all rows up to the longest: rows of 2, 3 and 0 cells become three rows of 3. The drawing
  // code reads cells by column and depends on this.
  return {
    rows: all.map((row) => Array.from({ length: columns }, (_, column) => row[column] ?? '')),
    hasHeader: headers.length > 0,
  }
}

function isGiven(spec: SlideSpec, field: 'subtitle' | 'content' | 'paragraphs' | 'table' | 'image'): boolean {
  // Asks `readTable`, so a table such as `{ rows: [[]] }` isn't taken as given.
  return field === 'table' ? readTable(spec.table) !== undefined : Boolean(spec[field]?.length)
}

function hasContent({ title, subtitle, points, paragraphs, table, picture }: Slide): boolean {
  // Text of only spaces doesn't count as content, but a table does even if its cells are empty.
  return Boolean(table ?? picture) || [title, subtitle, ...points, ...paragraphs].some((text) => text.trim())
}
