/** No version number and no library ("Node.js") is a file. */
const notFile = String.raw`(?!(?:node|vue|react|next|nuxt|three|express|d3|chart)\.js\b)`
const ending = String.raw`\.(?:[cm]?[jt]sx?|vue|svelte|s?css|less|html?|json|ya?ml|toml|md|txt|csv|xml|py|go|rs|java|kt|swift|rb|php|cs|c|cpp|h|sh|sql|svg|png|jpe?g|pdf|docx|xlsx|pptx)(?![\w/-]|\.\w)`
/** Names in Chinese are told from the sentence around them only by a mark or a blank before them. */
const name = String.raw`(?:(?<![\w.@/\\-])${notFile}[\w@./\\-]*[\w)\]-]|(?<=[\s"'“「《\x60*：:])[\p{Script=Han}\w-]+)${ending}`
const mark = String.raw`[\s\x60"'“”「」《》*]*`
const between = `${mark}(?:、|和|与|以及|及|and\\b)${mark}`
const list = new RegExp(`(${name}(?:${between}${name})*)`, 'giu')
/** "登录页（Login.vue）已创建" */
const inBrackets = new RegExp(`[（(](${mark}${name}${mark})[）)]`, 'giu')
const betweenNames = new RegExp(between, 'i')

const deed =
  '(?:创建|新建|新增|添加|写入|写|生成|保存|更新|修改|重写|改写|改|修复|替换|调整|重构|优化|删除|移除|运行|执行|跑)'
const englishDeed =
  '\\b(?:created|wrote|written|saved|updated|modified|changed|fixed|added|deleted|refactored|ran)\\b'
const deedBefore = new RegExp(
  `(?:${deed}|${englishDeed})(?:完成|成功|好|了|过|到|至|为|一个|新的?|文件|脚本|文档|组件|页面|测试|the\\b|file\\b|a\\b|new\\b|[:：\\s\`"'“「《*])*$`,
  'i',
)
const deedBehind = new RegExp(
  `^[\\s\`"'”」》*:：]*(?:(?:的内容|中的|里的|的)[^，]{0,12}?)?(?:文件|脚本|也|都|均|已经?|刚刚?|现在|全部|成功|被|has\\b|have\\b|been\\b|was\\b|were\\b|is\\b|now\\b|\\s)*(?:${deed}|${englishDeed})`,
  'i',
)
const isOver = new RegExp(`已|刚|(?<!为)了|好|完成|成功|${englishDeed}`, 'i')
/** What is denied, offered, planned or explained is no deed. */
const isOther =
  /未|没|不|无需|无法|无须|失败|如果|若|假如|需要|可以|可在|即可|就能|是否|要不要|会(?!议|话|员)|将要|即将|请|建议|准备|打算|计划|应该|应当|(?<![同实及])时(?!间)|再|之后|\b(?:not|no|never|un\w+ed|if|can|could|will|should|would|to|please|failed)\b/i
const listsFiles = new RegExp(`(?:${deed}|${englishDeed}).*(?:文件|files?)[^，。]{0,6}[:：]\\s*$`, 'i')
const item = /^\s*(?:[-*•+]|\d+[.、)）])\s+/

/** The files that an answer says it has changed, made, deleted or run: each name stands right beside the deed. */
export function extractDeclaredFilePaths(answer: string): string[] {
  const found = new Set<string>()
  /** Items of a list mean what the line above them says. */
  let areItemsOver = false
  let areItemsFiles = false
  for (const line of answer.replace(/```[^]*?(?:```|$)/g, '').split('\n')) {
    const isItem = item.test(line)
    if (!isItem && line.trim()) {
      areItemsOver = tellsOfDeeds(line)
      areItemsFiles = areItemsOver && listsFiles.test(line.slice(-100))
    }
    let wasOver = isItem && areItemsOver
    for (const clause of line
      .slice(0, 2000)
      .replace(inBrackets, ' $1 ')
      .split(/[，。；！？!?;（）]|,\s|\.\s/)) {
      const isNow =
        isOver.test(clause) || (wasOver && /^\s*(?:[-*•+]|\d|并|且|也|还|又|同时|另|保存|写入)/.test(clause))
      if (isNow && !isOther.test(clause))
        for (const name of namesBesideDeed(clause, isItem && areItemsFiles)) found.add(name)
      wasOver = isNow
    }
  }
  return [...found]
}

function tellsOfDeeds(line: string): boolean {
  return (
    /已|了|完成|改动|变更|(?:修改|新增|创建|新建)的?文件|changes|changed|created/i.test(line) &&
    !isOther.test(line)
  )
}

function namesBesideDeed(clause: string, isListed: boolean): string[] {
  const parts = clause.split(list)
  return parts.flatMap((part, at) => {
    if (at % 2 === 0) return []
    const [before = '', after = ''] = [parts[at - 1], parts[at + 1]]
    const isFirst = isListed && at === 1 && /^\s*(?:[-*•+]|\d+[.、)）])[\s\x60*]*$/.test(before)
    const isClaim = isFirst || deedBefore.test(before) || deedBehind.test(after)
    return isClaim ? part.split(betweenNames).map((name) => name.replace(/^\.\//, '')) : []
  })
}
