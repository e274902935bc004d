import { BaseTool, NO_REACH } from '../../registry/BaseTool'
import type { ConsentRequest, JsonSchema, Reach, ToolContext, ToolDisplay } from '../../registry/types'
import { summaryOf } from '../commandOutcome'
import { consentFor } from '../guards/judgeCommand'
import { packageManagerOf } from '../packageManager'
import { workspaceOf } from '../../../workspace/folders/pathRules'
import { commandPlaceOf } from '../commandPlaceOf'
import { reachOf } from '../reach/reachOf'
import { readManifest, scriptsOf } from '../projectFiles'
import { runCommand } from '../runCommand'
import type { CommandPlace } from '../types'
import { DEPLOY_PLATFORMS, deployGuide, type DeployPlatform } from './deployPlatforms'

type DeployArgs = { platform?: string }

interface DeployResult {
  [field: string]: unknown
  success: boolean
  deployed: boolean
  platform?: string
  output?: string
  detail?: string
}

const timeoutLimitMs = 180_000
const maxOutputLength = 8_388_608

export class DeployTool extends BaseTool {
  readonly name = 'deploy'
  readonly description = '用项目自带的部署脚本把它部署到线上；没有脚本时返回部署指引。'
  readonly securityLevel = 'medium'
  override readonly display: ToolDisplay = { icon: 'Globe', label: '部署' }
  /** Longer than the deployment's own limit, so that this one applies first. */
  override readonly timeoutMs = timeoutLimitMs + 20_000
  readonly inputSchema: JsonSchema = {
    type: 'object',
    properties: {
      platform: {
        type: 'string',
        description: 'vercel、cloudbase、edgeone、netlify 或 gh-pages；默认自动探测',
      },
    },
  }

  constructor(private readonly findUnkept?: CommandPlace['findUnkept']) {
    super()
  }

  /** Asks for consent, because the project's own script could do anything. */
  override async consentFor(args: DeployArgs, context: ToolContext): Promise<ConsentRequest | undefined> {
    const place = commandPlaceOf({ cwd: workspaceOf(context) }, context)
    const { command } = planOf(args, place.folder)
    return command ? consentFor(command, { ...place, findUnkept: this.findUnkept }) : undefined
  }

  /** Always reports that data is sent, because a project's script could deploy to any server. */
  override async reachOf(args: DeployArgs, context: ToolContext): Promise<Reach> {
    const place = commandPlaceOf({ cwd: workspaceOf(context) }, context)
    const { command } = planOf(args, place.folder)
    if (!command) return NO_REACH
    const { reads, sends } = await reachOf(command, place)
    return { reads, sends: sends.length > 0 ? sends : [{ to: '部署脚本指定的服务器', isAlwaysAsked: true }] }
  }

  async execute(args: DeployArgs, context: ToolContext = {}): Promise<DeployResult> {
    const place = commandPlaceOf({ cwd: workspaceOf(context) }, context)
    const { platform, command } = planOf(args, place.folder)
    if (!command) {
      const detail = platform
        ? `${platform} 部署失败：package.json 中没有可用的 deploy 脚本，请先添加（例如 gh-pages -d dist）。`
        : deployGuide
      return { success: false, deployed: false, ...(platform && { platform }), detail }
    }
    const { isDone, output } = await runDeployCommand(command, place, context)
    const answer = { success: isDone, deployed: isDone, output }
    if (!platform) {
      const detail = isDone
        ? '已通过项目自带 deploy 脚本完成部署'
        : 'deploy 脚本执行失败，请查看上方输出定位问题'
      return { ...answer, detail }
    }
    if (isDone) return { ...answer, platform }
    const detail = `${platform} 部署失败，通常是因为未登录或未初始化项目。请按提示完成登录后重试。`
    return { ...answer, platform, detail }
  }
}

/** Returns the command that deploys the project: its own script, or else that of the platform. */
function planOf({ platform = '' }: DeployArgs, folder: string): { platform?: string; command?: string } {
  const manifest = readManifest(folder)
  if (hasDeployScript(manifest)) return { command: `${packageManagerOf(folder)} run deploy` }
  const found = findPlatform(platform.toLowerCase(), manifest)
  return { platform: found?.name, command: found?.command }
}

function hasDeployScript(manifest: Record<string, unknown>): boolean {
  const script = scriptsOf(manifest).find(([name]) => name === 'deploy')?.[1]
  return Boolean(script) && script !== 'echo "Error: no deploy specified"'
}

function findPlatform(wanted: string, manifest: Record<string, unknown>): DeployPlatform | undefined {
  if (wanted) return DEPLOY_PLATFORMS.find(({ name }) => name.toLowerCase().includes(wanted))
  const scripts = scriptsOf(manifest).map(([name, script]) => `${name}: ${script}\n`)
  const text = `${scripts.join('')} ${Object.keys(manifest).join(' ')}`
  return DEPLOY_PLATFORMS.find(({ pattern }) => pattern.test(text))
}

async function runDeployCommand(command: string, place: CommandPlace, { signal, onOutput }: ToolContext) {
  const outcome = await runCommand({
    ...{ command, place, signal, onOutput },
    askConsent: null,
    // Confirms the download of the platform's program, because there is no one to answer.
    env: { npm_config_yes: 'true' },
    timeoutMs: timeoutLimitMs,
    maxOutput: maxOutputLength,
  })
  const { success, stdout, stderr } = summaryOf(outcome)
  return { isDone: success, output: (stdout + stderr).trim().slice(0, 4000) }
}
