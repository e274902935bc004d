import { basename } from 'node:path'
import type { ClassificationResult, ModificationType } from '../classify/classification'
import type { AgentState } from '../task/state/AgentState'
import { readAsWritten } from '../../tools/documents/readAsWritten'
import type { TaskRun } from '../task/TaskRun'

const documentTypes = ['docx', 'md']
const changedTypes: Record<ModificationType, string[]> = {
  none: [],
  chapter: documentTypes,
  'chapter-insert': documentTypes,
  'format-convert': documentTypes,
  'docx-to-xlsx': ['docx'],
  'xlsx-append': ['xlsx'],
}

/** A goal that changes an earlier document begins with its text. One that can't be read is written anew. */
export async function withEarlierDocument(
  { task, options, goal }: TaskRun,
  { modification, relatedToPrevious }: ClassificationResult,
  state: AgentState,
): Promise<AgentState> {
  if (!modification.needsPreviousFile || !relatedToPrevious) return state
  const types = changedTypes[modification.type]
  const earlier = (options.metadata?.conversationHistory ?? []).flatMap(({ files }) => files)
  const file = earlier.findLast(({ type }) => types.includes(type))
  const text = file && (await readAsWritten(file.path).catch(() => '')) // gone, or no document any more
  if (!text) return state
  task.stream.emitModificationInfo({
    isModification: true,
    sourceFileName: basename(file.path),
    sourceLength: text.length,
    modificationType: modification.type,
  })
  return {
    ...state,
    isModification: true,
    previousDraft: text,
    previousFilePath: file.path,
    modificationRequest: modification.description || goal,
    messages: [...state.messages, { role: 'user', content: `【要修改的原文件】${file.path}\n\n${text}` }],
  }
}
