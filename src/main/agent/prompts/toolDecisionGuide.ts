import { isDeepStrictEqual } from 'node:util'
import type { PlanStep } from '../../../shared/agent/work'
import { READ_TOOL_NAMES } from '../../tools/registry/readToolNames'

export interface RecentToolCall {
  name: string
  success: boolean
  args: Record<string, unknown>
}

interface ToolDecisionGuideInput {
  goal?: string
  /** From 0. */
  iteration?: number
  workspacePath?: string
  /** The goal wants a project made from nothing. */
  isNewProject?: boolean
  /** The goal is done with an answer: nobody has to write. */
  onlyAsks?: boolean
  /** The latest last. */
  recentToolCalls?: readonly RecentToolCall[]
  /** Files whose content the model has before it, in the order in which they were first read. */
  readFiles?: readonly string[]
  plan?: readonly PlanStep[]
}

/** So many equal calls in a row are too many. */
const MAX_CONSECUTIVE_REPEAT = 3

const MAX_GUIDE_CHARS = 1800
const MAX_GUIDE_SECTION_CHARS = 900
const longestGoal = 500
const mostReadFiles = 15
const mostSteps = 10

const WHOLE_WRITES = new Set(['file-write', 'write_text_file', 'file-create'])
const GUIDE_WRITE_TOOLS = new Set([...WHOLE_WRITES, 'replace-in-file', 'file-append'])
const exploring = /file-read|file-list|file-search|content-search|list-dir/i

const closeOutReminder = `收尾纪律：声明【评估】YES 前，逐文件核对本次会话是否真的对每个你声称改过的文件发起过写工具并收到 success=true；不要把"读过的文件"当成"改过的文件"。改完要真实验证，优先运行时冒烟测试；无法运行就说明原因。不要只凭 grep/node --check 收尾。`

/** What a round's request tells the model of where it stands. The most urgent comes first, and what finds no room is left out. */
export function buildToolDecisionGuide(input: ToolDecisionGuideInput): string {
  const sections = [
    abnormalSection(input),
    ...stateSections(input),
    readFilesSection(input.readFiles),
    planSection(input.plan),
    closeOutReminder,
  ].filter((section) => section !== undefined)
  const taken: string[] = []
  let total = 0
  for (const section of sections.map(shortened)) {
    if (taken.length > 0 && total + section.length > MAX_GUIDE_CHARS) continue
    taken.push(section)
    total += section.length + 1
  }
  const omitted = sections.length - taken.length
  if (omitted > 0)
    taken.push(
      `（本轮引导因篇幅省略 ${omitted} 条一般性提醒；以执行计划与上面的事实为准，不要因此反复自证。）`,
    )
  return taken.join('\n')
}

function stateSections(input: ToolDecisionGuideInput): (string | undefined)[] {
  const { workspacePath, isNewProject, iteration = 0, recentToolCalls = [] } = input
  const goal = cleanGuideText(input.goal, longestGoal)
  return [
    workspacePath
      ? `当前工作区路径：${workspacePath}。所有涉及文件/目录的工具参数必须基于该真实路径，禁止臆造 /workspace 之类不存在的绝对路径；不确定时先用 file-list 确认目录确实存在。`
      : undefined,
    isNewProject
      ? '【从零创建新项目】不要探查工作区里其他已有项目/目录，直接在工作区下新建项目目录（目录名取任务语义化名字），从骨架文件开始创建；file-list 只用于查看你自己刚建的项目。'
      : undefined,
    goal ? `任务目标：「${goal}」` : undefined,
    `当前执行轮次：第 ${iteration + 1} 轮。`,
    recentResults(recentToolCalls),
  ]
}

function recentResults(calls: readonly RecentToolCall[]): string {
  const last = calls.at(-1)
  if (!last) return '尚未调用工具：先判断是否需要工具协助；能用已有信息直接回答的就不要调用。'
  const results = calls.slice(-3).map(({ name, success }) => `「${name}」${success ? '成功' : '失败'}`)
  const advice = last.success
    ? '上一调用成功：若已满足当前步骤验收标准且无后续必要动作，直接收敛，不要为调用而调用。'
    : '上一调用未达预期：先分析错误输出定位根因，修正参数后再试，严禁原样重复同一调用。'
  return `最近工具执行结果：${results.join('，')}。${advice}`
}

