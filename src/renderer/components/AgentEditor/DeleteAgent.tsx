import type { AgentDefinition } from '../../../shared/hostApi/agentManager'
import { failure } from '../../../shared/result'
import { Confirm } from '../controls/overlays/Dialog'
import { showToast } from '../controls/overlays/Toast'

/** Asks before an agent is deleted. */
export function DeleteAgent({ agent: { id, name }, onClose }: { agent: AgentDefinition; onClose(): void }) {
  const remove = async () => {
    const answer = await hostApi.agentManager.delete(id).catch(failure)
    showToast(answer.success ? '智能体已删除' : answer.error || '删除失败')
  }
  return (
    <Confirm
      title="删除智能体"
      message={`确定要删除「${name}」吗？此操作不可撤销。`}
      confirmLabel="确认删除"
      onConfirm={() => void remove()}
      onClose={onClose}
    />
  )
}
