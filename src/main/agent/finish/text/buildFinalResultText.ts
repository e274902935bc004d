import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { TurnEnding } from '../../../../shared/agent/ending'
import type { GateResult, GeneratedFile } from '../../../../shared/agent/work'
import { textOf } from '../../../models/request/messageContent'
import { SHELL_TOOL } from '../../../tools/registry/toolNames'
import type { AgentState } from '../../task/state/AgentState'
import { findLeftoverTempFiles } from '../findLeftoverTempFiles'
import { tellingPart } from '../../verify/checks/tellingPart'
import { buildTaskSummary } from './buildTaskSummary'

/** The task's answer: the model's last words, then what was done, or what speaks against calling it done. */
export async function buildFinalResultText(
  state: AgentState,
  files: GeneratedFile[],
  ending: TurnEnding,
): Promise<string> {
  const said = state.messages.findLast((message) => message.role === 'assistant' && textOf(message).trim())
  const raw = said ? textOf(said) : state.finalResult
  const body = raw.replace(/【思考过程】[^]*?【\/思考过程】|【\/?回答】/g, '').trim()
  const told =
    ending.kind === 'done' ? [buildTaskSummary(state, files), buildFollowUpSuggestions(state, files)] : []
  const parts = [
    body,
    ...told,
    describeOpen(ending, state.gateResults, body),
    checkNotes(state.gateResults),
    await buildLeftoverHint(state),
  ]
  return parts.filter(Boolean).join('\n\n') || '任务执行完成'
}

function buildFollowUpSuggestions(
  { toolExecutions, gateResults, workspacePath }: AgentState,
  files: GeneratedFile[],
): string {
  const holds = (name: string) => existsSync(join(workspacePath, name))
  const commands = toolExecutions.flatMap(({ name, args }) =>
    name === SHELL_TOOL ? [String(args.command ?? '').toLowerCase()] : [],
  )
  const hasWrittenCode = toolExecutions.some(({ changedFiles = [] }) =>
    changedFiles.some((path) => code.test(path)),
  )
  const suggestions = [
    hasWrittenCode &&
      commands.length === 0 &&
      !gateResults.test?.detail &&
      holds('package.json') &&
      '运行构建和测试验证改动（npm run build / npm test）',
    hasWrittenCode && holds('.git') && '提交代码并推送（git commit / git push）',
    files.length >= 3 && '补充 README 说明文档，方便后续维护',
    commands.some((command) => /\bnpm i(?:nstall)?\b/.test(command)) && '运行 npm audit 检查依赖安全漏洞',
  ].filter((suggestion) => suggestion !== false)
  if (suggestions.length === 0) return ''
  return ['💡 后续建议：', ...suggestions.map((suggestion, at) => `${at + 1}. ${suggestion}`)].join('\n')
}

const code = /\.(?:[cm]?[jt]sx?|vue|svelte|py|go|rs|java|kt|cs|c|cpp|h|swift|rb|php)$/i

/** As Markdown has it; a bare one joins two lines. */
const lineBreak = '  \n'

function describeOpen(ending: TurnEnding, gates: Record<string, GateResult>, body: string): string {
  if (ending.kind === 'waiting') return body.includes(ending.need) ? '' : ending.need
  if (ending.kind !== 'unfinished') return ''
  const broken = Object.values(gates).find(({ ok, isMinor, calls }) => !ok && !isMinor && calls !== undefined)
  const quote = broken && tellingPart(broken.detail, 800).replaceAll('```', "'''")
  const reasons = ['⚠️ 任务未完成：', ...ending.reasons.map((reason) => `· ${reason}`)].join(lineBreak)
  return quote ? `${reasons}\n\n\`\`\`\n${quote}\n\`\`\`` : reasons
}

/** What stopped nothing and yet is no success, such as a test that failed before the task began. */
function checkNotes(gates: Record<string, GateResult>): string {
  return Object.values(gates)
    .flatMap(({ note }) => (note ? [`⚠️ ${note}`] : []))
    .join('\n')
}

async function buildLeftoverHint({ workspacePath, taskStartedAt }: AgentState): Promise<string> {
  const names = (await findLeftoverTempFiles(workspacePath, taskStartedAt)).map(({ name }) => name)
  if (names.length === 0) return ''
  return `🧹 提示：工作区根目录还留有本次任务产生的临时文件：${names.join('、')}。它们不属于交付内容，可自行删除（或让我删掉）。`
}
