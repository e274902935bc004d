import { createRequire } from 'node:module'
import { writeFile, rm } from 'node:fs/promises'
import { delimiter, join } from 'node:path'
import { messageOf } from '../../../shared/result'
import { getDefaultWorkspacePath } from '../../workspace/folders/defaultWorkspace'
import { privateTempFolder } from '../../base/files/privateTempFolder'
import { outputFolderOf, type ResolveOutputDir } from '../../workspace/folders/outputFolder'
import { BaseTool } from '../registry/BaseTool'
import type {
  CallEffects,
  ConsentRequest,
  JsonSchema,
  Reach,
  ToolArgs,
  ToolContext,
  ToolDefinition,
  ToolDisplay,
} from '../registry/types'
import type { DevServers } from './devServers/DevServers'
import { affectedEntries } from './effects/affectedEntries'
import { consentFor } from './guards/judgeCommand'
import { commandPlaceOf } from './commandPlaceOf'
import { reachOf } from './reach/reachOf'
import { runCommand } from './runCommand'
import { isSandboxOn } from './sandbox/sandbox'
import { summaryOf, type Stopped } from './commandOutcome'
import type { CommandPlace, ProgramCall } from './types'

type CodeArgs = { code?: string; language?: string; timeout?: number }

interface CodeResult {
  [field: string]: unknown
  success: boolean
  stdout: string
  stderr: string
  exitCode: number
  /** The reason if finished files go to another folder than usual. */
  note?: string
}

const packagesText =
  '可用 require 加载 jszip（直接改已有 Office 文件里的 XML，其余内容原样保留）、docx 和 pptxgenjs（新建）；工作表的条件格式和下拉框（按此顺序）写在 <hyperlinks>、<printOptions>、<pageMargins> 之前'
const maxOutputLength = 10_485_760

export class CodeExecutionTool extends BaseTool {
  readonly name = 'code-exec'
  override get description() {
    return `用 Node.js ${isSandboxOn() ? '在沙箱中' : ''}执行代码并返回输出。${packagesText}`
  }
  readonly securityLevel = 'high'
  override readonly display: ToolDisplay = { icon: 'Terminal', label: '执行代码' }
  /** The code has a time limit of its own, at which its output is returned. */
  override readonly timeoutMs = Infinity
  readonly inputSchema: JsonSchema = {
    type: 'object',
    properties: {
      code: { type: 'string' },
      language: { type: 'string', enum: ['javascript', 'typescript'] },
      timeout: { type: 'number', description: '毫秒，默认 10000' },
    },
    required: ['code'],
  }

  constructor(
    private readonly resolveOutputDir: ResolveOutputDir,
    private readonly findUnkept?: CommandPlace['findUnkept'],
    private readonly servers?: DevServers,
  ) {
    super()
  }

  override get definition(): ToolDefinition {
    // The description changes when the sandbox is switched on or off.
    if (!this.cachedDefinition?.description.startsWith(this.description)) this.cachedDefinition = undefined
    return super.definition
  }

  override effects(args: ToolArgs, context: ToolContext): CallEffects {
    const call = nodeCall('', String(args.code ?? ''))
    return { ...super.effects(args, context), ...affectedEntries(call, commandPlaceOf({}, context)) }
  }

  override consentFor({ code }: ToolArgs, context: ToolContext): Promise<ConsentRequest | undefined> {
    return consentFor(nodeCall('', String(code ?? '')), {
      ...commandPlaceOf({}, context),
      findUnkept: this.findUnkept,
    })
  }

  override reachOf({ code }: ToolArgs, context: ToolContext): Promise<Reach> {
    return reachOf(nodeCall('', String(code ?? '')), commandPlaceOf({}, context))
  }

  async execute({ code, language, timeout }: CodeArgs, context: ToolContext = {}): Promise<CodeResult> {
    if (!code) return failed('错误：缺少 code 参数，请提供要执行的代码')
    const fallbackDir = outputFolderOf(getDefaultWorkspacePath())
    const { dir, reason } = await this.resolveOutputDir(context, { fallbackDir })
    const timeoutMs = timeout || 10_000
    try {
      const file = await writeScript(language === 'typescript' ? await withoutTypes(code) : code)
      const outcome = await runCommand({
        command: nodeCall(file, code),
        place: commandPlaceOf({}, context),
        askConsent: null,
        servers: this.servers,
        timeoutMs,
        clock: context.clock,
        maxOutput: maxOutputLength,
        outputDir: dir,
        env: { NODE_PATH: packageFolders() },
        signal: context.signal,
        onOutput: context.onOutput,
      }).finally(() => rm(file, { force: true }).catch(() => {})) // the operating system deletes temporary files later
      if (outcome.kind === 'exited' && outcome.blocked) context.onOutsidePath?.(outcome.blocked, true)
      const answer = summaryOf(outcome)
      if (outcome.kind === 'stopped')
        answer.stderr = [outcome.stderr, stopTexts(timeoutMs)[outcome.by]].filter(Boolean).join('\n')
      return { ...answer, ...(reason && { note: reason }) }
    } catch (error) {
      return failed(messageOf(error))
    }
  }
}

/** Defines `require` in modules, too, because Node runs code with `await` outside of functions as a module. */
const defineRequire =
  'data:text/javascript,import{createRequire}from"node:module";globalThis.require=createRequire(process.argv[1])'

function nodeCall(file: string, code: string): ProgramCall {
  return { program: process.execPath, args: ['--import', defineRequire, file], code }
}

function stopTexts(timeoutMs: number): Record<Stopped['by'], string> {
  return {
    timeout: `代码执行超时（${timeoutMs}ms）`,
    abort: '代码执行已被中止',
    output: '代码输出过多，已终止',
  }
}

/** Writes the code to a new file that no other call uses. */
async function writeScript(code: string): Promise<string> {
  const folder = privateTempFolder('code-exec')
  for (let time = Date.now(); ; time++) {
    const file = join(folder, `exec-${time}.js`)
    try {
      await writeFile(file, code, { flag: 'wx' })
      return file
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
    }
  }
}

/**
 * Removes the types from TypeScript code, because older versions of Node can't run it. The compiler is only imported
 * here, because it is large.
 */
async function withoutTypes(code: string): Promise<string> {
  const { default: ts } = await import('typescript')
  const { ESNext: module } = ts.ModuleKind
  const { outputText } = ts.transpileModule(code, {
    compilerOptions: { module, target: ts.ScriptTarget.ES2023 },
  })
  return outputText
}

/** Returns the search path for packages, so that scripts can use those that come with the program. */
function packageFolders(): string {
  const own = createRequire(import.meta.url).resolve.paths('package') ?? []
  return [process.env.NODE_PATH, ...own].filter(Boolean).join(delimiter)
}

function failed(stderr: string): CodeResult {
  return { success: false, stdout: '', stderr, exitCode: -1 }
}
