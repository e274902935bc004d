/*
 * A hook around copyToClipboard that keeps isCopied true for two seconds after a success; a
 * failure leaves it unchanged and is reported only by the returned boolean.
 */
import { useState } from 'react'
import { copyToClipboard } from './copyToClipboard'

const SHOWN_MS = 2000

/** Copies a text, and indicates success for a moment. */
export function useCopy() {
  const [isCopied, setCopied] = useState(false)
  const copy = async (text: string): Promise<boolean> => {
    const hasArrived = await copyToClipboard(text)
    if (hasArrived) {
      setCopied(true)
      setTimeout(() => setCopied(false), SHOWN_MS)
    }
    return hasArrived
  }
  return { isCopied, copy }
}
