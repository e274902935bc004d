import { useTaskStore } from '../../../stores/tasks/useTaskStore'
import { Icon } from '../../../theme/Icon'
import { Button } from '../../controls/buttons/Button'

/** Reports that earlier tasks could not be loaded. The rest of the page still works. */
export function TaskLoadProblem() {
  const problem = useTaskStore(({ tasksLoadError }) => tasksLoadError)
  const retry = useTaskStore(({ retryLoadTasks }) => retryLoadTasks)
  if (problem === null) return null
  const text = `历史任务加载失败：${problem}`
  return (
    <div className="chat-load-problem" role="alert">
      <Icon name="AlertTriangle" size={14} />
      <span title={text}>{text}</span>
      <Button onClick={() => void retry()}>重试</Button>
    </div>
  )
}
