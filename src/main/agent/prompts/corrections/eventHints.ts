/** Why a model was corrected. */
export type EventHintKind = 'json-parse-error'

/** How often a run has sent one kind of correction. */
interface EventHintCounter {
  count: number
  /** The round of the first one, from 0. */
  firstIteration: number
}

export type EventHintCounters = Readonly<Partial<Record<EventHintKind, EventHintCounter>>>

/** Counts one more correction. The run keeps the new table. */
export function trackEventHint(
  table: EventHintCounters,
  kind: EventHintKind,
  iteration: number,
): { counter: EventHintCounter; hintCounters: EventHintCounters } {
  const earlier = table[kind] ?? { count: 0, firstIteration: iteration }
  const counter = { ...earlier, count: earlier.count + 1 }
  return { counter, hintCounters: { ...table, [kind]: counter } }
}

/** Stands before a correction that has been sent before; empty the first time. */
export function buildRepeatPrefix(kind: EventHintKind, { count, firstIteration }: EventHintCounter): string {
  if (count <= 1) return ''
  return `【重复提醒 · 第 ${count} 次同类拦截（${kind}）｜自第 ${firstIteration + 1} 轮起持续存在】
你此前已收到 ${count - 1} 次同类提示，但问题依然存在——说明**上一轮的处理方式没有生效**。
请改变做法：不要重复上一轮的动作，如果你认为之前被要求的方向不对，请直接说明原因并给出你的判断。

`
}

/** The same for the user, behind the notice of a correction. */
export function repeatNote({ count }: EventHintCounter): string {
  return count > 1 ? `（同类第 ${count} 次）` : ''
}
