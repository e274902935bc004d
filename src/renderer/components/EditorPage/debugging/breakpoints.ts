import type { DebugBreakpoint } from '../../../../shared/hostApi/debug'
import { KeyedQueue } from '../../../../shared/KeyedQueue'
import { movedPath } from '../../../fileTypes/paths'
import { useDebug, type EditorBreakpoint } from './useDebug'

export const WHY_UNBOUND =
  '程序没有载入这里的代码。如果它运行的是编译后的文件，请在编译时打开 source map，或者把断点设在编译后的文件里'

/** Adds a breakpoint, or removes the one on this line. */
export async function toggleBreakpoint(filePath: string, line: number): Promise<void> {
  const isSame = (point: EditorBreakpoint) => point.filePath === filePath && point.line === line
  useDebug.setState(({ breakpoints }) => ({
    breakpoints: breakpoints.some(isSame)
      ? breakpoints.filter((point) => !isSame(point))
      : [...breakpoints, { filePath, line }],
  }))
  await sendBreakpoints(filePath)
}

const queue = new KeyedQueue()

/**
 * Sends all breakpoints of a file to the debugger and returns their states. Requests for the same file run
 * one after another, because each replaces the whole list.
 */
export const sendBreakpoints = (filePath: string): Promise<DebugBreakpoint[]> =>
  queue.run(filePath, async () => {
    const { sessionId, breakpoints } = useDebug.getState()
    const lines = breakpoints.filter((point) => point.filePath === filePath).map(({ line }) => ({ line }))
    if (!sessionId) return []
    const set = await hostApi.debug.setBreakpoints(sessionId, filePath, lines)
    set.forEach(({ isBound }, at) => markBound(filePath, lines[at]!.line, isBound))
    return set
  })

export function markBound(filePath: string, line: number, isBound: boolean): void {
  useDebug.setState(({ breakpoints }) => ({
    breakpoints: breakpoints.map((point) =>
      point.filePath === filePath && point.line === line ? { ...point, isBound } : point,
    ),
  }))
}

/** Resets the breakpoints after the program has ended. Returns those for which it never loaded any code. */
export function resetBreakpoints(): EditorBreakpoint[] {
  const { breakpoints } = useDebug.getState()
  useDebug.setState({ breakpoints: breakpoints.map(({ filePath, line }) => ({ filePath, line })) })
  return breakpoints.filter(({ isBound }) => isBound === false)
}

/** Moves a file's breakpoints when its text changes. `lines` are their new lines, in the same order. */
export function moveBreakpoints(filePath: string, lines: number[]): void {
  useDebug.setState(({ breakpoints }) => {
    const others = breakpoints.filter((point) => point.filePath !== filePath)
    const own = breakpoints.filter((point) => point.filePath === filePath)
    const moved = lines.map((line, at) => ({ ...own[at], filePath, line }))
    return { breakpoints: [...others, ...new Map(moved.map((point) => [point.line, point])).values()] }
  })
}

/** Sets breakpoints at exactly these lines of a file. */
export function setBreakpointLines(filePath: string, lines: number[]): void {
  useDebug.setState(({ breakpoints }) => ({
    breakpoints: [
      ...breakpoints.filter((point) => point.filePath !== filePath),
      ...lines.map((line) => ({ filePath, line })),
    ],
  }))
}

/** Updates the breakpoints when a file, or a folder that contains it, is renamed. */
export function updateBreakpointPaths(from: string, to: string): void {
  useDebug.setState(({ breakpoints }) => ({
    breakpoints: breakpoints.map((point) => ({ ...point, filePath: movedPath(point.filePath, from, to) })),
  }))
}
