import { taskIdOf, type ChatMessage, type ConversationPart } from '../../../../shared/conversation'
import { splitFences } from '../../../../shared/text/splitFences'
import { toFileName } from '../../../../shared/text/fileName'
import { useAnswerStore } from '../../../stores/answers/useAnswerStore'
import { artifactPlaces } from '../../../stores/artifacts/artifactPlaces'
import { artifactsOf } from '../../../stores/artifacts/artifacts'
import { messagesOf } from '../../../stores/conversations/conversationStore'
import type { AgentTask } from '../../../stores/tasks/agentTask'
import { readTask, unansweredTask } from '../../../stores/tasks/readTask'
import { taskById } from '../../../stores/tasks/useTaskStore'
import { createdFiles, type CreatedFile } from '../sidePanel/artifacts/createdFiles'
import { shownText } from './shownText'

interface ExportedConversation {
  /** The name of the exported files, without extension. */
  name: string
  markdown: string
  json: string
  /** The files that the conversation has created. */
  files: CreatedFile[]
}

/** Reads a complete conversation for export. */
export async function readForExport({ id, title }: ConversationPart): Promise<ExportedConversation> {
  const messages: Pick<ChatMessage, 'role' | 'content' | 'timestamp'>[] = []
  const sections: string[] = []
  const makers: Pick<ChatMessage, 'generatedFiles'>[] = []
  const tasks: Pick<AgentTask, 'files' | 'fileChanges'>[] = []
  for await (const { message, task, content } of shownMessages(id)) {
    const { role, timestamp } = message
    messages.push({ role, content, timestamp })
    sections.push(toMarkdown({ role, content }))
    if (message.generatedFiles) makers.push(message)
    if (task) tasks.unshift({ files: task.files, fileChanges: task.fileChanges })
  }
  return {
    name: exportFileName(title),
    markdown: [headOf({ id, title, count: sections.length }), ...sections, ''].join(RULE),
    json: JSON.stringify({ id, title, messages }, null, 2),
    files: createdFiles({
      messages: makers,
      tasks,
      artifacts: artifactsOf(id),
      currentPath: artifactPlaces(),
    }),
  }
}

interface ShownMessage {
  message: ChatMessage
  /** The task that gave the answer. */
  task?: AgentTask
  /** The text as it is shown to the reader. */
  content: string
}

/** Yields all messages, including an answer that is still being written. */
export async function* shownMessages(conversationId: string): AsyncGenerator<ShownMessage> {
  const pause = createPause()
  for await (const part of messagesOf(conversationId))
    for (const stored of part) {
      const message = useAnswerStore.getState().answers[stored.id]?.message ?? stored
      const task = await taskOf(message, conversationId)
      yield { message, task, content: shownText(message, task) }
      await pause()
    }
}

async function taskOf(message: ChatMessage, conversationId: string): Promise<AgentTask | undefined> {
  const id = taskIdOf(message)
  return id === undefined
    ? undefined
    : (taskById(id) ?? readTask(id, unansweredTask(message, conversationId)))
}

const MAX_AT_ONCE_MS = 12

/** Returns a function that pauses long work regularly, so that the page stays responsive. */
function createPause(): () => Promise<void> | undefined {
  let since = performance.now()
  return () =>
    performance.now() - since < MAX_AT_ONCE_MS
      ? undefined
      : new Promise((goOn) =>
          setTimeout(() => {
            since = performance.now()
            goOn()
          }),
        )
}

/** Returns a file name from the title and the time, so that earlier exports aren't replaced. */
export const exportFileName = (title: string, now = new Date()): string =>
  `${toFileName(title, 50) || 'untitled'}_${now.toISOString().replace(/[:.]/g, '-').slice(0, 19)}`

const RULE = '\n\n---\n\n'

const headOf = ({ id, title, count }: { id: string; title: string; count: number }) =>
  `# ${title.replace(/\s+/g, ' ')}\n\n> ${id}\n> ${new Date().toLocaleString('zh-CN')}\n> ${count} 条消息`

export function toMarkdown({ role, content }: Pick<ChatMessage, 'role' | 'content'>): string {
  const speaker = role === 'user' ? '🧑 **You**' : '🤖 **Quorvel**'
  return `### ${speaker}\n\n${withCodeClosed(content)}`
}

/** Closes an unfinished code block, which would otherwise include all the following messages. */
function withCodeClosed(text: string): string {
  const last = splitFences(text).at(-1)
  const fence = last?.kind === 'code' && last.isOpen && /`{3,}|~{3,}/.exec(last.text)?.[0]
  return fence ? `${text}\n${fence}` : text
}
