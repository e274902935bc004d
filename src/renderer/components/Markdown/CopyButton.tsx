import { useState } from 'react'
import { Button } from '../controls/Button'

const SHOWN_MS = 2000

export function CopyButton({ text, className }: { text: () => string; className: string }) {
  const [isCopied, setCopied] = useState(false)
  const copy = async () => {
    const isDone = await navigator.clipboard.writeText(text()).then(
      () => true,
      () => false,
    )
    if (!isDone) return
    setCopied(true)
    setTimeout(() => setCopied(false), SHOWN_MS)
  }
  return (
    <Button kind="quiet" className={`${className}${isCopied ? ' copied' : ''}`} onClick={copy}>
      {isCopied ? '已复制' : '复制'}
    </Button>
  )
}
