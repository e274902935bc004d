import type { SkillCategory } from '../../../shared/hostApi/skills'

/** The categories with their keywords. The first category with a match is used. */
const CATEGORIES: [SkillCategory, string][] = [
  [
    '文档处理',
    'ppt presentation slides 演示 幻灯片 docx word markdown pdf document xlsx excel spreadsheet 表格 报表',
  ],
  ['开发工具', 'code debug program 开发 编程 git github api backend frontend typescript javascript'],
  ['浏览器自动化', 'browser playwright puppeteer selenium scrape'],
  ['数据分析', 'data analys stock 统计 分析 chart visualization'],
  ['多媒体', 'image video audio music media photo 图片 视频 音频'],
  [
    '效率工具',
    'calendar email mail search reminder automation workflow copywriting chat message slack discord im 通讯 消息',
  ],
]

const TAGS: [string, string][] = [
  ['PPT', 'ppt slide 演示'],
  ['Word', 'docx word 文档'],
  ['Excel', 'xlsx excel 表格'],
  ['PDF', 'pdf'],
  ['Markdown', 'markdown md'],
  ['代码', 'code debug 编程'],
  ['Git', 'git github'],
  ['浏览器', 'browser web scrape'],
  ['搜索', 'search 搜索'],
  ['股票', 'stock 股票 股市'],
  ['数据分析', 'data analys 分析'],
  ['图片', 'image 图片'],
  ['视频', 'video 视频'],
  ['音频', 'audio music 音频 音乐'],
  ['邮件', 'email mail 邮件'],
  ['日历', 'calendar 日历'],
  ['AI', 'ai llm gpt openai'],
]

const MAX_TAGS = 5

/** Returns the category and tags of a skill, based on keywords in its slug and description. */
export function categorizeSkill(
  slug: string,
  description: string,
): { category: SkillCategory; tags: string[] } {
  const text = `${slug} ${description}`.toLowerCase()
  const hasKeyword = ([, words]: [string, string]) =>
    words.split(' ').some((word) => containsWord(text, word))
  return {
    category: CATEGORIES.find(hasKeyword)?.[0] ?? '开发工具',
    tags: TAGS.filter(hasKeyword)
      .slice(0, MAX_TAGS)
      .map(([tag]) => tag),
  }
}

/** Whether a text contains a keyword. Short ones have to be whole words, because "ai" also occurs in "email". */
function containsWord(text: string, word: string): boolean {
  if (!/^[a-z]+$/.test(word)) return text.includes(word)
  return new RegExp(`(?<![a-z])${word}${word.length > 3 ? '' : 's?(?![a-z])'}`).test(text)
}
