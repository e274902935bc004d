import type { TokenUsage } from '../../../shared/agent/usage'
import type { LLMMessage } from '../../models/request/types'
import { applyVisionContext } from '../vision/visionContext'
import { AnswerStream } from '../task/stream/AnswerStream'
import type { TaskRunMetadata } from '../task/TaskRunOptions'
import type { TaskRun } from '../task/TaskRun'

const greeting = '你好！我是 Quorvel，可以帮你写代码、处理文件、生成文档。告诉我你想做什么吧。'

/** A send without words: files or images alone are a question about them. */
export async function answerEmptyGoal(run: TaskRun): Promise<TokenUsage | undefined> {
  const { conversationContext, visionImagePaths } = run.options.metadata ?? {}
  if (conversationContext?.trim() || visionImagePaths?.length)
    return answerDirectly({ ...run, goal: '请看看这些内容，说明要点。' }, 'empty-chat')
  run.task.stream.emitStream(greeting, 'empty-chat')
  run.task.outcome.report({ kind: 'ended', ending: { kind: 'answered' }, result: greeting })
  return undefined
}

/** Answers with one model call and no tools. */
export async function answerDirectly(run: TaskRun, group = 'ask'): Promise<TokenUsage | undefined> {
  const { goal, options, llmProvider } = run
  const { stream, signal, outcome } = run.task
  const metadata = options.metadata ?? {}
  const messages = questionMessages(goal, metadata)
  await applyVisionContext(messages, metadata.visionImagePaths ?? [], new Set(), [])
  const told = new AnswerStream(stream, { answer: group, thinking: 'graph-thinking-0' })
  const temperature = metadata.agentSettings?.temperature
  const answer = await llmProvider.chat(messages, { ...told.options, temperature, signal })
  told.end()
  if (answer.tokenUsage) stream.accumulateTokenUsage(answer.tokenUsage)
  if (!answer.content.trim()) throw new Error('模型没有给出回答')
  outcome.report({ kind: 'ended', ending: { kind: 'answered' }, result: answer.content })
  return answer.tokenUsage
}

function questionMessages(goal: string, metadata: TaskRunMetadata): LLMMessage[] {
  const { agentSystemPrompt, memories = [], conversationMessages, conversationContext } = metadata
  const system = [
    agentSystemPrompt?.trim(),
    '你是 Quorvel 的助手。用用户的语言直接、准确地回答；不确定就说不确定。这次没有工具可用：不要声称读写了文件、运行了命令或查了网页。',
    memories.length > 0 &&
      `【用户的长期记忆】\n${memories.map((memory) => `- [${memory.title}] ${memory.content}`).join('\n')}`,
    conversationMessages?.trim() && `【本会话最近的对话】\n${conversationMessages.trim()}`,
  ]
  const question = [goal, conversationContext?.trim()]
  return [
    { role: 'system', content: system.filter(Boolean).join('\n\n') },
    { role: 'user', content: question.filter(Boolean).join('\n\n') },
  ]
}
