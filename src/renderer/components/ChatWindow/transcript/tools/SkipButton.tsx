import { taskById, useTaskStore } from '../../../../stores/tasks/useTaskStore'
import { Button } from '../../../controls/buttons/Button'
import './tools.css'

/** Cancels what a task is waiting for. The task itself continues. */
export function SkipButton({ taskId }: { taskId: string }) {
  const canSkip = useTaskStore(() => taskById(taskId)?.canSkip ?? false)
  const check = useTaskStore(() => taskById(taskId)?.check?.name)
  if (!canSkip) return null
  return (
    <Button
      kind="quiet"
      className="tool-offer"
      title={
        check
          ? '不等这项检查，直接往下走；改动不受影响，但没有经过它验证'
          : '跳过当前正在执行的命令（不终止任务，由 agent 自行决定后续）'
      }
      onClick={() => hostApi.agent.skipStep(taskId)}
    >
      {check ? `跳过${check}` : '跳过'}
    </Button>
  )
}
