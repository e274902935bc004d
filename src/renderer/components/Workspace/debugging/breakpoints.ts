import type { DebugBreakpoint } from '../../../../shared/hostApi/debug'
import { KeyedQueue } from '../../../../shared/KeyedQueue'
import { useDebug, type EditorBreakpoint } from './useDebug'

/** Sets one, or takes it away. */
export async function toggleBreakpoint(filePath: string, line: number): Promise<void> {
  const isIt = (point: EditorBreakpoint) => point.filePath === filePath && point.line === line
  useDebug.setState(({ breakpoints }) => ({
    breakpoints: breakpoints.some(isIt)
      ? breakpoints.filter((point) => !isIt(point))
      : [...breakpoints, { filePath, line }],
  }))
  await sendBreakpoints(filePath)
}

const turns = new KeyedQueue()

/** All of a file, after those that were sent before: else some of these would stay. Answers where they stand. */
export const sendBreakpoints = (filePath: string): Promise<DebugBreakpoint[]> =>
  turns.run(filePath, async () => {
    const { sessionId, breakpoints } = useDebug.getState()
    const lines = breakpoints.filter((point) => point.filePath === filePath).map(({ line }) => ({ line }))
    return sessionId ? hostApi.debug.setBreakpoints(sessionId, filePath, lines) : []
  })

/** Breakpoints go with their lines when the text changes. */
export function moveBreakpoints(filePath: string, lines: number[]): void {
  useDebug.setState(({ breakpoints }) => ({
    breakpoints: [
      ...breakpoints.filter((point) => point.filePath !== filePath),
      ...[...new Set(lines)].map((line) => ({ filePath, line })),
    ],
  }))
}
