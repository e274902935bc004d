import { isKept } from '../../../shared/goals/onlyAsks'

const writes = '(?:写|编|拟|起草|作|来)[^，。！？\\n]{0,30}'
const words = new RegExp(
  `${writes}(?:文章|文案|作文|周报|日报|月报|年报|总结|报告|方案|计划|提纲|大纲|教程|攻略|稿|邮件|信|介绍|简介|台词|标题|标语)`,
)
const code = new RegExp(`${writes}(?:函数|代码|正则|SQL|语句|示例|例子|算法|公式)`, 'i')

/** Whether a goal wants a text that may stand in the answer itself, and the answer holds it. */
export function isWantedText(goal: string, answer: string): boolean {
  return words.test(goal) && !isKept(goal) && answer.trim().length >= 10
}

/** The same for code: in a project it is rather wanted in a file, and a model is asked once. */
export function isWantedCode(goal: string, answer: string): boolean {
  return code.test(goal) && !isKept(goal) && answer.includes('```')
}
