import { taskById, useTaskStore } from '../../../../stores/tasks/useTaskStore'
import { Button } from '../../../controls/buttons/Button'
import './tools.css'

/** Cancels what a task is waiting for. The task itself continues. */
export function SkipButton({ taskId }: { taskId: string }) {
  const canSkip = useTaskStore(() => taskById(taskId)?.canSkip ?? false)
  if (!canSkip) return null
  return (
    <Button
      kind="quiet"
      className="tool-offer"
      title="跳过当前正在执行的命令（不终止任务，由 agent 自行决定后续）"
      onClick={() => hostApi.agent.skipStep(taskId)}
    >
      跳过
    </Button>
  )
}
