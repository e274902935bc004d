/*
 * A quiet button that copies what its text function returns and, for two seconds after a success,
 * shows a check mark and 已复制.
 */
import { useState } from 'react'
import { Button } from './Button'
import { copyToClipboard } from './copyToClipboard'

const SHOWN_MS = 2000

interface CopyButtonProps {
  text(): string
  className?: string
  title?: string
}

export function CopyButton({ text, className = '', title }: CopyButtonProps) {
  const [isCopied, setCopied] = useState(false)
  const copy = async () => {
    // The text is asked for only at the click; a failed copy leaves the button as it was.
    if (!(await copyToClipboard(text()))) return
    setCopied(true)
    setTimeout(() => setCopied(false), SHOWN_MS)
  }
  return (
    <Button
      kind="quiet"
      icon={isCopied ? 'Check' : 'ClipboardList'}
      className={`${className}${isCopied ? ' copied' : ''}`}
      title={title}
      onClick={copy}
    >
      {isCopied ? '已复制' : '复制'}
    </Button>
  )
}
