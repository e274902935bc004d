/*
 * Builds a complete web page as one string, with its styles inline, from the same blocks and
 * format as the Word document. Each block becomes an element in main, and its runs become inline
 * markup through runsHtml. Footnotes are gathered from all blocks in a second pass and listed at
 * the end. Text and attribute values are escaped where they are inserted, while formulas are
 * inserted as the MathML they already contain.
 */
import type { InlineRun } from '../text/textMarks'
import { runsIn } from './structure/blockRuns'
import type { Block, ListItem, TableBlock } from './structure/toBlocks'
import { labelsOf } from './labels'
import type { ColumnAlignment } from './section'
import type { WordDocument } from './file/packWordFile'

/**
 * The class names are tied to the code below: caption, formula, reference, address and signature
 * are paragraph roles, plain marks footnotes, marked is for list items with their own mark, and
 * english is set on main. With pre-line, line feeds in the text show as line breaks, so no br
 * elements are written. The child selectors limit the first-line indent to paragraphs directly in
 * main, which spares those in the header.
 */
const styles = `
* { margin: 0; padding: 0; box-sizing: border-box; }
body { max-width: 880px; margin: 0 auto; padding: 48px 56px; background: #fff; color: #24292e; line-height: 1.8;
  font-family: -apple-system, "PingFang SC", "Microsoft YaHei", "Noto Sans CJK SC", sans-serif; font-size: 15px;
  overflow-wrap: break-word; }
header { text-align: center; padding-bottom: 20px; margin-bottom: 28px; border-bottom: 2px solid #e1e4e8; }
header p { color: #666; font-size: 13px; margin-top: 8px; }
h1, h2, h3, h4, h5, h6 { color: #1b3a5c; line-height: 1.5; margin: 1.4em 0 0.6em; }
h1 { font-size: 24px; } h2 { font-size: 20px; } h3 { font-size: 17px; }
h4 { font-size: 15px; } h5 { font-size: 14px; } h6 { font-size: 13px; }
main h1, main h2 { padding-bottom: 6px; border-bottom: 1px solid #e1e4e8; }
header h1 { margin: 0; }
p, li, td, th, blockquote { white-space: pre-line; }
main > p { text-align: justify; text-indent: 2em; line-height: 1.85; margin: 0.4em 0; }
main.english > p, main > p:is(.plain, .reference, .address) { text-align: left; text-indent: 0; }
main > p:is(.caption, .formula) { text-align: center; text-indent: 0; }
main > p.caption { font-weight: bold; font-size: 14px; }
main > p.signature { text-align: right; text-indent: 0; }
sup, sub { line-height: 1; }
math { font-family: "Cambria Math", "STIX Two Math", "Latin Modern Math", math; font-size: 1.1em; text-indent: 0; }
.formula math { display: block math; }
ul { margin: 0.6em 0; padding-left: 2em; list-style: disc; }
li.marked { list-style: none; }
.table { overflow-x: auto; margin: 1em 0; }
table { width: 100%; border-collapse: collapse; }
th, td { border: 1px solid #d0d7de; padding: 8px 12px; }
th { background: #dce6f0; text-align: center; font-weight: bold; }
tbody tr { background: #fff; }
tbody tr:nth-child(even) { background: #f8f9fb; }
code, pre { font-family: "JetBrains Mono", Consolas, Menlo, monospace; font-size: 13px; background: #f6f8fa; }
code { padding: 2px 5px; border-radius: 4px; }
pre { padding: 14px 16px; margin: 1em 0; border-radius: 6px; overflow-x: auto; line-height: 1.6; }
blockquote { margin: 1em 0; padding: 6px 16px; border-left: 4px solid #4a90d9; color: #555; background: #f8f9fb; }
figure { margin: 1em 0; text-align: center; }
img { max-width: 100%; }
figcaption { color: #666; font-size: 13px; }
hr { margin: 1.6em 0; border: 0; border-top: 1px solid #e1e4e8; }
a { color: #4a90d9; }
@media print { body { padding: 0; } }
@media (max-width: 640px) { body { padding: 24px 18px; } }
`

/** Returns a complete web page that looks like the Word document. */
export function generateHtml({
  title,
  showsTitle,
  author,
  blocks,
  format,
}: Pick<WordDocument, 'title' | 'showsTitle' | 'author' | 'blocks' | 'format'>): string {
  // Chinese text takes a full-width colon, which needs no space after it.
  const colon = format.isEnglish ? ': ' : '：'
  const by = author ? `\n<p>${labelsOf(format.isEnglish).author}${colon}${escapeText(author)}</p>` : ''
  const header = `<header>\n<h1>${escapeText(title)}</h1>${by}\n</header>\n`
  // The title is always in the head, even if showsTitle leaves it out of the page itself.
  return `<!DOCTYPE html>
<html lang="${format.isEnglish ? 'en' : 'zh-CN'}">
<head>
<meta charset="UTF-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>${escapeText(title)}</title>
<style>${styles}</style>
</head>
<body>
${showsTitle ? header : ''}<main${format.isEnglish ? ' class="english"' : ''}>
${blocks.map(blockHtml).filter(Boolean).join('\n')}
${notesHtml(blocks)}</main>
</body>
</html>`
}

