import { textWidth } from '../text/textWidth'
import { getDocTypeStandard } from './docSubTypes'
import type { DocxSection } from './section'

/** What a kind of document brings along beside its text. */
export interface DocumentForm {
  isEnglish: boolean
  /** A title page and a table of contents; then the chapters are numbered too. */
  hasContents: boolean
}

const plainKinds =
  /^(?:contract|newsletter|speech|meeting-minutes|slides|letter|resume|creative|ad-copy|list)$/
const plainTitles =
  /简历|履历|合同|协议|通知|通告|公告|[函信]$|纪要|证明|申请|声明|承诺|请假|邀请|感谢|讲稿|致辞|清单|r[ée]sum[ée]|curriculum vitae|\bcv\b|\bletter\b|\bnotice\b|\bminutes\b|\bmemo\b|\bagreement\b|\bcontract\b/i

/** A report of so many pages is read from its contents. */
const longReport = 4

export function documentForm({
  title,
  docSubType = 'general',
  sections,
}: {
  title: string
  docSubType?: string
  sections: DocxSection[]
}): DocumentForm {
  const isPlain = plainKinds.test(docSubType) || (docSubType === 'general' && plainTitles.test(title))
  const hasHeadings = sections.some(({ type }) => type === 'heading')
  const leastPages = docSubType === 'thesis' ? 0 : getDocTypeStandard(docSubType).requireToc ? 1 : longReport
  return {
    isEnglish: isEnglish(sections.map(textOf).join('\n') || title),
    hasContents: hasHeadings && !isPlain && pagesOf(sections) > leastPages,
  }
}

/** Names and terms in another script don't make another language. */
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

/** About how many pages the text fills. */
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
