/*
 * Turns a message into the plain Markdown that an export contains. A user's message becomes its
 * attachment names and text; an answer becomes either the rows of its task or its own content,
 * followed by a note on how it ended. Parts without text are dropped before the rest is joined
 * with blank lines.
 */
import type { ChatMessage } from '../../../../shared/conversation'
import { withoutEmoji } from '../../../../shared/text/withoutEmoji'
import type { AgentTask } from '../../../stores/tasks/agentTask'
import { endMessage } from '../../../stores/tasks/outcome'
import { answerEnd } from '../resuming/useAnswerEnd'
import { readRequirements } from '../transcript/run/requirements/readRequirements'
import { createTaskRows, type TaskRow } from '../transcript/run/taskRows'

/** Returns a message's text as it is shown, without thoughts and tool calls. */
export function shownText(message: ChatMessage, task?: AgentTask): string {
  const { role, content, files = [] } = message
  if (role === 'user') {
    const attached = files.length > 0 && `附件：${files.map(({ name }) => name).join('、')}`
    return joined([attached, content])
  }
  // With a task, the text comes from the task's rows and the message's own content isn't used.
  return task
    ? joined([...taskTexts(task), endText(endMessage(task))])
    : joined([content, endText(answerEnd(message))])
}

const joined = (texts: (string | false | undefined)[]) => texts.filter(Boolean).join('\n\n')

/**
 * Each further line of the reason gets its own quote mark: the title "T" with the reason "a", line
 * break, "b" gives "> **T** a" and then "> b".
 */
const endText = (end?: { title: string; reason?: string }) =>
  end && `> **${end.title}**${end.reason ? ` ${end.reason.replaceAll('\n', '\n> ')}` : ''}`

const taskTexts = (task: AgentTask): string[] =>
  createTaskRows()(task, false).map((row) => rowText(row, task).trim())

function rowText(row: TaskRow, { steps }: AgentTask): string {
  switch (row.kind) {
    case 'text':
      return steps[row.at]!.content
    case 'result':
      return row.text
    case 'note':
      return withoutEmoji(row.text)
    case 'role':
      return `#### ${row.role.name}`
    case 'requirements':
      return requirementsText(steps[row.at]!.content)
    // Other kinds of rows give an empty text, which leaves no gap in the result.
    default:
      return ''
  }
}

function requirementsText(written: string): string {
  const { title = '', description = '', items = [] } = readRequirements(written) ?? {}
  // The text "Export" with the description "as PDF" becomes "1. Export — as PDF"; without a
  // description, the dash is left out too.
  const lines = items.map(({ text, description = '' }, at) =>
    [`${at + 1}. ${text}`, description].filter(Boolean).join(' — '),
  )
  return joined([title && `**${title}**`, description, lines.join('\n')])
}
