import type { BreakpointLine } from '../../../../shared/hostApi/debug'
import { useDebug, type EditorBreakpoint } from './useDebug'

/** Sets one, or takes it away. */
export async function toggleBreakpoint(filePath: string, line: number): Promise<void> {
  const isIt = (point: EditorBreakpoint) => point.filePath === filePath && point.line === line
  useDebug.setState(({ breakpoints }) => ({
    breakpoints: breakpoints.some(isIt)
      ? breakpoints.filter((point) => !isIt(point))
      : [...breakpoints, { filePath, line }],
  }))
  const { sessionId } = useDebug.getState()
  if (sessionId) await hostApi.debug.setBreakpoints(sessionId, filePath, linesOf(filePath))
}

export const linesOf = (filePath: string): BreakpointLine[] =>
  useDebug
    .getState()
    .breakpoints.filter((point) => point.filePath === filePath)
    .map(({ line }) => ({ line }))

/** Breakpoints go with their lines when the text changes. */
export function moveBreakpoints(filePath: string, lines: number[]): void {
  useDebug.setState(({ breakpoints }) => ({
    breakpoints: [
      ...breakpoints.filter((point) => point.filePath !== filePath),
      ...[...new Set(lines)].map((line) => ({ filePath, line })),
    ],
  }))
}
