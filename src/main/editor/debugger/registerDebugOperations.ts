/*
 * Connects the `debug.*` operations of the bridge to running debug sessions. A start fills in the
 * variables, checks the configuration, creates a session and keeps it under a new id, which the
 * page passes to the later operations. The session reports states, bound breakpoints and output
 * through callbacks, which are sent to the window that started it. A session is forgotten when it
 * stops or fails to start; after that, its id gets empty, false or null answers instead of errors.
 */
import { resolve } from 'node:path'
import type { DebugApi, LaunchConfig } from '../../../shared/hostApi/debug'
import { failure } from '../../../shared/result'
import { isFolder } from '../../base/files/fileEntry'
import { absolutePath } from '../../workspace/folders/pathRules'
import type { Bridge } from '../../bridge/bridge'
import type { ShellWindow } from '../../bridge/ShellWindow'
import { DebugSession } from './DebugSession'
import { buildLaunchCommand, usualPort } from './launchCommand'
import { fillVariables, missingFile } from './launchVariables'

/** Loaded at first use, because the parser for these files isn't needed at startup. */
const launchConfigs = () => import('./launchConfigs')

/** Registers `debug.*`. Returns a function that ends all running programs. */
export function registerDebugOperations(bridge: Bridge): () => Promise<unknown> {
  const sessions = new Map<string, DebugSession>()
  let count = 0

  const start = async (
    window: ShellWindow,
    folder: string,
    config: LaunchConfig,
  ): ReturnType<DebugApi['start']> => {
    const problem = problemOf(config, folder)
    if (problem) return failure(problem)
    // The counter keeps ids apart even if two programs start within the same millisecond.
    const sessionId = `session-${++count}-${Date.now()}`
    const session = new DebugSession(
      folder,
      { ...config, cwd: config.cwd && resolve(folder, config.cwd) },
      {
        onState: (state) => {
          // `forget` is declared further down, so the constructor mustn't call this callback
          // itself; it can first be called from `session.start` on.
          if (state.state === 'stopped') forget()
          bridge.send(window, 'debug', 'onStateChange', { sessionId, ...state })
        },
        onBound: (filePath, line) =>
          bridge.send(window, 'debug', 'onBreakpointBound', { sessionId, filePath, line }),
        onOutput: (text, type) => bridge.send(window, 'debug', 'onOutput', { sessionId, text, type }),
      },
    )
    sessions.set(sessionId, session)
    // A page that is closed or reloaded can no longer control its program, so the program is ended
    // with it.
    const forgetPage = window.onPageGone(() => void session.stop())
    const forget = () => {
      sessions.delete(sessionId)
      forgetPage()
    }
    try {
      // `problemOf` has already built a command from this configuration, so the result isn't
      // undefined here. The session passes in the configuration to use, whose port may differ from
      // the written one.
      await session.start((config) => buildLaunchCommand(config, config.cwd || folder)!)
      return { success: true, sessionId, pid: session.pid }
    } catch (error) {
      forget()
      return failure(error)
    }
  }

  /** Returns an operation that controls a paused or running program. Its result is whether the program has obeyed. */
  const step =
    (name: 'continueExecution' | 'pause' | 'stepOver' | 'stepInto' | 'stepOut') =>
    async (sessionId: string) => {
      // There is no client for an unknown or ended session, nor for one without a debugger; the
      // answer is then false, as for a command that fails.
      const client = sessions.get(sessionId)?.client
      return client
        ? client[name]().then(
            () => true,
            () => false,
          )
        : false
    }

  bridge.handle('debug', {
    start: (folder, config, currentFile) => {
      // The variables are filled before the check, so a file variable still left afterwards means
      // that no file is open.
      const place = absolutePath(folder)
      return start(
        bridge.callingWindow()!,
        place,
        fillVariables(config, { folder: place, file: currentFile }),
      )
    },
    async stop(sessionId) {
      const session = sessions.get(sessionId)
      await session?.stop()
      return { success: session !== undefined }
    },
    acknowledge: (sessionId, length) => sessions.get(sessionId)?.drawn(length),
    continue: step('continueExecution'),
    pause: step('pause'),
    stepOver: step('stepOver'),
    stepInto: step('stepInto'),
    stepOut: step('stepOut'),
    // The answer is an empty list if there is no debugger to set breakpoints in.
    setBreakpoints: async (sessionId, filePath, lines) =>
      (await sessions.get(sessionId)?.client?.setBreakpoints(filePath, lines)) ?? [],
    // A request that fails, like one without a session, shows no variables instead of an error.
    getVariables: async (sessionId, frameId) =>
      (await sessions
        .get(sessionId)
        ?.client?.getScopeVariables(frameId)
        .catch(() => [])) ?? [],
    evaluate: async (sessionId, frameId, expression) =>
      (await sessions
        .get(sessionId)
        ?.client?.evaluate(frameId, expression)
        .catch(() => null)) ?? null,
    getPauseData: (sessionId) => sessions.get(sessionId)?.pause ?? null,
    readLaunchConfig: async (folder) => (await launchConfigs()).readLaunchConfig(absolutePath(folder)),
    addLaunchConfigs: async (folder, configs) =>
      (await launchConfigs()).addLaunchConfigs(absolutePath(folder), configs),
    generateBuiltin: async (folder, currentFile) =>
      (await launchConfigs()).generateBuiltinConfigs(absolutePath(folder), currentFile),
  })
  // Copies the sessions first, because each one removes itself from the map as it stops.
  return () => Promise.all([...sessions.values()].map((session) => session.stop()))
}

/**
 * Returns the first reason why a configuration can't be started, or undefined. It runs before a
 * session exists, so a refusal leaves nothing to undo.
 */
function problemOf(config: LaunchConfig, folder: string): string | undefined {
  const variable = missingFile(config)
  if (variable) return `这个配置里有 ${variable}：请先打开要运行的文件`
  const cwd = resolve(folder, config.cwd || '.')
  if (!buildLaunchCommand(config, cwd)) return '无法解析启动命令，请检查配置'
  if (!isFolder(cwd)) return `工作目录不存在: ${cwd}`
  // A missing port or 0 means the usual one and passes the check.
  const port = config.inspectPort || usualPort
  // The port becomes part of a flag, in which a whole address would open the debugger to the network.
  if (config.inspect && !(Number.isInteger(port) && port >= 1 && port <= 65_535))
    return `inspectPort 应是 1 到 65535 的整数: ${port}`
  return undefined
}
