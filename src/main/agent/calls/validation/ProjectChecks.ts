import { basename, dirname } from 'node:path'
import { readText } from '../../../workspace/files/readText'
import { mayRunProgramsOf } from '../../../workspace/trust/trust'
import { findMissingImports } from './findMissingImports'
import { runProjectLinters } from './runProjectLinters'

/** Checks written files with the project's own tools in the background, while the model continues. */
export class ProjectChecks {
  private found: string[] = []
  private readonly waiting = new Set<string>()
  private isRunning = false
  private readonly end = new AbortController()

  /** Returns and clears the findings so far, without those for files that were written again. */
  take(writtenAgain: string[]): string[] {
    const found = withoutFiles(this.found, writtenAgain)
    this.found = []
    return found
  }

  begin(files: string[], workspace: string): void {
    if (!workspace) return
    for (const file of files) this.waiting.add(file)
    if (this.isRunning) return
    this.isRunning = true
    void this.work(workspace)
      .catch((error) => console.warn('[ToolExecutor] 无法检查写入的文件:', error))
      .finally(() => (this.isRunning = false))
  }

  stop(): void {
    this.end.abort()
  }

  private async work(workspace: string): Promise<void> {
    while (this.waiting.size > 0 && !this.end.signal.aborted) {
      const files = [...this.waiting]
      this.waiting.clear()
      const found = await this.check(files, workspace)
      // Files that were written meanwhile are checked again.
      this.found.push(...withoutFiles(found, [...this.waiting]))
    }
  }

  private async check(files: string[], workspace: string): Promise<string[]> {
    const linted = await runProjectLinters(await trustedOf(files, workspace), workspace, this.end.signal)
    if (this.end.signal.aborted) return []
    const missing = await Promise.all(
      files.map(async (path) => {
        const { content } = await readText(path).catch(() => ({ content: '' }))
        return findMissingImports(path, content).map((issue) => `${basename(path)}：${issue}`)
      }),
    )
    return [...linted, ...missing.flat()]
  }
}

/**
 * Returns the files in trusted folders. A linter runs configuration code beside a file, which may belong to an
 * untrusted nested project.
 */
async function trustedOf(files: string[], workspace: string): Promise<string[]> {
  if (!(await mayRunProgramsOf(workspace))) return []
  const isTrusted = await Promise.all(files.map((path) => mayRunProgramsOf(dirname(path))))
  return files.filter((_, at) => isTrusted[at])
}

function withoutFiles(findings: string[], files: string[]): string[] {
  const names = files.map((path) => basename(path))
  return findings.filter((line) => !names.some((name) => line.includes(name)))
}
