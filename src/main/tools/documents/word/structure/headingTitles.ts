import { readHeadingNumber } from './readHeadingNumber'

const backMatter = new Set([
  '参考文献',
  'reference',
  'references',
  'bibliography',
  '致谢',
  '致谢辞',
  '鸣谢',
  'acknowledgement',
  'acknowledgements',
  '附录',
  'appendix',
  '声明',
  'declaration',
  '作者简介',
])
const references = new Set(['参考文献', 'reference', 'references', 'bibliography'])
const frontMatter = new Set(['摘要', 'abstract', '目录', '关键词', 'keywords', '符号说明', '术语表'])

/** Matches an appendix with a number, such as "附录A 调查问卷". */
const appendix = /^(?:附录|appendix)\s*(?:[a-z]|\d{1,2}|[一二三四五六七八九十])(?![a-z\d])/

export const isReferencesTitle = (title: string) => references.has(asKey(title))
export const isFrontMatterTitle = (title: string) => frontMatter.has(asKey(title))
export const isBackMatterTitle = (title: string) =>
  backMatter.has(asKey(title)) || appendix.test(title.toLowerCase())
export const isAbstractTitle = (title: string) => ['摘要', 'abstract'].includes(asKey(title))
export const isKeywordsTitle = (title: string) => ['关键词', 'keywords'].includes(asKey(title))

/** Returns a heading without its chapter number, to compare it with known titles. */
export function plainTitle(heading: string): string {
  return readHeadingNumber(heading)?.title ?? heading.trim()
}

/** Normalizes a title. Short ones are often written with spaces: "摘 要". */
function asKey(title: string): string {
  return title.replace(/(?<=[\u4e00-\u9fff])\s+(?=[\u4e00-\u9fff])/g, '').toLowerCase()
}
