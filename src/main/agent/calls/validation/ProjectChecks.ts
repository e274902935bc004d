import { basename } from 'node:path'
import { readText } from '../../../workspace/files/readText'
import { findMissingImports } from './findMissingImports'
import { runProjectLinters } from './runProjectLinters'

/** The project's own tools look at what was written while the model goes on: nobody waits for them. */
export class ProjectChecks {
  private found: string[] = []
  private isRunning = false
  private readonly end = new AbortController()

  /** What they have found until now, as far as the files have not been written again. */
  take(writtenAgain: string[]): string[] {
    const names = writtenAgain.map((path) => basename(path))
    const found = this.found.filter((line) => !names.some((name) => line.includes(name)))
    this.found = []
    return found
  }

  begin(files: string[], workspace: string): void {
    if (files.length === 0 || !workspace || this.isRunning) return
    this.isRunning = true
    void this.check(files, workspace)
      .then((found) => (this.found = found))
      .catch((error) => console.warn('[ToolExecutor] 无法检查写入的文件:', error))
      .finally(() => (this.isRunning = false))
  }

  stop(): void {
    this.end.abort()
  }

  private async check(files: string[], workspace: string): Promise<string[]> {
    const linted = await runProjectLinters(files, workspace, this.end.signal)
    if (this.end.signal.aborted) return []
    const missing = await Promise.all(
      files.map(async (path) => {
        const { content } = await readText(path).catch(() => ({ content: '' }))
        return findMissingImports(path, content).map((name) => `${basename(path)} 引用的 ${name} 不存在`)
      }),
    )
    return [...linted, ...missing.flat()]
  }
}