/** Returns the footnotes as a list at the end of the page. */
function notesHtml(blocks: Block[]): string {
  // Keyed by the mark, so that a mark used repeatedly is listed once, at its first place and with
  // its last note. The run itself shows only the mark in the text.
  const notes = new Map<string, string>()
  for (const { text, note } of blocks.flatMap(runsIn)) if (note) notes.set(text, note)
  if (notes.size === 0) return ''
  const lines = Array.from(notes, ([mark, note]) => `<p class="plain">${escapeText(`${mark} ${note}`)}</p>`)
  return `<hr>\n${lines.join('\n')}\n`
}

/**
 * Writes a block as one element. The cases cover each block type, so there is no default.
 */
function blockHtml(block: Block): string {
  switch (block.type) {
    case 'heading':
      return `<h${block.level}>${runsHtml(block.runs)}</h${block.level}>`
    case 'paragraph': {
      const content = runsHtml(block.runs)
      // The role becomes the class unchanged, so a new role needs a rule in the styles to look
      // different from a usual paragraph.
      const role = block.role ? ` class="${block.role}"` : ''
      return block.link
        ? `<p${role}><a href="${escapeAttribute(block.link)}">${content}</a></p>`
        : `<p${role}>${content}</p>`
    }
    case 'list':
      return `<ul>\n${block.items.map(itemHtml).join('\n')}\n</ul>`
    case 'table':
      return `<div class="table"><table>\n${tableHtml(block)}\n</table></div>`
    case 'code':
      return `<pre>${escapeText(block.code)}</pre>`
    case 'image':
      return imageHtml(block)
    case 'quote':
      return `<blockquote>${runsHtml(block.runs)}</blockquote>`
    case 'divider':
      return '<hr>'
  }
}

/**
 * All items are in one flat list, and depth is shown only by a margin of 2em for each level, so an
 * item at depth 2 moves by 4em. A mark is written as text, and its class removes the bullet.
 */
function itemHtml({ depth, mark, runs }: ListItem): string {
  const indent = depth > 0 ? ` style="margin-left: ${depth * 2}em"` : ''
  return mark
    ? `<li class="marked"${indent}>${escapeText(mark)} ${runsHtml(runs)}</li>`
    : `<li${indent}>${runsHtml(runs)}</li>`
}

function tableHtml({ header, rows, alignment }: TableBlock): string {
  const headerCells = header.map((runs) => `<th>${runsHtml(runs)}</th>`)
  // The alignment is looked up by column. A column without one passes undefined, for which
  // cellHtml falls back to left.
  const bodyRows = rows.map((cells) => cells.map((runs, column) => cellHtml(runs, alignment[column])))
  // Either part can be missing: a table without a header gets no thead, and one without rows no
  // tbody.
  const parts = []
  if (headerCells.length > 0) parts.push(`<thead><tr>${headerCells.join('')}</tr></thead>`)
  if (rows.length > 0)
    parts.push(`<tbody>\n${bodyRows.map((cells) => `<tr>${cells.join('')}</tr>`).join('\n')}\n</tbody>`)
  return parts.join('\n')
}

function cellHtml(runs: InlineRun[], alignment: ColumnAlignment = 'left'): string {
  // Left needs no style, as it is the browser's default for td.
  const style = alignment !== 'left' ? ` style="text-align: ${alignment}"` : ''
  return `<td${style}>${runsHtml(runs)}</td>`
}

function imageHtml({ source, caption, width }: Extract<Block, { type: 'image' }>): string {
  // An empty caption gives no figcaption, and the image gets a general alternative text instead.
  // The width is written only if it is set and not zero.
  const below = caption && `<figcaption>${escapeText(caption)}</figcaption>`
  return `<figure><img src="${escapeAttribute(source)}" alt="${escapeAttribute(caption || '图片')}"${width ? ` width="${width}"` : ''}>${below}</figure>`
}

/**
 * Writes runs as inline markup. A formula comes first and is returned unescaped, so mathMl must
 * hold finished markup. A link is written around a copy of its run without the link, which ends
 * the recursion after one step.
 */
function runsHtml(runs: InlineRun[]): string {
  return runs
    .map(({ text, bold, italic, code, superscript, subscript, mathMl, link, image }): string => {
      if (mathMl) return mathMl
      if (link)
        return `<a href="${escapeAttribute(link)}">${runsHtml([{ text, bold, italic, code, image }])}</a>`
      if (image) return `<img src="${escapeAttribute(image)}" alt="${escapeAttribute(text)}">`
      // The text is escaped before any tag is put around it, or the tags would be escaped too.
      // Later marks enclose earlier ones: bold code in italics becomes em around strong around
      // code.
      let html = escapeText(text)
      if (code) html = `<code>${html}</code>`
      if (superscript) html = `<sup>${html}</sup>`
      if (subscript) html = `<sub>${html}</sub>`
      if (bold) html = `<strong>${html}</strong>`
      return italic ? `<em>${html}</em>` : html
    })
    .join('')
}

function escapeText(text: string): string {
  return text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;')
}

/**
 * Quotation marks are escaped as well, because they would end the attribute. Single quotes stay,
 * so the attributes have to be written in double quotes.
 */
function escapeAttribute(text: string): string {
  return escapeText(text).replaceAll('"', '&quot;')
}
