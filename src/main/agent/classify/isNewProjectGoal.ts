/**
 * Tells by wording alone whether a goal asks for a project made from nothing. The fragments are
 * joined into three patterns: the first must match, while a reference to something made earlier or
 * to existing code rules the goal out.
 */
const project = '(?:项目|工程|小程序|应用|程序|网站|系统|平台|工具|app)'
const making = '(?:创建|新建|搭建|初始化|生成|建立|构建|开发|写|做|搞|建)'
const changing = `(?:${making}|添加|增加|新增|加|修改|改|实现|优化|重构|扩展|接入|修复|完善)`
const code = `(?:${project}|代码|仓库|文件夹|目录)`

const asksForNew = new RegExp(
  `(?:创建|新建|搭建|初始化|从零|从头|写一?个|做一?个|开发一?个|搞一?个|生成|建立一个|建一个|构建一个).{0,30}${project}`,
  'is',
)
const namesOneJustMade = new RegExp(
  `(?:刚|最近|上次|之前|已).{0,8}${making}过?的?\\s*(?:这个|那个)?\\s*${project}`,
  'is',
)
const buildsOnExisting = new RegExp(
  `(?:在|基于|参照|仿照|给|为|针对|借助|沿用).{0,15}(?:本项目|(?:现有|已有|这个|那个|当前|原).{0,8}${code}).{0,10}${changing}`,
  'is',
)

/** Whether a goal wants a project made from nothing. */
export function isNewProjectGoal(goal: string): boolean {
  const text = goal.trim()
  return asksForNew.test(text) && !namesOneJustMade.test(text) && !buildsOnExisting.test(text)
}