/** Only what is no ordinary work: several edits of a file, or its pages one after another, are. */
function abnormalSection(input: ToolDecisionGuideInput): string | undefined {
  const { recentToolCalls: calls = [], readFiles = [], onlyAsks } = input
  const written = findConsecutiveSameFile(calls, MAX_CONSECUTIVE_REPEAT, (call) =>
    WHOLE_WRITES.has(call.name) ? pathOf(call) : undefined,
  )
  if (written)
    return `⚠️ 你已连续 ${written.count} 次成功写入同一文件「${written.file}」。该文件已落盘且无新需求时不要再整体重写；确有修改请用 replace-in-file 做增量修改。`
  const read = findConsecutiveSameFile(calls, MAX_CONSECUTIVE_REPEAT, (call) =>
    READ_TOOL_NAMES.has(call.name) ? pathOf(call) : undefined,
  )
  if (read && hasEqualCalls(calls.slice(-read.count)))
    return `⚠️ 你已连续 ${read.count} 次读取同一文件「${read.file}」且无新进展。请按「已读文件快照」的标注决定（没有快照时，读到的内容就在上文）：✏️（已改过，内容是最新的）或 📖（未改动，内容已在上下文中）的，不要再读，直接用来构造 oldString；只有 ⚠️（内容在压缩后未保留），或怀疑文件被外部改动时，才重读一次——这时重读是允许且必要的。`
  const isOnlyLooking =
    calls.length >= 4 &&
    calls.slice(-4).every(({ name }) => exploring.test(name)) &&
    !calls.some(({ name }) => GUIDE_WRITE_TOOLS.has(name))
  if (isOnlyLooking && !onlyAsks && readFiles.length > 0)
    return `【读够了就写】你已读取 ${readFiles.length} 个文件，上下文足够判断要改/写哪些代码——不要再翻目录或重读来「再确认」，立即动手写（file-write 新建 / replace-in-file 定点改）。`
  return undefined
}

/** The file that the last `count` calls were about, when they all did the same to it and succeeded. */
function findConsecutiveSameFile(
  calls: readonly RecentToolCall[],
  count: number,
  fileOf: (call: RecentToolCall) => string | undefined,
): { file: string; count: number } | undefined {
  const last = calls.slice(-count)
  const first = last[0]
  const file = first && fileOf(first)
  if (!file || last.length < count) return undefined
  const isSame = last.every((call) => call.success && call.name === first.name && fileOf(call) === file)
  return isSame ? { file, count } : undefined
}

function pathOf({ args }: RecentToolCall): string | undefined {
  const path = args.path ?? args.filePath
  return typeof path === 'string' ? path : undefined
}

function hasEqualCalls(calls: readonly RecentToolCall[]): boolean {
  return calls.some((call, at) => calls.slice(at + 1).some(({ args }) => isDeepStrictEqual(args, call.args)))
}

function readFilesSection(files: readonly string[] = []): string | undefined {
  if (files.length === 0) return undefined
  return [
    '【已读取文件·内容已在上下文中，可直接引用】',
    ...files.slice(-mostReadFiles).map((path) => `- ${path}`),
    ...(files.length > mostReadFiles ? [`（仅列最近 ${mostReadFiles} 个，更早读取的同理已缓存）`] : []),
  ].join('\n')
}

function planSection(plan: readonly PlanStep[] = []): string | undefined {
  const open = plan
    .map((step, at) => ({ ...step, number: at + 1 }))
    .filter(({ status }) => status !== 'done')
    .slice(0, mostSteps)
  if (open.length === 0) return undefined
  const steps = open.map(({ number, status, description, actions }) => {
    const mark = status === 'failed' ? '❌' : status === 'running' ? '🔄' : '⬜'
    const todo = actions?.length ? `（行动：${actions.join('；')}）` : ''
    return `${number}. ${mark} ${cleanGuideText(description, 80)}${todo}`
  })
  return [
    `【执行计划·剩余 ${open.length} 步（共 ${plan.length} 步）】`,
    ...steps,
    '推进第一个未完成步骤：需要编辑/新建文件就落实该编辑，别停在"再看看"。',
  ].join('\n')
}

function shortened(section: string): string {
  if (section.length <= MAX_GUIDE_SECTION_CHARS) return section
  return `${section.slice(0, MAX_GUIDE_SECTION_CHARS)}…（本段过长已截断）`
}

/** One line without code blocks and Markdown's marks. */
function cleanGuideText(text = '', limit: number): string {
  return text
    .replace(/```.*?```/gs, ' ')
    .replace(/[#>*_`~|]/g, ' ')
    .replace(/\s+/g, ' ')
    .trim()
    .slice(0, limit)
}
