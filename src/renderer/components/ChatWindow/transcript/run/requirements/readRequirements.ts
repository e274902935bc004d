/*
 * Recognises requirements in three forms, tried in this order: a 📋 heading, a line that restates
 * the goal, and JSON. The first two share readLines, which separates numbered lines from the rest;
 * JSON is left to requirementsInJson. The first form that matches decides, even if it yields no
 * items.
 */
import { requirementsInJson } from './requirementsInJson'

export type Priority = 'high' | 'medium' | 'low'

/** A requirement as it is shown in the transcript. */
export interface RequirementItem {
  text: string
  priority?: Priority
  id?: string
  description?: string
  /** Additional information in short texts. */
  tags?: { text: string; title?: string }[]
  /** When the requirement counts as done. */
  acceptance?: string
}

export interface Requirements {
  title: string
  description: string
  items: RequirementItem[]
}

const heading = /^#{1,4}\s*📋\s*(需求.*)$/mu
const understanding = /^\*\*理解你的意思\*\*：(.*)$/m

/** Extracts the requirements from a text of the program or of the model. Returns undefined if there are none. */
export function readRequirements(text: string): Requirements | undefined {
  const head = heading.exec(text)
  if (head) {
    const [line, title = ''] = head
    // The heading line is cut out, so that it doesn't appear in the description as well.
    return {
      title: title.trim(),
      ...readLines(text.slice(0, head.index) + text.slice(head.index + line.length)),
    }
  }
  const understood = understanding.exec(text)
  if (understood) {
    const { items } = readLines(text)
    return { title: '需求分析', description: understood[1]!.trim(), items }
  }
  const written = requirementsInJson(text)
  return written && { title: '需求清单', description: written.rest, items: written.items }
}

function readLines(text: string): Omit<Requirements, 'title'> {
  const lines = text.split('\n')
  return {
    description: lines
      .filter((line) => !item.test(line))
      .join('\n')
      .trim(),
    items: lines.filter((line) => item.test(line)).map(readItem),
  }
}

/**
 * Without the g flag, test keeps no position between calls, so the same pattern can check line
 * after line.
 */
const item = /^\s*\d+\s*[.、]\s*/
const priority = /\[(high|medium|low|重要|一般|次要)\]\s*/i
const named: Record<string, Priority> = { 重要: 'high', 一般: 'medium', 次要: 'low' }

/**
 * The number and the priority go first, then the text is split: "1. [重要] 登录 — 用邮箱" gives the text
 * 登录, priority high and the description 用邮箱. Further dashes stay in the description.
 */
function readItem(line: string): RequirementItem {
  const [, word = ''] = priority.exec(line) ?? []
  const [text = '', ...description] = line.replace(item, '').replace(priority, '').trim().split(' — ')
  return {
    text,
    ...(description.length > 0 && { description: description.join(' — ') }),
    ...(word && { priority: named[word] ?? (word.toLowerCase() as Priority) }),
  }
}
