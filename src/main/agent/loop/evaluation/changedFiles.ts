import type { PlanStep, ToolExecutionRecord } from '../../../../shared/agent/work'

const asSlashes = (path: string) => path.replaceAll('\\', '/')

/** The files that the steps name as theirs. */
export function collectPlannedTargetFiles(plan: readonly PlanStep[]): string[] {
  return [...new Set(plan.flatMap(({ targetFiles = [] }) => targetFiles.map(asSlashes)))]
}

/** The files that calls have changed or made; a server's tool may only name them in its arguments. */
export function collectWrittenPaths(deeds: readonly ToolExecutionRecord[]): string[] {
  const paths = deeds.flatMap(({ args, changedFiles = [], document }) => {
    const named = args.path ?? args.filePath ?? args.file
    return [...changedFiles, document ?? '', typeof named === 'string' ? named : '']
  })
  return [...new Set(paths.filter(Boolean).map(asSlashes))]
}

/** Whether a file is among those that were written, however much of its path is told. */
export function matchesWrittenPath(file: string, written: readonly string[]): boolean {
  const told = `/${asSlashes(file).replace(/^(?:\.?\/)+/, '')}`
  return written.some((path) => `/${path}`.endsWith(told) || told.endsWith(`/${path.split('/').at(-1)}`))
}
