const label = /(?:文件夹|目录|工程|项目)\s*(?:名称|名字|名)\s*[:：]?\s*([A-Za-z0-9][A-Za-z0-9_.-]{0,59})/
const quoted = /[「『"']([^「」"']{1,40})[」』"']/
const created =
  /(?:新建|创建|生成|初始化|开发|搭建|写|做|制作|设计)\s*(?:一个|个|款|一下)?\s*([\u4e00-\u9fa5A-Za-z0-9_-]{1,30})(?:项目|工程|应用|程序|网站|小程序|工具|服务)/
const named = /(?<![A-Za-z0-9_-])([A-Za-z0-9][A-Za-z0-9_-]{1,29})(?:项目|工程|应用|程序|网站|小程序)/

/** The name that a goal gives to its project; empty when it gives none. */
export function nameInGoal(goal: string): string {
  for (const pattern of [label, quoted, created, named]) {
    const name = pattern.exec(goal)?.[1]?.trim()
    if (name) return name
  }
  return ''
}
