/*
 * Asks the model for the real project folder and believes the answer only after checking it
 * against the disk. The known facts become labelled sections of one user message, the reply is
 * parsed as JSON, and the path it names must pass three tests. A reply that fails at any step
 * gives undefined, while an error from the chat call itself is not caught and reaches the caller.
 */
import { isAbsolute } from 'node:path'
import { isRecord } from '../../../../shared/record'
import { isFolder } from '../../../base/files/fileEntry'
import type { LLMProvider } from '../../../models/request/types'
import { isMetaOrLogDir } from '../../../workspace/locate/isMetaOrLogDir'
import { smartJsonParse } from '../../answers/json'

interface LostAgent {
  goal: string
  workspacePath: string
  currentCwd?: string
  errorContext?: string
  conversationText: string
  signal: AbortSignal
}

const system = `You are a filesystem path resolver for a coding agent.
The agent operates inside a LOG or METADATA folder (for example ~/.npm/_logs), or outside its workspace, not in the real project folder, and therefore keeps reading and writing the wrong copies of files such as \`package.json\`.
Determine the real project root, the folder that holds the project's \`package.json\` or source code, from the npm error text and the recent conversation (shell commands, ls and cat outputs, cd targets).
Rules:
- Return ONLY a JSON object, no markdown fences, no commentary.
- projectRoot must be an ABSOLUTE existing directory path.
- The real root is usually a sibling or nearby folder of the log or metadata folder, not the log folder itself (for example /Users/me/Desktop/my-app).
- Prefer the directory that contains package.json or the project's source code.
Respond exactly like: {"projectRoot": "/absolute/path/to/real/project", "reason": "one short sentence"}`

/** Asks the model where the project really lies; nothing when it names no folder that could be one. */
export async function resolveProjectRootWithLLM(
  llmProvider: LLMProvider,
  { goal, workspacePath, currentCwd, errorContext, conversationText, signal }: LostAgent,
): Promise<{ projectRoot: string; reason: string } | undefined> {
  // An empty or absent part yields a falsy entry, which the filter below drops together with its
  // heading. Long texts keep their end, where the newest output stands: of 5000 characters of
  // error text, the last 3000 are sent.
  const question = [
    goal && `TASK GOAL:\n${goal}`,
    workspacePath && `CURRENT WORKSPACE PATH:\n${workspacePath}`,
    currentCwd && `CURRENT CWD (likely wrong):\n${currentCwd}`,
    errorContext &&
      `NPM/SHELL ERROR TEXT (the real project dir is implied here):\n${errorContext.slice(-3000)}`,
    conversationText &&
      `RECENT CONVERSATION (find ls, cat and cd outputs that reveal the real project folder, such as /Users/me/Desktop/my-app):\n${conversationText.slice(-4000)}`,
    '\nReturn ONLY JSON: {"projectRoot": "...", "reason": "..."}',
  ]
  // Temperature 0 keeps the answer as steady as possible, and the token limit suits a single small
  // object. The signal lets the caller abort the request.
  const { content } = await llmProvider.chat(
    [
      { role: 'system', content: system },
      { role: 'user', content: question.filter(Boolean).join('\n\n') },
    ],
    { temperature: 0, maxTokens: 400, signal },
  )
  const answer = smartJsonParse(content)
  if (!answer.success || !isRecord(answer.data) || typeof answer.data.projectRoot !== 'string')
    return undefined
  const projectRoot = answer.data.projectRoot.trim()
  // The absolute check comes first because a relative name such as `my-app` would otherwise be
  // looked up from this process's own working folder. The last check keeps the model from naming
  // the kind of folder the agent has to get out of.
  if (!isAbsolute(projectRoot) || !isFolder(projectRoot) || isMetaOrLogDir(projectRoot)) return undefined
  const { reason } = answer.data
  // The reason is optional: if it is missing or not a string it becomes empty, and the root still
  // counts. A longer one is cut to 200 characters.
  return { projectRoot, reason: typeof reason === 'string' ? reason.slice(0, 200) : '' }
}
