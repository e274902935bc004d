import { basename } from 'node:path'
import { platform, userInfo } from 'node:os'
import type { PlanStep } from '../../../shared/agent/work'
import { deployment } from '../../../shared/deployment'
import { isSubPath } from '../../base/files/paths'
import { getAppRoot, homeFolder } from '../../base/program/appFolders'
import { getAppSelfDevPorts } from '../../tools/commands/devServers/probes/ownPorts'
import type { ToolDefinition } from '../../tools/registry/types'
import { classifyTask } from '../classify/classifyTask'
import { onlyAsks } from '../classify/onlyAsks'
import { buildExpertRole } from '../loop/orientation/buildExpertRole'
import { buildGoalFilePreview } from '../loop/orientation/buildGoalFilePreview'
import { exploreProjectContext } from '../loop/orientation/exploreProjectContext'
import { goalMemory } from '../memory/GoalMemory'
import { memoryService } from '../memory/MemoryService'
import type { AgentState } from '../task/state/AgentState'
import { formatToolExample, formatToolsForPrompt } from '../toolset/offer'
import { buildTaskCategoryGuide } from './guides/taskCategoryGuide'
import { BUG_FIX_PROCEDURE, loopPrinciples, principlesOfQuestions } from './loopPrinciples'

const snapshotLength = 8000
const lessons = 4

/** What the model has to know for one run of the tool loop, beside the standing rules. */
export async function buildLoopSystemPrompt(
  task: AgentState,
  plan: PlanStep[],
  tools: ToolDefinition[],
): Promise<string> {
  const { goal, workspacePath, allowedPaths, conversationId, visionDesignSpec } = task
  const steps = plan.length === 1 && plan[0]?.description === goal ? [] : plan
  const current = steps.find(({ status }) => status !== 'done') ?? steps[0]
  const mayTakeUpWork = conversationId !== '' && !onlyAsks(goal)
  const [snapshot, preview, experience, unfinished] = await Promise.all([
    exploreProjectContext(workspacePath),
    workspacePath ? buildGoalFilePreview(goal, workspacePath, allowedPaths) : '',
    memoryService.buildMemoryContext(goal || current?.description || '', workspacePath, lessons),
    goalMemory.buildRecoveryContext({ goal, workspacePath, conversationId }, mayTakeUpWork),
  ])
  const principles = loopPrinciples({
    callExample: formatToolExample(tools),
    mirrorHost: deployment.mirrorRegistryUrl && new URL(deployment.mirrorRegistryUrl).hostname,
    ownPorts: getAppSelfDevPorts(),
  })
  return [
    buildExpertRole(goal, workspacePath),
    `\n可用工具：\n${formatToolsForPrompt(tools.map(inShort))}`,
    `\n\n${describeCurrentStep(current)}`,
    `\n\n=== 用户原始需求（全程以此为准，避免偏离目标）===\n${goal || '（未提供）'}`,
    `\n\n=== 执行计划（共 ${steps.length} 步）===\n${planLines(steps)}\n`,
    workspacePath && `\n工作区路径：${workspacePath}`,
    writableFolders(workspacePath, allowedPaths),
    workspacePath &&
      `\n\n=== 项目结构快照（技术栈/入口/目录，修改代码前先对照此确认文件位置）===\n${snapshot.slice(0, snapshotLength)}`,
    preview && `\n\n${preview}\n（以上是本轮开始时的内容；你改过的文件以改后的内容为准。）`,
    '\n注意：shell 中 `cd <目录> && ...` 会在本次任务中持久化——cd 后，后续 file-read/file-write 等相对路径与再次执行的 shell 命令都默认基于 cd 后的目录；回到工作区根需显式 cd。\n',
    machineFacts(),
    visionDesignSpec && `参考图的设计说明：\n${visionDesignSpec}\n\n`,
    experience && `${experience}\n\n`,
    unfinished && `${unfinished}\n\n`,
    verifierSection(task),
    `\n${onlyAsks(goal) ? principlesOfQuestions(principles) : principles + workGuides(task)}`,
  ]
    .filter(Boolean)
    .join('')
}

function workGuides({ category, complexityLevel, goal }: AgentState): string {
  const procedure = classifyTask(goal).type === 'bug-fix' ? BUG_FIX_PROCEDURE : ''
  return buildTaskCategoryGuide(category, complexityLevel, goal) + procedure
}

/** The request itself holds the tools with all their arguments. */
function inShort({ name, description }: ToolDefinition): ToolDefinition {
  return { name, description: description.split('\n', 1)[0] ?? '', input_schema: { type: 'object' } }
}

function describeCurrentStep(step: PlanStep | undefined): string {
  if (!step) return '(请参考初始提示)'
  const { description, actions = [], verification } = step
  const todo = actions.map((action, at) => `${at + 1}. ${action}`).join('\n')
  const text = todo ? `当前步骤「${description}」具体操作：\n${todo}` : `当前步骤：${description}`
  return verification ? `${text}\n验收标准（必须客观达成才算完成本步）：${verification}` : text
}

function planLines(steps: PlanStep[]): string {
  const next = steps.find(({ status }) => status !== 'done')
  return steps
    .map((step, at) => {
      const mark = step.status === 'done' ? '✅' : step === next ? '⏳' : '⏸'
      const proof = step.verification ? `（验收：${step.verification}）` : ''
      return `${mark} 步骤 ${at + 1}: ${step.description}${proof}`
    })
    .join('\n')
}

function writableFolders(workspacePath: string, allowedPaths: string[]): string {
  const folders = [...new Set([workspacePath, ...allowedPaths].filter(Boolean))]
  const list = folders.map((folder) => `- ${folder}`).join('\n') || '- （无可用目录）'
  const own = getAppRoot()
  const isOwn = own !== undefined && workspacePath !== '' && isSubPath(own, workspacePath)
  const warning = isOwn
    ? `\n⚠️ 当前工作区是应用自身目录（${basename(own)}），禁止修改其代码。若目标项目在其他位置，请在任务描述中直接给出目标项目的绝对路径（例如 ${homeFolder()}/Desktop/my-app）。`
    : ''
  return `\n本次任务可写目录（工作区 + 输入框指定，均可直接读写）：\n${list}${warning}`
}

function machineFacts(): string {
  const home = homeFolder()
  return `
当前系统用户名：${userName() ?? basename(home)}
用户家目录：${home}
路径注意：~ 需要展开为完整家目录路径，不要使用 username 等占位符。
操作系统：${platform()}；今天：${new Date().toLocaleDateString('zh-CN')}

`
}

function userName(): string | undefined {
  try {
    return userInfo().username
  } catch {
    return undefined // in a container the user may have no account
  }
}

function verifierSection({ overallStatus, targetPriority, verificationReport }: AgentState): string {
  return `=== 验证器状态（客观门禁结果，以此为准）===
当前整体状态：${overallStatus || 'in-progress'}
本轮行动目标（按优先级选择，必须优先执行）：${targetPriority || '（首次执行，按计划推进）'}
${verificationReport && `门禁明细：\n${verificationReport}`}`
}
