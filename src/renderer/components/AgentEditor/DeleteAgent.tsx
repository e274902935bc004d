import type { AgentDefinition } from '../../../shared/hostApi/agentManager'
import { deleteAgent } from '../../stores/agents/customAgents'
import { Confirm } from '../controls/overlays/Dialog'
import { showToast } from '../controls/overlays/Toast'

/** Asks before an agent is deleted. */
export function DeleteAgent({ agent: { id, name }, onClose }: { agent: AgentDefinition; onClose(): void }) {
  const remove = async () => {
    const answer = await deleteAgent(id)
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
