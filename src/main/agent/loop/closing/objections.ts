import { basename } from 'node:path'
import { FILE_WRITE_TOOLS, NO_ACTION_NEEDED_TOOL } from '../../../tools/registry/toolNames'
import { onlyAsks } from '../../../../shared/goals/onlyAsks'
import {
  adviceIsNoDeed,
  answerIsEmpty,
  callBrokeOff,
  changesMissed,
  claimsUnbacked,
  claimsWithoutCalls,
  editFailed,
  evaluateYourself,
  goOnWriting,
  hasNotBegun,
  onlyExplored,
} from '../../prompts/closingMessages'
import { detectUnwrittenClaims } from '../review/detectUnwrittenClaims'
import { announcesNextStep } from './announcesNextStep'
import { givesAdvice } from './givesAdvice'
import { missedChanges } from '../../work/missedChanges'
import { targetPathOf } from '../../work/phantomEdits'
import type { Work } from './Work'

/** What only reads the model's words may err: it speaks once in a run. */
export type SaidOnce =
  | 'not-begun'
  | 'failed-edit'
  | 'claims'
  | 'advice'
  | 'open-end'
  | 'planned-files'
  | 'not-verified'
  | 'smoke-check'

/** What speaks against the end of the work. */
export interface Objection {
  /** What the model is told. */
  order: string
  /** What the user is told. */
  notice?: string
  once?: SaidOnce
}

/** How the model wants to end its work. */
interface Closing {
  text: string
  /** The closing tool; without one the answer itself closes. */
  tool?: string
}

type Guard = (closing: Closing, work: Work) => Objection | undefined

export const tooLong: Objection = { order: goOnWriting, notice: '⚠️ 回答太长，中途断开了' }
export const brokenCall: Objection = {
  order: callBrokeOff,
  notice: '⚠️ 模型的操作没有写完整，因此没有执行',
}

/** In the order in which they are asked. */
const questionGuards: Guard[] = [missedChange, noAnswer]
const reportGuards: Guard[] = [...questionGuards, failedEdit, unbackedClaim]
const workGuards: Guard[] = [...questionGuards, notBegun, failedEdit, unbackedClaim, onlyAdvice, openEnd]

function guardsOf({ goal, mayEndInWords, isDeclined }: Work): Guard[] {
  if (onlyAsks(goal)) return questionGuards
  // Urged to act, the model would ask again for what the user has refused.
  return mayEndInWords || isDeclined ? reportGuards : workGuards
}

/** Models call done what never happened, and some only tell what they would do. Nothing when the work may end. */
export function objectionTo(closing: Closing, work: Work, said: readonly SaidOnce[]): Objection | undefined {
  for (const guard of guardsOf(work)) {
    const objection = guard(closing, work)
    if (objection && !(objection.once && said.includes(objection.once))) return objection
  }
  return undefined
}

/** Looks at the disk: it speaks as often as it is right. */
function missedChange(_closing: Closing, { records, titleOf }: Work): Objection | undefined {
  const missed = missedChanges(records).map(titleOf)
  if (missed.length === 0) return undefined
  return { order: changesMissed(missed), notice: `⚠️ 没有做成：${missed.join('、')}` }
}

const looked = 5

function noAnswer({ text, tool }: Closing, { records, deeds, goal, hasTold }: Work): Objection | undefined {
  // Whoever has asked waits for words; work can speak for itself.
  if (text.trim() || (tool && (hasTold || !onlyAsks(goal)))) return undefined
  const latest = records.slice(-looked)
  if (latest.length < looked || deeds.length > 0 || onlyAsks(goal))
    return { order: answerIsEmpty, notice: '⚠️ 模型没有给出回答' }
  return {
    order: onlyExplored(latest.map(({ name }) => name)),
    notice: '🔄 仍在探查阶段（只读工具），注入实施引导，跳过自我评估',
  }
}

function notBegun(_closing: Closing, { records, hasWritten }: Work): Objection | undefined {
  if (records.length > 0 || hasWritten) return undefined
  return { order: hasNotBegun, notice: '🔄 未调用工具，追加提示继续', once: 'not-begun' }
}

/** It may have been tried in vain because nothing had to be changed. */
function failedEdit(_closing: Closing, { records }: Work): Objection | undefined {
  const at = records.findLastIndex(
    ({ name, success, isDeclined }) => !success && !isDeclined && FILE_WRITE_TOOLS.has(name),
  )
  const path = records[at] && targetPathOf(records[at].args)
  if (!path) return undefined
  const later = records.slice(at + 1).flatMap(({ changedFiles = [] }) => changedFiles)
  if (later.some((file) => basename(file) === basename(path))) return undefined
  return {
    order: editFailed(path, records[at]?.result ?? ''),
    notice: `🛑 失败编辑未重试拦截：上次修改 ${path} 失败却未修复就宣布完成`,
    once: 'failed-edit',
  }
}

function unbackedClaim({ text, tool }: Closing, work: Work): Objection | undefined {
  const claims = detectUnwrittenClaims(text, work).slice(0, 6).join('、')
  if (!claims) return undefined
  if (!tool && work.deeds.length === 0)
    return {
      order: claimsWithoutCalls,
      notice: '🛑 声称完成却零工具调用拦截：要求真实调用工具',
      once: 'claims',
    }
  return {
    order: claimsUnbacked(claims, tool ?? ''),
    notice: `🛑 收口拦截：${tool ?? '完成声明'} 声称已完成 ${claims} 但账本无成功写入`,
    once: 'claims',
  }
}

/** An answer that ends in failures, or in what comes next, may be no end. */
function openEnd({ text, tool }: Closing, { records, hasFailedLast }: Work): Objection | undefined {
  if (tool || records.length === 0 || (!hasFailedLast && !announcesNextStep(text))) return undefined
  return { order: evaluateYourself(records), notice: '🔄 触发 AI 自我评估', once: 'open-end' }
}

/** Where nothing was changed, what the user is told to do was the model's to do. */
function onlyAdvice({ text, tool }: Closing, { deeds }: Work): Objection | undefined {
  const hasMade = deeds.some(({ changedFiles, document }) => changedFiles?.length || document)
  if (tool === NO_ACTION_NEEDED_TOOL || (tool ? deeds.length > 0 : hasMade) || !givesAdvice(text))
    return undefined
  return { order: adviceIsNoDeed, notice: '⚠️ 只给了建议，还没有动手', once: 'advice' }
}
