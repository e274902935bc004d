import type { PipelineStats } from '../../../../shared/agent/events'

/** Measures how long a task takes, stage by stage. */
export class PipelineTracker {
  private readonly stages: { name: string; startedAt: number }[] = []

  constructor(private readonly onChange: (stats: PipelineStats) => void) {}

  /** A stage lasts until the next one begins. */
  begin(name: string): void {
    this.stages.push({ name, startedAt: Date.now() })
    this.report()
  }

  /** Brings the total up to date before a task ends between two stages. */
  report(): void {
    const now = Date.now()
    this.onChange({
      totalDurationMs: now - (this.stages[0]?.startedAt ?? now),
      stages: this.stages.map(({ name, startedAt }, at) => ({
        name,
        durationMs: (this.stages[at + 1]?.startedAt ?? now) - startedAt,
      })),
    })
  }
}
