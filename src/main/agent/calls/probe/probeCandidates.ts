import { readFile } from 'node:fs/promises'
import { basename, extname } from 'node:path'
import { runProgram } from '../../../base/processes/childProcess'
import { runCommand } from '../../../tools/commands/runCommand'
import { parseStackFrames, symbolsIn } from '../../../workspace/locate/parseStackFrames'
import { isLoadedBy } from '../../../workspace/locate/probe/isLoadedBy'
import { probeAlone } from '../../../workspace/locate/probe/probeTurn'
import { pageTaskId, runningTasks } from '../../task/runningTasks'
import type { CallSurroundings } from '../PreparedCall'
import { checkSyntax } from '../validation/checkSyntax'
import { findTestRun } from './findTestRun'

const longestMs = 60_000
const mostRuns = 3

/**
 * Which of several files of one name an error speaks of, where only trying tells: the one that is broken, or the one
 * that the task's own failed test run loads. Each question is tried once in a run of the loop.
 */
export function probeCandidates(
  candidates: string[],
  errors: string,
  around: CallSurroundings,
): Promise<string | undefined> {
  const { probes } = around.memory
  const key = candidates.join('\n')
  const answer =
    probes.get(key) ??
    probe(candidates, errors, around).catch((error: unknown) => {
      console.warn('[ToolExecutor] 无法确认报错来自哪个同名文件:', error)
      return undefined
    })
  probes.set(key, answer)
  return answer
}

async function probe(
  candidates: string[],
  errors: string,
  around: CallSurroundings,
): Promise<string | undefined> {
  const frames = parseStackFrames(errors)
  if (frames.length === 0) return undefined
  const signal = AbortSignal.any([around.signal, AbortSignal.timeout(longestMs)])
  return (
    (await findBroken(candidates, symbolsIn(frames), signal)) ??
    (await findLoaded(candidates, around, signal))
  )
}

/** The only one whose syntax is broken where one of the trace's functions stands. */
async function findBroken(
  candidates: string[],
  symbols: string[],
  signal: AbortSignal,
): Promise<string | undefined> {
  if (symbols.length === 0) return undefined
  const broken: string[] = []
  for (const path of candidates) {
    if (signal.aborted) return undefined
    const fault = await syntaxFault(path, signal)
    if (symbols.some((symbol) => fault.includes(symbol))) broken.push(path)
  }
  return broken.length === 1 ? broken[0] : undefined
}

const parsePython = 'import ast, sys; ast.parse(open(sys.argv[1], "rb").read())'

/** What the language itself says, with the line; nothing for a sound file, or without that language on this machine. */
async function syntaxFault(path: string, signal: AbortSignal): Promise<string> {
  if (path.endsWith('.py')) {
    const python = process.platform === 'win32' ? 'python' : 'python3'
    const checked = runProgram(python, ['-c', parsePython, path], { signal, timeoutMs: 10_000 })
    return checked.then(
      ({ stderr }) => stderr,
      () => '',
    )
  }
  if (!/^\.(?:[cm]?[jt]s|[jt]sx)$/.test(extname(path))) return ''
  const text = await readFile(path, 'utf8')
  const fault = await checkSyntax({ name: basename(path), text, isSettings: false })
  return fault && `${fault}\n${text.split('\n')[Number(/\d+/.exec(fault)?.[0]) - 1] ?? ''}`
}

/** The only one that is loaded when the test run that failed runs again. */
async function findLoaded(
  candidates: string[],
  around: CallSurroundings,
  signal: AbortSignal,
): Promise<string | undefined> {
  const name = basename(candidates[0]!)
  const run = findTestRun(name, around)
  if (!run || candidates.length > mostRuns || run.duration * candidates.length > longestMs) return undefined
  const page = pageTaskId(around.task.taskId)
  if (runningTasks().some((task) => task.pageTaskId !== page)) return undefined // its commands would meet the marker
  around.stream.emitStatus('executing', `🔎 正在重跑测试，确认报错来自哪个 ${name}：${run.command}`)
  return probeAlone(async (needed) => {
    const stop = AbortSignal.any([signal, needed])
    const hasEnded = async () => {
      const outcome = await runCommand({ ...run, askConsent: async () => false, signal: stop })
      return outcome.kind === 'exited'
    }
    const loaded: string[] = []
    for (const path of candidates) {
      const isLoaded = stop.aborted ? undefined : await isLoadedBy(path, hasEnded)
      if (isLoaded === undefined) return undefined
      if (isLoaded) loaded.push(path)
    }
    return loaded.length === 1 ? loaded[0] : undefined
  })
}
