import { replaceForbidden } from '../../../shared/text/fileName'

const quantity = '(?:一个|一份|一篇|一下|个|一)'
const verbs = '写|做|生成|创建|设计|画|输出|导出'

/** What a request sentence holds beside its subject, in the order in which it is taken away. */
const phrases = [
  new RegExp(`^(?:帮我|请|我要|我需要|给我)\\s*(?:${verbs}|出)?\\s*${quantity}?\\s*`),
  new RegExp(`^(?:(?:${verbs})\\s*${quantity}?|出\\s*${quantity})\\s*`), // "出差报告" keeps its first word
  /的(?:文档|幻灯片|演示|PPT|Excel|Word|报告|方案|表格|清单|说明书|手册|周报|总结|合同|简历|PRD|课件|演讲稿|路演|提案|宣讲)[。.]?$/i,
  /[,，]\s*要[^\s,，]*[格式文件档]$/,
  /[,，]\s*(?:格式|文件|文档)\s*[为是用]\s*[^\s,，]+$/,
]

/** Makes a file name, without extension, from the sentence in which the user asked for the file. */
export function intentToFilename(text: string, fallback = '文档', maxLength = 50): string {
  const firstLine =
    text
      .trim()
      .split(/[\r\n]/, 1)[0]
      ?.trim() ?? ''
  const subject = phrases.reduce((rest, phrase) => rest.replace(phrase, ''), firstLine)
  const name = replaceForbidden(firstClause(subject)).trim()
  if (name.length < 2) return fallback
  return name.length > maxLength ? name.slice(0, maxLength).replace(/[_，,、\uD800-\uDBFF]+$/, '') : name
}

function firstClause(text: string): string {
  const end = text.search(/[，,、。；;]/)
  return end >= 5 ? text.slice(0, end) : text
}
