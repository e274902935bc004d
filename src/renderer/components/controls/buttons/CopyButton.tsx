/*
 * A quiet button that copies the text it asks for at the click, while useCopy tells it how long to
 * show the check mark and 已复制.
 */
import { Button } from './Button'
import { useCopy } from './useCopy'

interface CopyButtonProps {
  text(): string
  className?: string
  title?: string
}

export function CopyButton({ text, className = '', title }: CopyButtonProps) {
  const { isCopied, copy } = useCopy()
  return (
    <Button
      kind="quiet"
      icon={isCopied ? 'Check' : 'ClipboardList'}
      className={`${className}${isCopied ? ' copied' : ''}`}
      title={title}
      onClick={() => void copy(text())}
    >
      {isCopied ? '已复制' : '复制'}
    </Button>
  )
}
