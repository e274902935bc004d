import { setImmediate as others } from 'node:timers/promises'

const turnMs = 10

/** For long work: where it awaits the answer after each piece, all else in its thread goes on in between. */
export function takeTurns(): () => Promise<void> {
  let ends = performance.now() + turnMs
  return async () => {
    if (performance.now() < ends) return
    await others()
    ends = performance.now() + turnMs
  }
}
