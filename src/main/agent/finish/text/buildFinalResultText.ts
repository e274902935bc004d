import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { GateResult, GeneratedFile } from '../../../../shared/agent/work'
import { textOf } from '../../../models/request/messageContent'
import { SHELL_TOOL } from '../../../tools/registry/toolNames'
import type { AgentState } from '../../task/state/AgentState'
import { isComplete, itemsOf } from '../../work/progress'
import { actionsOf, hasFileLanding, namesFault, wasDeclined } from '../../work/evidence'
import { openTasksOf } from '../../work/openTasks'
import { findLeftoverTempFiles } from '../findLeftoverTempFiles'
import { tellingPart } from '../../verify/checks/tellingPart'
import { buildTaskSummary } from './buildTaskSummary'
import { humanizeEvalText } from '../../answers/humanizeEvalText'

/** The task's answer: the model's last words, then what was done, or honestly why it isn't finished. */
export async function buildFinalResultText(state: AgentState, files: GeneratedFile[]): Promise<string> {
  const said = state.messages.findLast((message) => message.role === 'assistant' && textOf(message).trim())
  const raw = said ? textOf(said) : state.finalResult
  const answer = raw.replace(/【思考过程】[^]*?【\/思考过程】|【\/?回答】/g, '').trim()
  const body = humanizeEvalText(answer)
  const told = isComplete(state)
    ? [body || '任务执行完成', buildTaskSummary(state, files), buildFollowUpSuggestions(state, files)]
    : [body, buildIncompleteReasons(state, files, body)]
  const parts = [...told, checkNotes(state.gateResults), await buildLeftoverHint(state)]
  return parts.filter(Boolean).join('\n\n')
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

/** Steps that only say to go on tell nobody what is missing. */
const saysNothing = /^(?:继续任务|继续|续任务|任务|continue|处理剩余|继续处理)\s*$/i
const mostEntries = 20
/** As Markdown has it; a bare one joins two lines. */
const lineBreak = '  \n'

/** An answer that ends with a question, or with what the user is to give. */
const asksUser =
  /(?:[?？]|(?:请|需要|麻烦)(?:您|你)?(?:先|再)?(?:告诉|提供|确认|选择|说明|给出|补充)[^。！!?？\n]*)[。！!\s]*$/

function buildIncompleteReasons(state: AgentState, files: GeneratedFile[], body: string): string {
  const items = itemsOf(state)
  const open = items.filter(({ status }) => status !== 'done')
  const done = items.length - open.length
  // Without a plan of its own the task has one step: the goal, which the user knows.
  if (items.length === 1 && items[0]?.name === state.goal) {
    if (asksUser.test(body)) return '您回复之后，我会接着做。'
    const needed = neededBy(state, body)
    return needed || `❌ 任务未完成。\n${faultOf(state) ?? whatWasDone(state, files)}`
  }
  const headline =
    done > 0
      ? `⚠️ 任务未完全完成：共 ${items.length} 项已完成 ${done} 项，剩余 ${open.length} 项未完成。`
      : `❌ 任务未完成：共 ${items.length} 项均未完成。`
  const names = open.map(({ name, status, reason = '' }) => {
    const why = reason.split('\n')[0]?.slice(0, 120)
    return `· ${name}${status === 'failed' ? '（已失败）' : ''}${why && `：${why}`}`
  })
  const isUnmarked = open.every(({ status, reason }) => status !== 'failed' && !reason)
  const isUnnamed = open.every(({ name }) => saysNothing.test(name)) && files.length > 0
  const entries = isUnnamed ? files.map(({ name, path }) => `· 已改动：${name}（${path}）`) : names
  return [
    headline,
    '',
    '【未完成的具体原因】',
    '未完成项：',
    ...entries.slice(0, mostEntries),
    '',
    reasonOf(state, files, isUnmarked),
  ].join(lineBreak)
}

/** What the model has left open as its last act, unless it has just said so. */
function neededBy({ toolExecutions }: AgentState, body: string): string {
  const unsaid =
    openTasksOf(toolExecutions)?.tasks.filter(({ task, why = task }) => !body.includes(why)) ?? []
  const names = unsaid.map(({ task, why }) => (why ? `${task}（${why}）` : task))
  return names.length > 0 ? `接下来还需要：${names.join('；')}` : ''
}

export const notAllowed = '没有得到你的同意，所以什么都没有做'

function faultOf(state: AgentState): string | undefined {
  if (wasDeclined(state)) return notAllowed
  const broken = Object.values(state.gateResults).find(({ ok, calls }) => !ok && calls !== undefined)
  if (broken) {
    const quote = tellingPart(broken.detail, 800).replaceAll('```', "'''")
    return `系统校验报错（真实失败原因）：\n\`\`\`\n${quote}\n\`\`\``
  }
  const report = state.verificationReport.trim()
  if (namesFault(report)) return `系统校验报错（真实失败原因）：\n${report.slice(0, 800)}`
  const { consecutiveEvalNo: refusals, maxConsecutiveEvalNo, toolExecutions } = state
  if (refusals >= (maxConsecutiveEvalNo || 4) && hasFileLanding(toolExecutions))
    return `系统校验无具体代码报错，但连续 ${refusals} 次自我评估「未完成」已被收敛：代码已接通并落盘，仅「运行期能否真实对话」需由你启动应用（如 npm run dev）验证——这属于你的验证步骤，非代码缺陷。若启动后对话异常，把报错发我即可继续修。`
  return undefined
}

function whatWasDone({ toolExecutions }: AgentState, files: GeneratedFile[]): string {
  const names = files.slice(0, 10).map(({ name }) => name)
  if (names.length > 0)
    return `已经改动了 ${names.join('、')}。如果结果符合预期，就不用再做什么；要继续处理，回我「继续」即可。`
  const hasRun = actionsOf(toolExecutions).length > 0
  return `${hasRun ? '运行过命令，但没有改动文件。' : '没有改动文件，也没有运行命令。'}要再试一次，回我「继续」即可。`
}

function reasonOf(state: AgentState, files: GeneratedFile[], isUnmarked: boolean): string {
  const fault = faultOf(state)
  if (fault) return fault
  const successes = actionsOf(state.toolExecutions).length
  const names = files.slice(0, 10).map(({ name }) => name)
  const written = files.length > 0 ? `、已落盘 ${files.length} 个文件（${names.join('、')}）` : ''
  return [
    ...(isUnmarked ? [unmarkedSteps] : []),
    successes > 0
      ? `本次会话有 ${successes} 次成功工具执行${written}；如果结果符合预期，就不用再做什么。`
      : '本次会话没有成功落地任何写/执行操作，这些步骤很可能确实未完成。',
    '要继续处理未完成部分，回我「继续」即可。',
  ].join('\n')
}

const unmarkedSteps =
  '系统校验无具体代码报错。注意：上面列出的是**计划中未被标记完成**的步骤——标记由执行过程主动输出（回复末尾的 `true` 或未完成任务数组），**标记缺失不等于该步骤没做**。'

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
