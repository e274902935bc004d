/** A hidden page gets no animation frames, so a timer is used after this time. */
const MAX_WAIT_MS = 200

/** Calls a function once, in the next animation frame. Returns a function that cancels this. */
export function nextFrame(run: () => void): () => void {
  const stop = () => {
    cancelAnimationFrame(frame)
    clearTimeout(timer)
  }
  const runOnce = () => {
    stop()
    run()
  }
  const frame = requestAnimationFrame(runOnce)
  const timer = setTimeout(runOnce, MAX_WAIT_MS)
  return stop
}
