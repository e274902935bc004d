import type { AgentEvent } from '../../../shared/agent/events'
import { type AgentTask, withEvent } from './agentTask'

/** Restores a task from its events. */
export function restoreFromEvents(stored: AgentTask, events: AgentEvent[]): AgentTask {
  const bare = { ...stored, steps: [], fileChanges: [], prompts: [], toolCallsCount: 0 }
  const restored = events.reduce(withEvent, bare)
  const last = restored.steps.at(-1)
  const isKnown = last && last.type !== 'tool_call' // nobody knows how long an interrupted call has run
  return { ...restored, durationMs: isKnown ? last.timestamp - restored.createdAt : undefined }
}
