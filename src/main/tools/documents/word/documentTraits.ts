import { textWidth } from '../text/textWidth'
import { getDocTypeStandard } from './docSubTypes'
import type { DocxSection } from './section'

/** Properties of a document that follow from its type and length. */
export interface DocumentTraits {
  isEnglish: boolean
  /** Whether the document has a title page and a table of contents. Then its chapters are numbered. */
  hasContents: boolean
}

const typesWithoutContents =
  /^(?:contract|newsletter|speech|meeting-minutes|slides|letter|resume|creative|ad-copy|list)$/
const titlesWithoutContents =
  /简历|履历|合同|协议|通知|通告|公告|[函信]$|纪要|证明|申请|声明|承诺|请假|邀请|感谢|讲稿|致辞|清单|r[ée]sum[ée]|curriculum vitae|\bcv\b|\bletter\b|\bnotice\b|\bminutes\b|\bmemo\b|\bagreement\b|\bcontract\b/i

/** Reports with more pages than this get a table of contents. */
const maxPagesWithoutContents = 4

export function documentTraits({
  title,
  docSubType = 'general',
  sections,
}: {
  title: string
  docSubType?: string
  sections: DocxSection[]
}): DocumentTraits {
  const isPlain =
    typesWithoutContents.test(docSubType) || (docSubType === 'general' && titlesWithoutContents.test(title))
  const hasHeadings = sections.some(({ type }) => type === 'heading')
  const leastPages =
    docSubType === 'thesis' ? 0 : getDocTypeStandard(docSubType).requireToc ? 1 : maxPagesWithoutContents
  return {
    isEnglish: isEnglish(sections.map(textOf).join('\n') || title),
    hasContents: hasHeadings && !isPlain && pagesOf(sections) > leastPages,
  }
}

/** Whether the text is English. A few Chinese names or terms are allowed. */
function isEnglish(text: string): boolean {
  const chinese = text.match(/[\u4e00-\u9fff]/g)?.length ?? 0
  const words = text.match(/[A-Za-z]{2,}/g)?.length ?? 0
  return words > 10 * chinese && words > 3
}

function textOf({ text = '', items = [], headers = [], rows = [], runs = [] }: DocxSection): string {
  return [text, ...runs.map((run) => run.text), ...items, ...headers, ...rows.flat()].join('\n')
}

const charactersInLine = 36
const linesOnPage = 28

/** Estimates how many pages the text fills. */
function pagesOf(sections: DocxSection[]): number {
  const lines = (text: string) => Math.max(1, Math.ceil(textWidth(text) / charactersInLine))
  const heightOf = (section: DocxSection): number => {
    const { type, text = '', items = [], rows = [] } = section
    if (type === 'image') return 12
    if (type === 'heading') return 2
    if (type === 'table') return 2 + rows.reduce((sum, row) => sum + lines(row.join('')), 0) * 1.2
    return [text, ...items].flatMap((part) => part.split('\n')).reduce((sum, line) => sum + lines(line), 0)
  }
  return sections.reduce((sum, section) => sum + heightOf(section), 0) / linesOnPage
}
