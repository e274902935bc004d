/*
 * Writes a deck as Markdown from the slide specs, so a slide's content and subtitle appear even if
 * its layout can't show them. Each slide ends with a rule.
 */
import type { DeckContent, SlideSpec } from './prepareDeck'

/** Returns the slides that the model gave as Markdown. */
export function deckMarkdown({ title, author, slides }: Omit<DeckContent, 'theme'>): string {
  return [
    `# ${title}`,
    ...(author ? ['', `**作者**: ${author}`, ''] : []),
    '',
    `共 ${slides.length} 张幻灯片`,
    '',
    '---',
    '',
    ...slides.flatMap((slide, index) => slideLines(slide, index + 1)),
  ].join('\n')
}

/**
 * Each optional block brings its own blank line before it, so an absent field leaves no gap.
 */
function slideLines(slide: SlideSpec, number: number): string[] {
  const { title, type, subtitle, content = [], paragraphs = [], notes } = slide
  const table = tableLines(slide)
  return [
    `## 幻灯片 ${number}: ${title || '(无标题)'}`,
    ...(type ? [`*布局: ${type}*`] : []),
    ...(subtitle ? [`*${subtitle}*`] : []),
    ...(content.length > 0 ? ['', ...content.map((point) => `- ${point}`)] : []),
    ...(paragraphs.length > 0 ? ['', ...paragraphs] : []),
    ...(table.length > 0 ? ['', ...table] : []),
    ...(notes ? ['', `> 演讲备注: ${notes}`] : []),
    '',
    '---',
    '',
  ]
}

function tableLines({ table: { headers = [], rows = [] } = {} }: SlideSpec): string[] {
  const all = headers.length > 0 ? [headers, ...rows] : rows
  // Short rows are filled up to the longest one: headers `a`, `b` above a row of three cells give
  // `| a | b |  |`.
  const columns = Math.max(0, ...all.map((row) => row.length))
  return all.map(
    (row) => `| ${Array.from({ length: columns }, (_, column) => row[column] ?? '').join(' | ')} |`,
  )
}
