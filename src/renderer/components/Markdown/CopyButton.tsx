/*
 * Copies a text at a click and confirms it on the button for two seconds.
 */
import { useState } from 'react'
import { Button } from '../controls/Button'
import { copyToClipboard } from '../controls/copyToClipboard'

const SHOWN_MS = 2000

/**
 * `text` is a function, so the text is produced at the click and not at each rendering.
 */
export function CopyButton({ text, className }: { text: () => string; className: string }) {
  const [isCopied, setCopied] = useState(false)
  const copy = async () => {
    // The confirmation appears only if copying succeeded.
    if (!(await copyToClipboard(text()))) return
    setCopied(true)
    setTimeout(() => setCopied(false), SHOWN_MS)
  }
  return (
    <Button
      kind="quiet"
      icon={isCopied ? 'Check' : 'ClipboardList'}
      className={`${className}${isCopied ? ' copied' : ''}`}
      onClick={copy}
    >
      {isCopied ? '已复制' : '复制'}
    </Button>
  )
}
