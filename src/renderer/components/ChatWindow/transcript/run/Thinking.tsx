/*
 * Renders a step's thought inside a fold whose state depends on whether the thought is still
 * running. The text is paced only inside the fold's content, and an empty thought renders nothing.
 */
import { taskById, useTaskStore } from '../../../../stores/tasks/useTaskStore'
import { Fold } from '../parts/Fold'
import { Thoughts } from '../parts/Thoughts'
import { usePacedText } from '../parts/usePacedText'
import { useThinkingFold } from '../parts/useThinkingFold'
import { useStep, type StepPlace } from '../parts/useStep'

const beginsWithJson = /^(?:```json\s*)?[[{]/

/** Shows a thought of the model. It is expanded while it is the newest one, then collapsed to one line. */
export function Thinking({ rowKey, ...place }: StepPlace & { rowKey: string }) {
  const step = useStep(place)
  // With five steps, only the one at index 4 is the newest.
  const isNewest = useTaskStore(() => taskById(place.taskId)?.steps.length === place.at + 1)
  const isRunning = isNewest && Boolean(step?.metadata.isStreaming)
  const fold = useThinkingFold(rowKey, isRunning)
  const text = step?.content.trim()
  if (!text) return null
  // Raw JSON is replaced by a short message while it grows; afterwards it appears in the fold like
  // other thoughts.
  if (isRunning && beginsWithJson.test(text)) return <p className="thinking-text">结构化结果生成中…</p>
  return (
    <Fold {...fold} className="thinking" label={<span data-running={isRunning || undefined}>深度思考</span>}>
      {() => <PacedThoughts text={text} isGrowing={isRunning} />}
    </Fold>
  )
}

function PacedThoughts({ text, isGrowing }: { text: string; isGrowing: boolean }) {
  const paced = usePacedText(text)
  return <Thoughts text={paced} isGrowing={isGrowing || paced !== text} />
}
