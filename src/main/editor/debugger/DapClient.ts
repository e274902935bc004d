import type { Protocol } from 'devtools-protocol'
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping'
import { setTimeout as wait } from 'node:timers/promises'
import { fileURLToPath, pathToFileURL } from 'node:url'
import { WebSocket } from 'ws'
import type {
  BreakpointLine,
  DebugBreakpoint,
  DebugCallFrame,
  DebugVariable,
  PauseData,
} from '../../../shared/hostApi/debug'
import { KeyedQueue } from '../../../shared/KeyedQueue'
import { realPathOf } from '../../base/files/paths'
import { formatValue } from './formatValue'
import { SourceMaps, type CodePlace } from './SourceMaps'

type Commands = ProtocolMapping.Commands
type CallFrame = Protocol.Debugger.CallFrame
type RemoteObject = Protocol.Runtime.RemoteObject

interface Request {
  resolve(result: unknown): void
  reject(error: Error): void
  timer: NodeJS.Timeout
}

interface Listeners {
  onPaused(pause: PauseData): void
  onResumed(): void
  /** Called when the program loads the code of an existing breakpoint. */
  onBound(filePath: string, line: number): void
  /** Called for an uncaught error, at which the program pauses. */
  onException(text: string): void
}

const connectMs = 10_000
const answerMs = 30_000
const mostVariables = 50
/** A program that runs no code for this time counts as idle. */
const idleMs = 300
/** How long to look for user code in a program that runs only the runtime's own. */
const maxSeekMs = 2000

/** Debugs a running Node program over the inspector protocol. */
export class DapClient {
  private lastId = 0
  private readonly requests = new Map<number, Request>()
  private readonly inspectorIds = new Map<string, string[]>()
  /** Breakpoints whose code isn't loaded yet, by the inspector's ids. */
  private readonly unbound = new Map<string, BreakpointLine & { filePath: string }>()
  /** Breakpoints whose code was loaded after they were set. */
  private readonly resolved = new Set<string>()
  private readonly settingBreakpoints = new KeyedQueue()
  /** The call frames of the current pause. */
  private frames: CallFrame[] = []
  private mainContext?: number
  /** Whether the user has requested a pause, even if no code of theirs is running. */
  private isPausing = false
  /** When the search for user code began, and when it last stopped in the runtime's own code. */
  private seeking = { since: 0, last: 0 }
  /** The scripts by id, because pauses refer to them only by id. */
  private readonly scripts = new Map<string, { url: string; mapUrl?: string }>()

  private constructor(
    private readonly socket: WebSocket,
    private readonly sourceMaps: SourceMaps,
    private readonly listeners: Listeners,
  ) {
    socket.on('message', (data) => this.receive(String(data)))
    socket.on('close', () => this.failAll())
  }

  /** `address` must come from the program itself, because another program may listen on the same port. */
  static connect(address: string, folder: string, listeners: Listeners): Promise<DapClient> {
    const socket = new WebSocket(address, { handshakeTimeout: connectMs, perMessageDeflate: false })
    return new Promise((resolve, reject) => {
      socket.once('open', () => resolve(new DapClient(socket, new SourceMaps(folder), listeners)))
      socket.on('error', reject)
    })
  }

  /** Enables the debugger. The last command starts the program, which then pauses at its first line. */
  async enableDebugger(): Promise<void> {
    await this.send('Debugger.enable', {})
    await this.send('Runtime.enable')
    await this.send('Debugger.setPauseOnExceptions', { state: 'uncaught' })
    await this.send('Runtime.runIfWaitingForDebugger')
  }

  disconnect(): void {
    this.socket.close()
  }

  /** Sets the breakpoints of a file. Calls run one after another, so that an earlier one can't undo a later one. */
  setBreakpoints = (filePath: string, lines: BreakpointLine[]): Promise<DebugBreakpoint[]> =>
    this.settingBreakpoints.run(filePath, () => this.replaceBreakpoints(filePath, lines))

  private async replaceBreakpoints(filePath: string, lines: BreakpointLine[]): Promise<DebugBreakpoint[]> {
    const former = this.inspectorIds.get(filePath) ?? []
    this.inspectorIds.set(filePath, [])
    for (const breakpointId of former) {
      this.unbound.delete(breakpointId)
      this.resolved.delete(breakpointId)
    }
    for (const breakpointId of former)
      await this.send('Debugger.removeBreakpoint', { breakpointId }).catch(() => {}) // it no longer exists
    const breakpoints: DebugBreakpoint[] = []
    for (const line of lines) breakpoints.push(await this.setBreakpoint(filePath, line))
    return breakpoints
  }

