import { useState } from 'react'
import { Button } from '../../controls/Button'

/** Code with a button that copies it. Long code comes in parts, of which only the last still grows. */
export function CodeBlock({ parts }: { parts: string[] }) {
  const [isCopied, setCopied] = useState(false)
  const copy = async () => {
    await navigator.clipboard.writeText(parts.join('\n'))
    setCopied(true)
  }
  return (
    <div className="markdown-code">
      <Button kind="quiet" onClick={copy}>
        {isCopied ? '已复制' : '复制'}
      </Button>
      <pre>
        {parts.map((text, at) => (
          <code key={at}>{text}</code>
        ))}
      </pre>
    </div>
  )
}
