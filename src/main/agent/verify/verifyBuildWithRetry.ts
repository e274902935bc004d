import type { CheckResult } from './checks/CheckResult'

interface BuildRepair {
  check: () => Promise<CheckResult>
  /** Is told what the failed check said, and which round it is, from 1. */
  repair: (output: string, round: number) => Promise<void>
  maxRetries?: number
}

interface RepairedBuild extends CheckResult {
  /** Rounds of repair before the verdict. */
  retries: number
}

/** Has a build repaired until it passes, as often as allowed. */
export async function verifyBuildWithRetry(parts: BuildRepair): Promise<RepairedBuild> {
  const { check, repair, maxRetries = 2 } = parts
  for (let retries = 0; ; retries++) {
    const result = await check()
    if (result.ok || retries >= maxRetries) return { ...result, retries }
    await repair(result.output, retries + 1)
  }
}
