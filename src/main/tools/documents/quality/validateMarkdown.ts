import { splitFences } from '../../../../shared/text/splitFences'
import { getDocTypeStandard } from '../word/docSubTypes'
import { Findings, type FormatIssue } from './findings'

/** Checks a document's text against the standard of its type, such as required sections. */
export function validateMarkdown(markdown: string, subType?: string): FormatIssue[] {
  if (!markdown) return []
  const text = withoutCode(markdown)
  const standard = getDocTypeStandard(subType)
  const findings = new Findings()
  const lines = text.split('\n')
  checkHeadings(lines, standard.strictHeadingLevel, findings)
  checkSections(text, standard, findings)
  const body = lines.filter((line) => line.trim() && !/^#{1,6}\s|^\s*[-*●]\s/.test(line))
  if (standard.requireToc && standard.strictHeadingLevel) checkAcademicStyle(text, lines, body, findings)
  const unspaced = text.match(/[\u4e00-\u9fff][a-z]/gi)?.length ?? 0
  if (unspaced > 20) findings.add('minor', `检测到 ${unspaced} 处中英文之间可能缺少空格（阈值 >20）`)
  if (isOnlyHeadings(markdown.split('\n')))
    findings.add('critical', '文档正文字数过少，可能仅有标题而无实质内容')
  return findings.issues
}

/** Whether a text consists of headings only. A single sentence, a list or a diagram counts as content. */
function isOnlyHeadings(lines: string[]): boolean {
  const rest = lines.filter((line) => line.trim() && !/^#{1,6}\s/.test(line))
  return lines.some((line) => line.startsWith('#')) && rest.length < 3 && rest.join('').length < 20
}

/** Empties the lines of code blocks, because a `#` comment there isn't a heading. Line numbers stay the same. */
const withoutCode = (markdown: string): string =>
  splitFences(markdown)
    .map(({ kind, text }) => (kind === 'code' ? text.replace(/.+/g, '') : text))
    .join('')

function checkHeadings(lines: string[], isStrict: boolean, findings: Findings): void {
  const headings = lines.flatMap((line, index) => {
    const [, marks, title] = /^(#{1,6})\s+(\S.*)$/.exec(line) ?? []
    return marks && title ? [{ line: index + 1, level: marks.length, title: title.trim() }] : []
  })
  const largestStep = isStrict ? 1 : 2
  for (const [index, { line, level, title }] of headings.entries()) {
    const before = headings[index - 1]?.level ?? level
    if (level - before > largestStep)
      findings.add(
        'major',
        `第 ${line} 行标题层级从 ${before} 级跳到 ${level} 级（"${title.slice(0, 30)}"），应逐级递进`,
      )
  }
  const known = new Set<string>()
  for (const { level, title } of headings) {
    const plain = title.replace(/\s/g, '')
    if (level === 1 && known.has(plain)) findings.add('major', `重复的一级标题："${title.slice(0, 50)}"`)
    if (level === 1) known.add(plain)
  }
}

function checkSections(
  text: string,
  standard: ReturnType<typeof getDocTypeStandard>,
  findings: Findings,
): void {
  const { label, requiredSections: required, recommendedSections: recommended } = standard
  const written = text.toLowerCase()
  const missingOf = (names: string[]) => names.filter((name) => !written.includes(name.toLowerCase()))
  const missing = missingOf(required)
  const names = missing.join('、')
  if (required.length > 0 && 1 - missing.length / required.length < 0.6)
    findings.add('major', `${label}缺少关键章节: ${names}`)
  else if (missing.length > 0 && missing.length <= 2) findings.add('minor', `${label}建议补充章节: ${names}`)
  const unwritten = missingOf(recommended)
  if (unwritten.length > 0 && unwritten.length >= recommended.length / 2)
    findings.add('minor', `${label}可考虑添加章节: ${unwritten.join('、')}`)
}

const transitions = '首先 其次 再次 然后 最后 接着 接下来 第一步 第二步 第三步'.split(' ')
const placeholders = '待补充 待填写 待完善 TBD TODO [参考] [待填] XX数据 XX% XX年'.split(' ')
const countOf = (text: string, word: string) => text.split(word).length - 1

function checkAcademicStyle(text: string, lines: string[], body: string[], findings: Findings): void {
  const counted = (words: string[], name: (word: string) => string = (word) => word) =>
    words.flatMap((word) => {
      const count = countOf(text, word)
      return count > 0 ? [`${name(word)}(×${count})`] : []
    })
  const found = counted(transitions)
  if (found.length >= 3) {
    const isMajor = found.length >= 5
    const advice = isMajor ? '请用逻辑递进（因此、然而、相比之下、进一步地）替代' : '建议用逻辑递进替代'
    const detail = `检测到流水账式过渡词: ${found.join('、')}，${advice}`
    findings.add(isMajor ? 'major' : 'minor', detail)
  }
  checkParagraphCounts(lines, findings)
  checkParagraphLengths(
    body.filter((line) => !/^(?:\||!\[)/.test(line)), // without tables and pictures
    findings,
  )
  const left = counted(placeholders, (word) => `"${word}"`)
  if (left.length > 0)
    findings.add('major', `检测到占位符: ${left.join('、')}，所有数据和引用应给出具体内容，不得使用占位标记`)
}

const partsWithoutText = /摘要|关键词|abstract|keywords|目录|参考文献|致谢|附录/

function checkParagraphCounts(lines: string[], findings: Findings): void {
  const parts: { title: string; level: number; paragraphs: number }[] = []
  for (const line of lines) {
    const [, marks, title] = /^(#{1,3})\s+(.*)$/.exec(line) ?? []
    if (marks && title !== undefined) parts.push({ title: title.trim(), level: marks.length, paragraphs: 0 })
    else if (parts.length > 0 && line.trim() && !/^(?:[-*●•]|\d+[.)、])\s/.test(line.trim()))
      parts.at(-1)!.paragraphs++
  }
  const isChapter = (index: number) => (parts[index + 1]?.level ?? 0) > parts[index]!.level
  const short = parts
    .filter(({ paragraphs }, index) => paragraphs < 3 && !(paragraphs === 0 && isChapter(index)))
    .filter(({ title }) => !partsWithoutText.test(title.toLowerCase()))
    .map(({ title, paragraphs }) => `"${title.slice(0, 20)}"(${paragraphs}段)`)
  const names = short.join('、')
  if (short.length >= 3)
    findings.add('major', `以下章节段落数不足（<3段）: ${names}，每个子章节应至少写 3-5 段`)
  else if (short.length > 0) findings.add('minor', `以下章节段落数偏少（<3段）: ${names}，建议扩充`)
}

function checkParagraphLengths(body: string[], findings: Findings): void {
  const total = body.length || 1
  const short = body.filter((line) => line.length < 150).length
  const long = body.filter((line) => line.length > 300).length
  const percent = (count: number) => `${Math.round((count / total) * 100)}%`
  const few = `${short}/${body.length} 段不足 150 字(${percent(short)})`
  if (short / total > 0.5) findings.add('major', `${few}，学术段落建议每段 150-300 字`)
  else if (short / total > 0.3) findings.add('minor', `${few}，建议扩充`)
  if (long / total > 0.3)
    findings.add('minor', `${long}/${body.length} 段超过 300 字(${percent(long)})，建议拆分长段`)
}
