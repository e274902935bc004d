import { messageOf } from '../../../shared/result'
import { deployment } from '../../../shared/deployment'
import { BaseTool } from '../registry/BaseTool'
import type { JsonSchema, ToolContext } from '../registry/types'
import { commandOutputDir, type ShellExecResult } from './commandShell'
import type { DevServers } from './devServers/DevServers'
import { findDevServer, serverName } from './devServers/findDevServer'
import { checkArguments, checkCommand } from './guards/checkCommand'
import { detectInstallCommand, findInstall, INSTALL_TIMEOUT } from './installs/detectInstallCommand'
import { installedNotice } from './installs/installedNotice'
import { takesMirror } from './installs/mirrorRegistry'
import { runInstallWithErrorDetection } from './installs/runInstall'
import { extractCommandFinalCwd } from './reading/finalFolder'
import { runFolderOf } from './runFolder'
import { runPlainCommand } from './runPlainCommand'

type ShellArgs = { command: string; timeout?: number; cwd?: string }

export class ShellExecutionTool extends BaseTool {
  readonly name = 'shell-exec'
  readonly description =
    '在终端执行 Shell 命令并返回输出（默认在工作目录执行）—— 注意！执行前请先用 file-list 确认 cwd 目录存在'
  readonly securityLevel = 'high'
  readonly inputSchema: JsonSchema = {
    type: 'object',
    properties: {
      command: { type: 'string', description: '要执行的 Shell 命令' },
      timeout: {
        type: 'number',
        description: `超时时间(ms)，默认 30000；npm/pnpm/yarn install 等安装命令会自动放宽到 10 分钟${mirrorNote()}`,
      },
      cwd: {
        type: 'string',
        description: '工作目录（请确保目录已存在，建议先通过 file-list 验证路径再传入）',
      },
      killTree: {
        type: 'boolean',
        description:
          '超时或被中止时，连派生出的整棵子进程树一起杀掉（用于 npm run build 等会派生 node/webpack 子进程的命令，避免超时后子进程残留后台导致卡顿）',
      },
    },
    required: ['command'],
  }

  constructor(private readonly devServers: DevServers) {
    super()
  }

  /** Refusals and failures are answers too: the model reads them. */
  async execute(args: ShellArgs, context: ToolContext = {}): Promise<ShellExecResult> {
    const refusal = checkArguments(args.command, args.cwd)
    if (refusal) return refusal
    const place = runFolderOf(args, context)
    const cwd = place.folder
    const harm = checkCommand(args.command, place, context.allowedPaths)
    if (harm) return harm
    const notice = installedNotice(args.command, cwd)
    if (notice) return { success: true, output: notice, cwd }
    try {
      return withNextFolder(await this.run(args, cwd, context.signal), args.command, cwd)
    } catch (error) {
      const stderr = messageOf(error)
      return { success: false, stdout: '', stderr, exitCode: -1, cwd }
    }
  }

  private run(
    { command, timeout: wanted = 0 }: ShellArgs,
    cwd: string,
    signal: AbortSignal | undefined,
  ): Promise<ShellExecResult> {
    const outputDir = commandOutputDir()
    const timeout = wanted > 0 ? wanted : undefined
    const install = detectInstallCommand(command)
    const server = findDevServer(command, cwd)
    if (server) {
      return this.devServers.start({
        ...{ command, cwd, outputDir, signal },
        folder: server.folders[0] ?? cwd,
        name: serverName(server),
        isPrepared: install !== null,
      })
    }
    if (install) {
      const project = findInstall(command, cwd)?.folders[0] ?? cwd
      const options = [
        install.registry && takesMirror(project) && `--registry=${install.registry}`,
        install.fetchFlags,
      ]
      return runInstallWithErrorDetection([command, ...options].filter(Boolean).join(' '), {
        cwd,
        timeout: timeout ?? INSTALL_TIMEOUT,
        outputDir,
        signal,
      })
    }
    const { leftBehind } = this.devServers
    return runPlainCommand(command, { cwd, timeout, outputDir, signal, leftBehind })
  }
}

/** The model's next relative path means another place than the last one. */
function withNextFolder(result: ShellExecResult, command: string, cwd: string): ShellExecResult {
  const next = extractCommandFinalCwd(command, cwd)
  if (!result.success || result.note || next === cwd) return result
  return { ...result, note: `后续命令和相对路径从 ${next} 开始` }
}

function mirrorNote(): string {
  const { mirrorRegistryUrl } = deployment
  return mirrorRegistryUrl && `并注入 ${new URL(mirrorRegistryUrl).hostname} 镜像`
}
