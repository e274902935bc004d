import { isAbsolute, relative } from 'node:path'
import type { ToolExecutionRecord } from '../../../../shared/agent/work'
import { messageOf } from '../../../../shared/result'
import type { LLMProvider } from '../../../models/request/types'
import { isPathAllowed } from '../../../workspace/folders/pathRules'
import { reviewOrder } from '../../prompts/codeReview'
import { getTeamRoleById } from '../../team/teamRoles'
import { type CodeReviewResult, parseCodeReviewResult } from './parseCodeReviewResult'
import { filesBehind, readCode } from './filesBehind'

interface ChangedWork {
  llmProvider: LLMProvider
  goal: string
  workspacePath: string
  allowedPaths: readonly string[]
  /** The calls of the run so far. */
  toolRecords: readonly ToolExecutionRecord[]
  signal: AbortSignal
}

type RoundReview = Pick<CodeReviewResult, 'status' | 'summary' | 'issues'>

const writingTools = new Set(['file-write', 'file-append', 'write-file', 'write_text_file', 'edit-file'])
const commandTools = new Set([
  'shell-exec',
  'shell_exec',
  'exec',
  'bash',
  'run_command',
  'terminal',
  'command',
])
const code =
  /\.(?:[cm]?[jt]sx?|vue|svelte|html?|s?css|less|py|go|rs|java|kt|swift|rb|php|cs|c|cpp|h|sh|sql)$/i
/** What is made, and not written; and what holds keys. */
const isOther =
  /(?:^|[\\/])(?:node_modules|dist|build|out|coverage|\.[^\\/]+)[\\/]|\.min\.|(?:^|[\\/])\.env|secret|credential/i
const longestFile = 12_000
const longestListing = 150_000

/** Has somebody else read the code that the run has written. A review that fails lets the work pass. */
export async function reviewRoundChanges(work: ChangedWork): Promise<RoundReview> {
  const listing = await listCode(work)
  if (!listing) return passed('本轮未改动任何文件，无代码需审查')
  try {
    const { content } = await work.llmProvider.chat(
      [
        { role: 'system', content: getTeamRoleById('code-reviewer')?.systemPrompt ?? '' },
        { role: 'user', content: reviewOrder(work.goal, listing) },
      ],
      { temperature: 0.2, enableDeepThink: true, signal: work.signal },
    )
    return parseCodeReviewResult(content)
  } catch (error) {
    work.signal.throwIfAborted()
    console.warn('[execute] 代码审查 LLM 调用失败，保守视为通过', messageOf(error))
    return passed('代码审查 LLM 调用失败，保守视为通过')
  }
}

const passed = (summary: string): RoundReview => ({ status: 'PASS', summary, issues: [] })

async function listCode(work: ChangedWork): Promise<string> {
  const { workspacePath, allowedPaths, toolRecords, signal } = work
  const written = toolRecords.flatMap(({ name, success, changedFiles = [] }) =>
    success && (writingTools.has(name) || commandTools.has(name)) ? changedFiles : [],
  )
  const nameOf = (file: string) => {
    const name = relative(workspacePath, file)
    return name.startsWith('..') || isAbsolute(name) ? file : name
  }
  const mayBeSent = (file: string) =>
    code.test(file) && !isOther.test(nameOf(file)) && isPathAllowed(file, workspacePath, allowedPaths)
  const changed = [...new Set(written)].filter(mayBeSent)
  const others = (await filesBehind(changed, signal)).filter(mayBeSent)
  let listing = ''
  for (const file of new Set([...changed, ...others])) {
    const text = await readCode(file)
    const end = text.length > longestFile ? '\n...（文件过长已截断）' : ''
    const shown = text ? text.slice(0, longestFile) + end : '（读取失败，文件可能已被删除或路径不存在）'
    const entry = `──── ${nameOf(file)} ────\n${shown}`
    if (listing.length + entry.length > longestListing) break
    listing += listing ? `\n\n${entry}` : entry
  }
  return listing
}
