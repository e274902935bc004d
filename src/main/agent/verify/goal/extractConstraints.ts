/*
 * Reads from a free-form goal, Chinese or English, which models, features and packages the product
 * must contain. wantedPart first drops refused clauses and replaced names, and all patterns then
 * search only what is left. Model names found by a verb or by their shape must be known ones;
 * names next to the word 模型 are taken as they are.
 */
import { modelFacts } from '../../../../shared/models/models'
import { serviceById } from '../../../../shared/models/services'

export interface Constraints {
  models: string[]
  features: ('stream' | 'darkmode')[]
  deps: string[]
}

const blank = '[\\s:：]*["\'“‘`]?'
const modelWord = '([A-Za-z0-9][A-Za-z0-9.-]{2,40})'
const afterWord = new RegExp(`(?:模型|model|使用|用|采用|调用)${blank}${modelWord}`, 'g')
/**
 * Finds names such as gpt-4o by their shape alone. It also hits vue3 and md5, which isKnownModel
 * has to sort out.
 */
const versioned = /(?<![A-Za-z0-9./@-])[A-Za-z]{2,10}-?\d[\d.]*(?:-?[A-Za-z][\w.-]*)?/g
const besideModel = new RegExp(
  `模型${blank}${modelWord}|${modelWord}["'”’\`]?\\s*(?:这个|的)?\\s*(?:大?模型)`,
  'g',
)

const packageName = '(@?[a-z0-9][a-z0-9@/.-]{1,40})'
const depForms = [
  new RegExp(`安装\\s*(?:依赖)?\\s*[:：]?\\s*${packageName}`, 'gi'),
  new RegExp(`(?:依赖|\\bdependency|(?<![打安封背书面])包)\\s*[:：]\\s*${packageName}`, 'gi'),
  new RegExp(`npm\\s+install\\s+(?:-\\S+\\s+)*${packageName}`, 'gi'),
]

/** As a model writes it; a heading may do so by itself, and a layout flows too. */
const typesOut = /流式(?!布局|排版)|打字机|逐字|typewriter|\bstream(?:ing)?\b/i
/**
 * Typing effects count as streaming only if the goal also mentions a chat, an answer or a model; a
 * title with a typewriter effect doesn't.
 */
const comesFromModel = /聊天|对话|问答|回复|回答|模型|大语言|\b(?:AI|LLM|chat\w*|GPT)\b|输出/i

/** Words that follow "npm install" in a sentence, and programs that are no packages. */
const noPackage =
  /^(?:and|then|to|before|after|first|again|command|works|fails|failed|is|or|if|for|in|the|it|with|node(?:\.?js)?|npm|yarn|pnpm|python\d?|pip|docker|git|java|jdk|go|rust|chrome|.*\.(?:exe|msi|dmg|pkg|apk|deb|rpm|zip))$/i

/**
 * 别 means “don't” only when it stands alone, so the lookbehind spares words such as 类别 and 特别.
 */
const refusal =
  /不要|不用|不需要|无需|不再|(?<![类分特识级性个辨差区])别|去掉|去除|移除|删除|删掉|卸载|取消|\b(?:without|remove|uninstall|drop|no longer|do not|don't)\b/i
/**
 * Removes the old name and keeps the new one: “把 gpt-3.5 换成 gpt-4o” becomes “换成 gpt-4o”.
 */
const replaced =
  /(?:把|将|从)[^，。；\n]*?(?=(?:换|改|替换|切换|升级|迁移)[成为到])|\breplace\b[^,.;\n]*?\bwith\b|\binstead of\s+\S+/gi

/** The goal without what it wants to be rid of. */
function wantedPart(goal: string): string {
  // Latin punctuation ends a clause only before white space, so the dot in gpt-3.5 doesn't split
  // the name.
  const clauses = goal.replace(replaced, ' ').split(/(?<=[，。；！？\n]|[,;!?]\s|\.\s)/)
  return clauses.filter((clause) => !refusal.test(clause)).join('')
}

/** What a goal says its product must hold. */
export function extractConstraints(text: string): Constraints {
  const goal = wantedPart(text)
  const named = [...matches(goal, afterWord), ...(goal.match(versioned) ?? [])].filter(isKnownModel)
  const features: Constraints['features'] = []
  if (typesOut.test(goal) && comesFromModel.test(goal)) features.push('stream')
  if (/暗模式|暗黑模式|夜间模式|dark\s*mode/i.test(goal)) features.push('darkmode')
  return {
    models: unique([...named, ...matches(goal, besideModel)].map((name) => name.replace(/[.-]+$/, ''))),
    features,
    deps: unique(
      depForms.flatMap((form) => matches(goal, form)).map((name) => name.replace(/[.@/-]+$/, '')),
    ).filter((name) => !noPackage.test(name)),
  }
}

function isKnownModel(name: string): boolean {
  return (
    Boolean(serviceById(name.toLowerCase())) ||
    Object.values(modelFacts(name)).some((fact) => fact !== undefined)
  )
}

function matches(text: string, pattern: RegExp): string[] {
  // The alternatives of a pattern fill different groups, so the first one that isn't empty holds
  // the name.
  return Array.from(text.matchAll(pattern), ([, ...groups]) => groups.find(Boolean) ?? '').filter(Boolean)
}

function unique(names: string[]): string[] {
  // Spellings that differ only in case are one name, and the last spelling wins: GPT-4o followed
  // by gpt-4o gives gpt-4o.
  return [...new Map(names.map((name) => [name.toLowerCase(), name])).values()]
}
