/** A hidden page draws no frames, but what runs in it goes on. */
const LONGEST_WAIT_MS = 200

/** Runs something with the next frame, once. Answers how to call it off. */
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
  const timer = setTimeout(runOnce, LONGEST_WAIT_MS)
  return stop
}
