import type { AgentDefinition } from '../../../shared/hostApi/agentManager'
import type { Workspace } from '../../../shared/hostApi/workspace'
import { createConversation } from '../conversations/conversationStore'

/** Sends a message in a conversation and starts the answer. Returns whether the message was accepted. */
type SendMessage = (conversationId: string, message: { text: string }) => Promise<boolean>

let sendMessage: SendMessage | undefined

/** Registers the chat's function for sending messages, which `runAgent` needs. */
export const startAgentRuns = (send: SendMessage): void => void (sendMessage = send)

/**
 * Starts an agent's work on a goal in a new conversation and returns its id. Returns undefined if it couldn't
 * start; the user has seen why.
 */
export async function runAgent(
  { id: agentId, name: title }: AgentDefinition,
  goal: string,
  folder?: Workspace | null,
): Promise<string | undefined> {
  const place = { workspacePath: folder?.path, workspaceName: folder?.name }
  const conversationId = createConversation({ title, mode: 'craft', agentId, ...place })
  return (await sendMessage?.(conversationId, { text: goal })) ? conversationId : undefined
}
