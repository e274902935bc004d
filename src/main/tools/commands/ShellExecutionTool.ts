import { deployment } from '../../../shared/deployment'
import { currentFolder } from '../../workspace/folders/pathRules'
import { BaseTool } from '../registry/BaseTool'
import type {
  CallEffects,
  ConsentRequest,
  JsonSchema,
  Reach,
  ToolArgs,
  ToolContext,
  ToolDisplay,
} from '../registry/types'
import type { DevServers } from './devServers/DevServers'
import { callEffects } from './effects/callEffects'
import { consentFor } from './guards/judgeCommand'
import { commandPlaceOf } from './commandPlaceOf'
import { reachOf } from './reach/reachOf'
import { firstCdTarget } from './reading/finalFolder'
import { runCommand } from './runCommand'
import { toShellResult, type ShellExecResult } from './toShellResult'
import type { CommandPlace } from './types'

type ShellArgs = { command: string; timeout?: number; cwd?: string }

export class ShellExecutionTool extends BaseTool {
  readonly name = 'shell-exec'
  readonly description = '执行 Shell 命令并返回输出。'
  readonly securityLevel = 'high'
  override readonly display: ToolDisplay = { icon: 'Terminal', label: '运行' }
  /** Each command has a time limit of its own, at which its output is returned. */
  override readonly timeoutMs = Infinity
  private readonly usualLimitMs = givenTimeout() ?? 600_000
  readonly inputSchema: JsonSchema = {
    type: 'object',
    properties: {
      command: { type: 'string' },
      purpose: { type: 'string', description: '为什么运行它，几个字，给用户看' },
      timeout: {
        type: 'number',
        description: `毫秒，默认 ${this.usualLimitMs}${mirrorNote()}`,
      },
      cwd: {
        type: 'string',
        description: '只用于这条命令的工作目录',
      },
    },
    required: ['command'],
  }

  constructor(
    private readonly servers: DevServers,
    private readonly findUnkept?: CommandPlace['findUnkept'],
  ) {
    super()
  }

  override purposeOf({ purpose }: ToolArgs): string | undefined {
    return typeof purpose === 'string' ? purpose.trim().slice(0, 60) || undefined : undefined
  }

  override effects(args: ToolArgs, context: ToolContext): CallEffects {
    return callEffects(String(args.command ?? ''), commandPlaceOf(args, context))
  }

  override consentFor(args: ToolArgs, context: ToolContext): Promise<ConsentRequest | undefined> {
    return consentFor(String(args.command ?? ''), {
      ...commandPlaceOf(args, context),
      findUnkept: this.findUnkept,
    })
  }

  override reachOf(args: ToolArgs, context: ToolContext): Promise<Reach> {
    return reachOf(String(args.command ?? ''), commandPlaceOf(args, context))
  }

  /** Runs the command. Refusals and failures are returned as results, because the model should read them. */
  async execute(args: ShellArgs, context: ToolContext = {}): Promise<ShellExecResult> {
    const { command, timeout = 0 } = args
    const place = commandPlaceOf(args, context)
    const { finalFolder, ...outcome } = await runCommand({
      ...{ command, place, servers: this.servers, signal: context.signal, onOutput: context.onOutput },
      timeoutMs: timeout > 0 ? timeout : this.usualLimitMs,
      clock: context.clock,
      askConsent: null,
    })
    if (outcome.kind === 'stopped') context.onOutput?.(`\n${outcome.reason}\n`) // shown after the live output
    if (outcome.kind === 'refused' && outcome.outside) context.onOutsidePath?.(outcome.outside)
    if (outcome.kind === 'exited' && outcome.blocked) context.onOutsidePath?.(outcome.blocked, true)
    const answer = { ...toShellResult(outcome), cwd: place.folder }
    const current = currentFolder(context)
    // The `cwd` argument only applies to this command, unless the command itself changes the folder.
    const isKept = args.cwd && finalFolder === place.folder && firstCdTarget(command) === undefined
    const next = isKept ? current : (finalFolder ?? current)
    context.onFolderChange?.(next)
    if (next === current) return answer
    const moved = `后续命令和相对路径从 ${next} 开始`
    return { ...answer, note: answer.note ? `${answer.note}\n${moved}` : moved }
  }
}

/** Returns the usual time limit from the environment if it is valid for a timer. */
function givenTimeout(): number | undefined {
  const ms = Number(process.env.QUORVEL_SHELL_TIMEOUT_MS)
  return ms > 0 && ms < 2 ** 31 ? ms : undefined
}

function mirrorNote(): string {
  const { mirrorRegistryUrl } = deployment
  return mirrorRegistryUrl && `；安装依赖时使用 ${new URL(mirrorRegistryUrl).hostname} 镜像`
}
