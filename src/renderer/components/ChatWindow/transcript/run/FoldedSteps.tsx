import { memo } from 'react'
import { shallow } from 'zustand/shallow'
import { Fold, isUnfolded } from '../Fold'
import { ToolRow } from '../tools/ToolRow'
import { describeCall } from '../tools/toolTexts'
import type { StepRow } from './StepRows'
import { Thinking } from './Thinking'

/** Steps that only led to what follows, summed up in one line. */
export function FoldedSteps({ rowKey, steps }: { rowKey: string; steps: readonly StepRow[] }) {
  return (
    <Fold
      rowKey={rowKey}
      className="folded-steps"
      isOpenAtFirst={steps.some(({ key }) => isUnfolded(key))} // the reader is at it
      label={<span>{summaryOf(steps)}</span>}
    >
      {() => steps.map((step) => <FoldedStep key={step.key} step={step} />)}
    </Fold>
  )
}

const FoldedStep = memo(
  ({ step }: { step: StepRow }) =>
    step.kind === 'tool' ? <ToolRow {...step} rowKey={step.key} /> : <Thinking {...step} rowKey={step.key} />,
  (before, after) => shallow(before.step, after.step),
)

/** "读取 12 次 · 搜索 2 次": what was done most stands first. */
function summaryOf(steps: readonly StepRow[]): string {
  const counts = new Map<string, number>()
  for (const step of steps) {
    const label = step.kind === 'tool' ? describeCall(step.call).label : '思考'
    counts.set(label, (counts.get(label) ?? 0) + 1)
  }
  return [...counts]
    .toSorted(([, a], [, b]) => b - a)
    .map(([label, count]) => `${label} ${count} 次`)
    .join(' · ')
}
