import { useState } from 'react'

/** Hides a success message after this time, so that it isn't shown when the dialog is opened again. */
const SUCCESS_SHOWN_MS = 10_000

/** Runs an asynchronous action for a button. Returns whether it is running, and a message with its result. */
export function useAction() {
  const [isBusy, setBusy] = useState(false)
  const [notice, setNotice] = useState<{ text: string; isError?: boolean }>({ text: '' })

  const run = async (action: () => Promise<string>, fallback: string) => {
    setBusy(true)
    setNotice({ text: '' })
    try {
      const success = { text: await action() }
      setNotice(success)
      setTimeout(() => setNotice((shown) => (shown === success ? { text: '' } : shown)), SUCCESS_SHOWN_MS)
    } catch (error) {
      const text = error instanceof Error ? error.message : ''
      setNotice({ text: text || fallback, isError: true })
    }
    setBusy(false)
  }
  return { isBusy, notice, run, say: setNotice }
}
