/*
 * Asks the user, then deletes the agent through the host and reports the outcome in a toast.
 */
import type { AgentDefinition } from '../../../shared/hostApi/agentManager'
import { failure } from '../../../shared/result'
import { askIfSure } from '../controls/overlays/ask'
import { showToast } from '../controls/overlays/Toast'

/** Deletes an agent after the user has confirmed it. */
export async function deleteAgent({ id, name }: AgentDefinition): Promise<void> {
  if (!(await askIfSure('删除智能体', '确认删除', `确定要删除「${name}」吗？此操作不可撤销。`))) return
  // A rejected call becomes a result too, so both kinds of failure reach the toast below.
  const result = await hostApi.agentManager.delete(id).catch(failure)
  showToast(result.success ? '智能体已删除' : result.error || '删除失败')
}
