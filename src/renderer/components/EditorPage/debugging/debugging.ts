import type {
  DebugBreakpoint,
  DebugCallFrame,
  DebugStateEvent,
  LaunchConfig,
  PauseData,
} from '../../../../shared/hostApi/debug'
import { failure, type Unsubscribe } from '../../../../shared/result'
import { fileNameOf } from '../../../fileTypes/fileTypes'
import { askToChoose } from '../../controls/overlays/ask'
import { showToast } from '../../controls/overlays/Toast'
import { folderPath } from '../folder/useFolder'
import { showBottomTab } from '../layout/useLayout'
import { openPathInTab } from '../tabs/openFile'
import { activeTab } from '../tabs/useTabs'
import { saveSilently } from '../tabs/saveTab'
import { appendDebugOutput } from './console/consoleLines'
import { markBound, resetBreakpoints, sendBreakpoints, WHY_UNBOUND } from './breakpoints'
import { useDebug } from './useDebug'

const NOT_PAUSED = { callStack: [], frameId: null, variables: [] }

/** Events that arrive before `debug.start` has returned the id of their session. */
let earlyEvents: DebugStateEvent[] = []
let starting: ReturnType<typeof hostApi.debug.start> | undefined

/** The result of sending the breakpoints. The program waits at its first line until they are set. */
let placedBreakpoints: Promise<DebugBreakpoint[]> = Promise.resolve([])

/** Starts a configuration and stops the program that this page is debugging. */
export async function startDebugging(config: LaunchConfig, file = activeTab()?.path): Promise<void> {
  if (config.preLaunchTask && !(await mayStartWithoutTask(config.name, config.preLaunchTask))) return
  const folder = folderPath()
  const { state, sessionId: former } = useDebug.getState()
  if (!folder || state === 'starting') return
  earlyEvents = []
  useDebug.setState({ state: 'starting', sessionId: null, config, file, ...NOT_PAUSED })
  showBottomTab('debug-console')
  starting = replaceSession(former, folder, config, file)
  const started = await starting
  if (!started.success) {
    endSession()
    appendDebugOutput(`[调试] 启动失败: ${started.error}\n`, 'stderr')
    return showToast(`❌ 启动失败: ${started.error}`)
  }
  useDebug.setState({ state: 'running', sessionId: started.sessionId })
  placedBreakpoints = placeBreakpoints()
  for (const event of earlyEvents) void handleEvent(event) // all at once, so that they stay in order
  showToast(former ? `↻ 已重启: ${config.name}` : `▶ 调试已启动: ${config.name}`)
  if (config.type !== 'node' && useDebug.getState().breakpoints.length > 0)
    appendDebugOutput('[调试] 断点只在类型为 node 的配置里起作用\n', 'system')
}

/** Asks before a program is started without the task, usually a build, that its configuration wants to run first. */
async function mayStartWithoutTask(name: string, task: string): Promise<boolean> {
  const choice = await askToChoose({
    title: `「${task}」不会运行`,
    message: `「${name}」要先运行任务「${task}」，这里不支持。请先在终端里运行它，否则调试的可能是旧的程序。`,
    choices: [{ label: '已经运行过，开始调试', answer: true }],
  })
  return choice ?? false
}

async function replaceSession(former: string | null, folder: string, config: LaunchConfig, file?: string) {
  try {
    await saveSilently() // the program should run with the latest changes
    if (former) await hostApi.debug.stop(former)
    return await hostApi.debug.start(folder, config, file)
  } catch (error) {
    return failure(error)
  }
}

async function placeBreakpoints(): Promise<DebugBreakpoint[]> {
  const files = new Set(useDebug.getState().breakpoints.map(({ filePath }) => filePath))
  return (await Promise.all([...files].map(sendBreakpoints))).flat()
}

export async function stopDebugging(): Promise<void> {
  await starting // the session's id is unknown until then
  const { sessionId } = useDebug.getState()
  if (!sessionId) return
  await hostApi.debug.stop(sessionId)
  // A session that had already ended sends no "stopped" event.
  if (useDebug.getState().sessionId === sessionId) endSession()
}

