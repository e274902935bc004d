import type { AgentDefinition } from '../../../shared/hostApi/agentManager'
import type { Workspace } from '../../../shared/hostApi/workspace'
import { beginAnother } from '../conversations/conversationStore'

/** Says something in a conversation and has it answered. Answers whether it was taken. */
type Say = (conversationId: string, said: { text: string }) => Promise<boolean>

let say: Say | undefined

/** The chat carries out what the agents are asked for, from now on. */
export const startAgentRuns = (sendMessage: Say): void => void (say = sendMessage)

/** Has an agent work on a goal in a conversation of its own, and answers its id. Nothing when it couldn't begin: the user knows why. */
export async function runAgent(
  { id: agentId, name: title }: AgentDefinition,
  goal: string,
  folder?: Workspace | null,
): Promise<string | undefined> {
  const place = { workspacePath: folder?.path, workspaceName: folder?.name }
  const conversationId = beginAnother({ title, mode: 'craft', agentId, ...place })
  return (await say?.(conversationId, { text: goal })) ? conversationId : undefined
}
