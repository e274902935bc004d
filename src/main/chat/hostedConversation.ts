import { cloudPaths } from '../../shared/deployment'
import { failure, type OperationResult } from '../../shared/result'
import { askCloud } from '../cloud/cloudClient'

/** The cloud service forgets what was said in its own chat so far. */
export async function beginHostedConversation(): Promise<OperationResult> {
  const reply = await askCloud(cloudPaths.conversations, { method: 'POST', timeoutMs: 15_000 })
  if (reply.kind === 'answer') return { success: true }
  return failure(reply.kind === 'refused' ? reply.error : undefined, '云服务没有开始新对话')
}