  /** Sets a breakpoint in the file and in all files that were compiled from it. */
  private async setBreakpoint(
    filePath: string,
    { line, condition }: BreakpointLine,
  ): Promise<DebugBreakpoint> {
    const own = { path: realPathOf(filePath), line: line - 1, column: 0 }
    const ids: string[] = []
    let column = 1
    let boundLine: number | undefined
    for (const place of [own, ...(await this.sourceMaps.compiledFrom({ path: filePath, line: line - 1 }))]) {
      const url = pathToFileURL(place.path).href
      const at = { url, lineNumber: place.line, columnNumber: place.column, condition }
      const set = await this.send('Debugger.setBreakpointByUrl', at).catch(() => undefined)
      if (!set) continue
      ids.push(set.breakpointId)
      const [location] = set.locations
      if (!location) continue
      const found = this.sourcePlace(location)
      boundLine ??= found.line + 1
      column = found.column + 1
    }
    this.inspectorIds.get(filePath)?.push(...ids)
    // The code may have been loaded before the response arrived.
    const isBound = boundLine !== undefined || ids.some((id) => this.resolved.has(id))
    if (!isBound) for (const id of ids) this.unbound.set(id, { filePath, line })
    const id = breakpointIdOf(filePath, line)
    const enabled = ids.length > 0
    return { id, filePath, line: boundLine ?? line, condition, enabled, isBound, ...(enabled && { column }) }
  }

  continueExecution = () => this.send('Debugger.resume', {})
  stepOver = () => this.seek('Debugger.stepOver', {})
  stepInto = () => this.seek('Debugger.stepInto', { breakOnAsyncCall: false })
  stepOut = () => this.seek('Debugger.stepOut')

  async pause(): Promise<void> {
    this.isPausing = true
    await this.seek('Debugger.pause')
    do await wait(idleMs)
    while (this.isPausing && this.isSeeking())
    if (!this.isPausing) return
    // The program is waiting, and can only pause when code runs. This command runs some as soon as the program
    // continues.
    this.send('Runtime.evaluate', { expression: '0 //# sourceURL=node:idle' }).catch(() => {})
  }

  /** Sends a command that continues until the next user code. */
  private seek: DapClient['send'] = (...command) => {
    const now = Date.now()
    this.seeking = { since: now, last: now }
    return this.send(...command)
  }

  private isSeeking(): boolean {
    const { since, last } = this.seeking
    return Date.now() - last < idleMs && Date.now() - since < maxSeekMs
  }

  /** Returns the variables that are visible in a frame: the innermost first, and `this` last. */
  async getScopeVariables(frameId: string): Promise<DebugVariable[]> {
    const frame = this.frames.find(({ callFrameId }) => callFrameId === frameId)
    if (!frame) return []
    const variables = new Map<string, RemoteObject>()
    for (const { type, object } of frame.scopeChain) {
      if (type === 'global' || !object.objectId) continue
      const { objectId } = object
      const { result } = await this.send('Runtime.getProperties', { objectId, ownProperties: true })
      for (const { name, value } of result)
        if (value && !variables.has(name) && !wrapperNames.has(name)) variables.set(name, value)
    }
    if (frame.this.type !== 'undefined') variables.set('this', frame.this)
    return [...variables]
      .slice(0, mostVariables)
      .map(([name, value]) => ({ name, value: formatValue(value), type: value.type }))
  }

  async evaluate(frameId: string, expression: string): Promise<string> {
    const { result, exceptionDetails } = await this.send('Debugger.evaluateOnCallFrame', {
      callFrameId: frameId,
      expression,
    })
    if (exceptionDetails) return withoutStack(formatValue(result))
    return (await this.jsonOf(result)) ?? formatValue(result)
  }

  /** Returns a plain object as JSON, which is more informative than its description. */
  private async jsonOf({ objectId, className, subtype }: RemoteObject): Promise<string | undefined> {
    if (!objectId || subtype || className !== 'Object') return undefined
    const functionDeclaration = 'function () { return JSON.stringify(this) }'
    const { result } = await this.send('Runtime.callFunctionOn', { objectId, functionDeclaration })
    return result.type === 'string' ? (result.value as string) : undefined // undefined if circular
  }

  private send<Name extends keyof Commands>(
    method: Name,
    ...[params]: Commands[Name]['paramsType']
  ): Promise<Commands[Name]['returnType']> {
    if (this.socket.readyState !== WebSocket.OPEN) return Promise.reject(new Error('未连接到调试器'))
    const id = ++this.lastId
    return new Promise((resolve, reject) => {
      const timer = setTimeout(() => {
        this.requests.delete(id)
        reject(new Error(`V8 Inspector 请求超时: ${method}`))
      }, answerMs)
      this.requests.set(id, { resolve, reject, timer })
      this.socket.send(JSON.stringify({ id, method, params: params ?? {} }))
    })
  }

