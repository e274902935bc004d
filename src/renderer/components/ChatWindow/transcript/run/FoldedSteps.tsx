import { toolCardStatus } from '../../../../../shared/agent/toolCardStatus'
import { FoldLine } from '../parts/Fold'
import { describeCall } from '../tools/toolTexts'
import type { StepRow } from './StepRows'
import type { StepsRow } from './StepGroup'
import { useRowFold } from '../useUnfoldedRows'

/** Summarises several minor steps in one line. When it is expanded, the steps follow as rows. */
export function FoldedSteps({ rowKey, steps, isOpenAtFirst }: StepsRow & { rowKey: string }) {
  const [isOpen, setOpen] = useRowFold(rowKey, isOpenAtFirst)
  return (
    <FoldLine isOpen={isOpen} onToggle={() => setOpen(!isOpen)}>
      {summaryOf(steps)}
    </FoldLine>
  )
}

/** Returns a summary such as "读取 12 次 · 搜索 2 次 · 1 次失败", with the most frequent action first. */
function summaryOf(steps: readonly StepRow[]): string {
  const counts = new Map<string, number>()
  for (const step of steps) {
    const label = step.kind === 'tool' ? describeCall(step.call).label : '思考'
    counts.set(label, (counts.get(label) ?? 0) + 1)
  }
  const done = [...counts].toSorted(([, a], [, b]) => b - a).map(([label, count]) => `${label} ${count} 次`)
  const failed = steps.filter((step) => step.kind === 'tool' && toolCardStatus(step.result, true) === 'error')
  return [...done, ...(failed.length > 0 ? [`${failed.length} 次失败`] : [])].join(' · ')
}
