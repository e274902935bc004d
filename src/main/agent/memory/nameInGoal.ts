const making = '新建|创建|生成|初始化|开发|搭建|制作|设计'
const project = '项目|工程|应用|程序|网站|小程序'
const inQuotes = `[「『"']([^「」"']{1,40})[」』"']`

/** The first that fits gives the name. A quotation alone may be a text that is to be changed. */
const patterns = [
  '(?:文件夹|目录|工程|项目)\\s*(?:名称|名字|名)\\s*[:：]?\\s*([A-Za-z0-9][A-Za-z0-9_.-]{0,59})',
  `(?:${making}|写|做)\\s*(?:一个|个|款|一下)[^「『"'，。；\\n]{0,10}${inQuotes}`,
  `(?:${making}|打开|运行|启动|完善|名为|叫做?)\\s*${inQuotes}`,
  `${inQuotes}\\s*(?:这个|那个)?(?:${project})`,
  `(?:${making}|写|做)\\s*(?:一个|个|款|一下)?\\s*([\\u4e00-\\u9fa5\\w-]{1,30})(?:${project}|工具|服务)`,
  `(?<![\\w-])([A-Za-z0-9][\\w-]{1,29})(?:${project})`,
].map((pattern) => new RegExp(pattern))

/** The name that a goal gives to its project; empty when it gives none. */
export function nameInGoal(goal: string): string {
  for (const pattern of patterns) {
    const name = pattern.exec(goal)?.[1]?.trim()
    if (name) return name
  }
  return ''
}