export async function restartDebugging(): Promise<void> {
  const { config, file } = useDebug.getState()
  if (config) await startDebugging(config, file)
}

const step = (name: 'continue' | 'pause' | 'stepOver' | 'stepInto' | 'stepOut') => async () => {
  const { sessionId } = useDebug.getState()
  if (sessionId) await hostApi.debug[name](sessionId)
}

export const continueDebugging = step('continue')
export const pauseDebugging = step('pause')
export const stepOver = step('stepOver')
export const stepInto = step('stepInto')
export const stepOut = step('stepOut')

/** Returns whether a frame has a source file; the runtime's internal code has none. */
const hasSourceFile = ({ source }: DebugCallFrame) => /^(?:[a-z]:)?[\\/]/i.test(source.path)

/** Selects a stack frame, shows its line in the editor and loads its variables. */
export async function selectFrame(frameId: string, isAutomatic = false): Promise<void> {
  const { sessionId, callStack } = useDebug.getState()
  const frame = callStack.find(({ id }) => id === frameId)
  if (!sessionId || !frame) return
  useDebug.setState({ frameId })
  const { name, path } = frame.source
  if (hasSourceFile(frame))
    void openPathInTab(path, name, { line: frame.line, column: frame.column, isAutomatic })
  const variables = await hostApi.debug.getVariables(sessionId, frameId)
  // The frames of the next pause may have the same ids, so compare the whole call stack.
  const now = useDebug.getState()
  if (now.callStack === callStack && now.frameId === frameId) useDebug.setState({ variables })
}

/** Evaluates an expression in the selected frame. Returns undefined if the program isn't paused. */
export async function evaluate(expression: string): Promise<string | undefined> {
  const { sessionId, frameId } = useDebug.getState()
  if (!sessionId || !frameId) return undefined
  return (await hostApi.debug.evaluate(sessionId, frameId, expression)) ?? undefined
}

export function listenToDebugger(): Unsubscribe {
  const unsubscribes = [
    hostApi.debug.onStateChange((event) => void handleEvent(event)),
    hostApi.debug.onBreakpointBound(({ sessionId, filePath, line }) => {
      if (sessionId === useDebug.getState().sessionId) markBound(filePath, line, true)
    }),
    hostApi.debug.onOutput(({ sessionId, text, type }) => {
      appendDebugOutput(text, type)
      void hostApi.debug.acknowledge(sessionId, text.length)
    }),
  ]
  return () => unsubscribes.forEach((unsubscribe) => unsubscribe())
}

async function handleEvent(event: DebugStateEvent): Promise<void> {
  const { sessionId, state } = useDebug.getState()
  if (state === 'starting') return void earlyEvents.push(event)
  if (event.sessionId !== sessionId) return
  if (event.state === 'stopped') return endSession()
  if (event.state === 'running') return useDebug.setState({ state: 'running', ...NOT_PAUSED })
  if (event.reason === 'Break on start' && (await shouldContinueAtStart(event))) return continueDebugging()
  if (useDebug.getState().sessionId !== sessionId) return // ended while the breakpoints were being set
  const { callFrames } = event
  useDebug.setState({ state: 'paused', ...NOT_PAUSED, callStack: callFrames })
  const frame = callFrames.find(hasSourceFile) ?? callFrames[0]
  if (frame) await selectFrame(frame.id, true)
}

/**
 * Returns whether the program is paused at its first line
 * only to wait for its breakpoints, and should continue.
 */
async function shouldContinueAtStart({ callFrames }: PauseData): Promise<boolean> {
  const placed = await placedBreakpoints
  const [frame] = callFrames
  const isAtBreakpoint = placed.some(
    ({ filePath, line }) => filePath === frame?.source.path && line === frame.line,
  )
  return placed.length > 0 && !isAtBreakpoint
}

function endSession(): void {
  useDebug.setState({ state: 'idle', sessionId: null, config: null, ...NOT_PAUSED })
  const unbound = resetBreakpoints().map(({ filePath, line }) => `${fileNameOf(filePath)}:${line}`)
  if (unbound.length > 0)
    appendDebugOutput(`[调试] 断点没有生效：${unbound.join('、')}。${WHY_UNBOUND}\n`, 'system')
}