  private receive(text: string): void {
    const { id, result, error, method, params } = JSON.parse(text) as {
      id?: number
      result?: unknown
      error?: { message?: string }
      method?: string
      params?: unknown
    }
    if (method) return this.handleEvent(method, params)
    const request = this.requests.get(id!)
    if (!request) return
    this.requests.delete(id!)
    clearTimeout(request.timer)
    if (error) request.reject(new Error(error.message ?? 'V8 Inspector error'))
    else request.resolve(result)
  }

  private handleEvent(method: string, params: unknown): void {
    switch (method) {
      case 'Debugger.paused':
        return this.handlePause(params as Protocol.Debugger.PausedEvent)
      case 'Debugger.scriptParsed': {
        const { scriptId, url, sourceMapURL: mapUrl } = params as Protocol.Debugger.ScriptParsedEvent
        return void this.scripts.set(scriptId, { url, mapUrl })
      }
      case 'Debugger.breakpointResolved': {
        const { breakpointId } = params as Protocol.Debugger.BreakpointResolvedEvent
        this.resolved.add(breakpointId)
        const bound = this.unbound.get(breakpointId)
        this.unbound.delete(breakpointId)
        return bound && this.listeners.onBound(bound.filePath, bound.line)
      }
      case 'Debugger.resumed':
        this.frames = []
        return this.listeners.onResumed()
      case 'Runtime.executionContextCreated':
        this.mainContext ??= (params as Protocol.Runtime.ExecutionContextCreatedEvent).context.id
        return
      case 'Runtime.executionContextDestroyed':
        // The program has ended, but waits for the debugger to disconnect.
        if (
          (params as Protocol.Runtime.ExecutionContextDestroyedEvent).executionContextId === this.mainContext
        )
          this.disconnect()
    }
  }

  private handlePause({ reason, callFrames, data }: Protocol.Debugger.PausedEvent): void {
    const isUserCode = (frame: CallFrame) => !this.urlOf(frame).startsWith('node:')
    // When stepping or pausing, continue to the user's code instead of showing the runtime's own.
    if (stepReasons.has(reason) && !isUserCode(callFrames[0]!)) {
      const willReachUserCode = callFrames.some(isUserCode) || this.isSeeking()
      this.seeking.last = Date.now()
      if (willReachUserCode || !this.isPausing)
        return void this.send(willReachUserCode ? 'Debugger.stepOut' : 'Debugger.resume').catch(() => {}) // it has ended
      callFrames = []
    }
    this.isPausing = false
    this.frames = callFrames
    if (reason === 'exception' || reason === 'promiseRejection')
      this.listeners.onException(withoutStack(formatValue(data as RemoteObject | undefined)))
    this.listeners.onPaused({ reason, callFrames: callFrames.map((frame) => this.readFrame(frame)) })
  }

  private urlOf = ({ location }: CallFrame): string => this.scripts.get(location.scriptId)?.url ?? ''

  private readFrame(frame: CallFrame): DebugCallFrame {
    const { callFrameId, functionName, location } = frame
    const { path, line, column } = this.sourcePlace(location)
    return {
      id: callFrameId,
      name: functionName || '(anonymous)',
      source: { name: path.split(/[\\/]/).findLast(Boolean) ?? path, path },
      line: line + 1,
      column: column + 1,
    }
  }

  /** Returns the position in the source file from which the code was compiled. */
  private sourcePlace({ scriptId, lineNumber, columnNumber = 0 }: Protocol.Debugger.Location): CodePlace {
    const { url = '', mapUrl } = this.scripts.get(scriptId) ?? {}
    const place = { path: pathOf(url), line: lineNumber, column: columnNumber }
    return this.sourceMaps.sourceOf(place, mapUrl) ?? place
  }

  private failAll(): void {
    for (const { reject, timer } of this.requests.values()) {
      clearTimeout(timer)
      reject(new Error('调试会话已断开'))
    }
    this.requests.clear()
  }
}

function pathOf(url: string): string {
  try {
    return url.startsWith('file://') ? fileURLToPath(url) : url
  } catch {
    return url // a program can give its scripts any name
  }
}

/** The reason of a pause after a step. It depends on the version of Node. */
const stepReasons = new Set(['other', 'step'])

/** Variables that Node defines in every CommonJS module. */
const wrapperNames = new Set(['exports', 'require', 'module', '__filename', '__dirname'])

const breakpointIdOf = (filePath: string, line: number) => `bp-${filePath}:${line}`

/** Returns the message of an error, without its stack. */
const withoutStack = (text: string) => text.split(/\n\s+at /, 1)[0]!
