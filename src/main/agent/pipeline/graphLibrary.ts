import { performance } from 'node:perf_hooks'

/**
 * With one of these variables in the user's environment the library would send the whole task to an
 * outside tracing service. It reads them while it loads.
 */
const tracingSwitches = [
  'LANGSMITH_TRACING',
  'LANGSMITH_TRACING_V2',
  'LANGCHAIN_TRACING',
  'LANGCHAIN_TRACING_V2',
]

export function loadGraphLibrary() {
  for (const name of tracingSwitches) delete process.env[name]
  return import('@langchain/langgraph')
}

const idleMs = 1000

/** Loads the library once the program has nothing else to do: it holds up everything while it loads. */
export function loadGraphLibraryWhenIdle(): void {
  const before = performance.eventLoopUtilization()
  setTimeout(() => {
    const { utilization } = performance.eventLoopUtilization(before)
    if (utilization > 0.1) loadGraphLibraryWhenIdle()
    else loadGraphLibrary().catch(() => {}) // the first task will say what is wrong
  }, idleMs).unref()
}
