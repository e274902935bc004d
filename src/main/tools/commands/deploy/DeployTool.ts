import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { BaseTool } from '../../registry/BaseTool'
import type { JsonSchema, ToolContext, ToolDisplay } from '../../registry/types'
import { summaryOf } from '../commandOutcome'
import { placeOf } from '../placeOf'
import { readManifest, scriptsOf } from '../projectFiles'
import { runCommand } from '../runCommand'
import type { CommandPlace } from '../types'
import { DEPLOY_PLATFORMS, deployGuide, type DeployPlatform } from './deployPlatforms'

interface DeployAnswer {
  [field: string]: unknown
  success: boolean
  deployed: boolean
  platform?: string
  output?: string
  detail?: string
}

const longestDeployMs = 180_000
const longestOutput = 8_388_608

export class DeployTool extends BaseTool {
  readonly name = 'deploy'
  readonly description =
    '将项目部署到线上（Vercel / CloudBase / EdgeOne Pages / Netlify 等）。仅当验证器判定状态为 deploy-ready（构建、测试、安全、覆盖率全部通过）后才应调用。会优先使用项目自带部署脚本，否则给出部署指引。'
  readonly securityLevel = 'medium'
  override readonly display: ToolDisplay = { icon: 'Globe', label: '部署' }
  /** Time for the deployment's own limit to end it first. */
  override readonly timeoutMs = longestDeployMs + 20_000
  readonly inputSchema: JsonSchema = {
    type: 'object',
    properties: {
      platform: {
        type: 'string',
        description:
          '可选：指定部署平台（vercel / cloudbase / edgeone / netlify / gh-pages）。不传则自动探测',
      },
    },
  }

  async execute({ platform = '' }: { platform?: string }, context: ToolContext = {}): Promise<DeployAnswer> {
    const place = placeOf({ cwd: '.' }, context)
    const { folder } = place
    const manifest = readManifest(folder)
    const deploy = (command: string) => runDeployCommand(command, place, context)
    if (hasDeployScript(manifest)) {
      const { isDone, output } = await deploy(`${managerOf(folder)} run deploy`)
      const detail = isDone
        ? '已通过项目自带 deploy 脚本完成部署'
        : 'deploy 脚本执行失败，请查看上方输出定位问题'
      return { success: isDone, deployed: isDone, output, detail }
    }
    const found = findPlatform(platform.toLowerCase(), manifest)
    if (!found) return { success: false, deployed: false, detail: deployGuide }
    const { name, command } = found
    if (!command) {
      const detail = `${name} 部署失败：package.json 中没有可用的 deploy 脚本，请先添加（例如 gh-pages -d dist）。`
      return { success: false, deployed: false, platform: name, detail }
    }
    const { isDone, output } = await deploy(command)
    if (isDone) return { success: true, deployed: true, platform: name, output }
    const detail = `${name} 部署失败，通常是因为未登录或未初始化项目。请按提示完成登录后重试。`
    return { success: false, deployed: false, platform: name, output, detail }
  }
}

function hasDeployScript(manifest: Record<string, unknown>): boolean {
  const script = scriptsOf(manifest).find(([name]) => name === 'deploy')?.[1]
  return Boolean(script) && script !== 'echo "Error: no deploy specified"'
}

function managerOf(folder: string): string {
  if (existsSync(join(folder, 'pnpm-lock.yaml'))) return 'pnpm'
  return existsSync(join(folder, 'yarn.lock')) ? 'yarn' : 'npm'
}

function findPlatform(wanted: string, manifest: Record<string, unknown>): DeployPlatform | undefined {
  if (wanted) return DEPLOY_PLATFORMS.find(({ name }) => name.toLowerCase().includes(wanted))
  const scripts = scriptsOf(manifest).map(([name, script]) => `${name}: ${script}\n`)
  const text = `${scripts.join('')} ${Object.keys(manifest).join(' ')}`
  return DEPLOY_PLATFORMS.find(({ trace }) => trace.test(text))
}

async function runDeployCommand(command: string, place: CommandPlace, { signal, onOutput }: ToolContext) {
  const outcome = await runCommand({
    ...{ command, place, signal, onOutput },
    askConsent: null,
    // Nobody is there to agree to the download of the platform's program.
    env: { npm_config_yes: 'true' },
    timeoutMs: longestDeployMs,
    maxOutput: longestOutput,
  })
  const { success, stdout, stderr } = summaryOf(outcome)
  return { isDone: success, output: (stdout + stderr).trim().slice(0, 4000) }
}
