/**
 * Finds out over a broadcast channel whether a window has the focus: each window answers 'who?'
 * only while focused, and silence for 200 ms counts as no.
 */
const ANSWER_MS = 200

const windows = new BroadcastChannel('quorvel_in_front')
windows.addEventListener('message', ({ data }) => {
  if (data === 'who?' && document.hasFocus()) windows.postMessage('me')
})

/** Returns whether this or another window of the program has the focus. */
export async function isProgramInFront(): Promise<boolean> {
  if (document.hasFocus()) return true
  return new Promise((resolve) => {
    const answers = new AbortController()
    const finish = (isInFront: boolean) => {
      answers.abort()
      resolve(isInFront)
    }
    const onAnswer = ({ data }: MessageEvent) => data === 'me' && finish(true)
    windows.addEventListener('message', onAnswer, { signal: answers.signal })
    // Still fires after an answer, but a settled promise ignores the second `resolve`.
    setTimeout(finish, ANSWER_MS, false)
    windows.postMessage('who?')
  })
}
