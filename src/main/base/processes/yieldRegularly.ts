import { setImmediate as others } from 'node:timers/promises'

const turnMs = 10

/** Returns a function to await after each piece of long work. It regularly lets other work in the same thread run. */
export function yieldRegularly(): () => Promise<void> {
  let ends = performance.now() + turnMs
  return async () => {
    if (performance.now() < ends) return
    await others()
    ends = performance.now() + turnMs
  }
}
