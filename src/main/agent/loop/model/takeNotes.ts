import { messageOf } from '../../../../shared/result'
import type { ChatOptions, ChatResult, LLMMessage } from '../../../models/request/types'
import { notesRequest } from '../../prompts/notesRequest'
import { withImages } from '../../vision/withImages'
import { countUsage } from '../countUsage'
import type { LoopRun } from '../LoopRun'
import type { LoopState } from '../LoopState'

/** The maximum length of the model's notes, as a share of the room and in characters. */
const notesShare = 0.1
const maxNotesLength = 4000

interface Notes {
  state: LoopState
  /** Empty if there is nothing to note or the model gave no answer: the conversation is compacted all the same. */
  notes: string
}

/**
 * Asks the model to write down what it needs from these messages, because the results of its calls are about to be
 * dropped. The messages are the beginning of the latest request, which services have in their cache.
 */
export async function takeNotes(
  state: LoopState,
  messages: LLMMessage[],
  room: number,
  run: LoopRun,
): Promise<Notes> {
  if (!messages.some(({ role }) => role === 'tool')) return { state, notes: '' }
  run.stream.emitStatus('thinking', '🗜️ 对话太长，正在记下要点…')
  const maxLength = Math.min(maxNotesLength, Math.floor((room * notesShare) / 100) * 100)
  const request = [...messages, { role: 'user' as const, content: notesRequest(maxLength) }]
  const answers: ChatResult[] = []
  for (const toolChoice of ['auto', 'none'] as const) {
    const answer = await ask(request, toolChoice, run)
    if (!answer) break
    answers.push(answer)
    if (answer.content.trim() && answer.toolCalls.length === 0) break
  }
  const counted = answers.reduce(
    (state, { tokenUsage: usage, modelName }) => countUsage(state, { usage, modelName }, run),
    state,
  )
  const notes = answers.findLast(({ content }) => content.trim())?.content.trim() ?? ''
  // A model may write more than it was asked for, but not so much that the rest has no room.
  return { state: counted, notes: notes.slice(0, maxLength * 1.5) }
}

async function ask(
  messages: LLMMessage[],
  toolChoice: ChatOptions['tool_choice'],
  { llmProvider, toolRegistry, task, signal }: LoopRun,
): Promise<ChatResult | undefined> {
  try {
    return await llmProvider.chat(await withImages(messages, llmProvider.config), {
      temperature: task.config.temperature,
      tools: toolRegistry.getToolDefinitions(), // the cache only holds for the same tools
      tool_choice: toolChoice,
      signal,
    })
  } catch (error) {
    signal.throwIfAborted()
    console.warn('[Agent] 模型没有写下笔记:', messageOf(error))
    return undefined
  }
}
