/*
 * Turns the progress notes in a model's answer into Chinese sentences for the reader. The brief
 * form that parseEvalSignal reports is tried first, and bracketed marks only after it. Text with
 * neither comes back unchanged.
 */
import { endsInOpenTasks, parseEvalSignal, stripBriefSignal } from './evalSignal'

const nothingLeft = /^(?:无|没有|暂无|不需要|不存在|none)/i

/** The last answer as the user reads it: what the model says of its progress in marks becomes sentences. */
export function humanizeEvalText(raw: string): string {
  const signal = parseEvalSignal(raw)
  if (signal.source === 'brief' && (signal.tasks.length === 0 || endsInOpenTasks(raw))) {
    const said = stripBriefSignal(raw)
    const left = signal.tasks.map(({ task }) => task).join('；')
    // Falls back to the raw text when nothing is said and no task is left, so the result isn't
    // blank.
    return paragraphs(said || (left ? '' : raw), left && `接下来还需要：${left}`)
  }
  return /【(?:评估|理由|剩余|步骤完成)】/.test(raw) ? withoutMarks(raw) : raw
}

function withoutMarks(raw: string): string {
  const verdicts = [...raw.matchAll(/^\s*【评估】\s*(YES|NO)/gim)]
  const reason = lastAfter(raw, '理由')
  const remaining = lastAfter(raw, '剩余')
  // One YES anywhere outweighs any NO, whichever comes last.
  const isDone = verdicts.some(([, verdict]) => verdict?.toUpperCase() === 'YES')
  const kept = raw
    .split('\n')
    .filter((line) => !/^\s*(?:【评估】\s*(?:YES|NO)|【(?:理由|剩余)】\s*\S)/i.test(line))
    .map((line) => line.replace(/\s*(?:【步骤完成】\s*\d+|【评估】\s*(?:YES|NO))\s*/gi, ''))
    .filter((line) => line.trim())
    .join('\n')
    .trim()
  if (!isDone && !reason && !remaining) return kept || raw
  return paragraphs(
    kept,
    reason ? `${isDone ? '搞定！' : '还差一点：'}${inPlainWords(reason)}` : isDone && '搞定！任务已完成。',
    remaining && !nothingLeft.test(remaining) && `接下来还需要：${remaining}`,
  )
}

function lastAfter(text: string, mark: string): string {
  // The value must stand on the mark's own line: a mark followed by a line break gives ''. Of
  // several values, the last counts.
  return [...text.matchAll(new RegExp(`^\\s*【${mark}】[^\\S\\n]*(\\S.*)$`, 'gm'))].at(-1)?.[1]?.trim() ?? ''
}

const inPlainWords = (reason: string) =>
  reason.replace(/^已成功将\s*/, '已把 ').replace(/^已成功(?:完成)?/, '已')

const paragraphs = (...parts: (string | false)[]) => parts.filter(Boolean).join('\n\n')
