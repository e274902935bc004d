import { memo, useState, type ComponentProps, type ReactNode } from 'react'
import { Streamdown, type Components } from 'streamdown/core'
import { Button } from '../controls/Button'
import { textBlocks } from './textBlocks'
import './markdown.css'

interface MarkdownProps {
  text: string
  isStreaming?: boolean
}

/** Formatted text. While it grows only its end is read and drawn anew. */
export const Markdown = memo(function Markdown({ text, isStreaming = false }: MarkdownProps) {
  const [blocksOf] = useState(textBlocks)
  const blocks = blocksOf(text)
  return (
    <div className="markdown">
      {blocks.map((block, at) => (
        <Streamdown
          key={at}
          components={components}
          controls={false}
          rehypePlugins={noPlugins}
          parseMarkdownIntoBlocksFn={asOneBlock}
          parseIncompleteMarkdown={isStreaming && at === blocks.length - 1}
        >
          {block}
        </Streamdown>
      ))}
    </div>
  )
})

/** HTML is shown as text, and links are checked below: nothing is left to clean, and cleaning costs most of the time. */
const noPlugins: [] = []

const asOneBlock = (text: string) => [text]

const components: Components = {
  strong: ({ children }) => <strong>{children}</strong>,
  pre: ({ children }) => <CodeBlock>{children}</CodeBlock>,
  code: ({ className, children }) => <code className={className}>{children}</code>,
  a: ({ href, children }) => <Link address={href}>{children}</Link>,
  // An address in an answer must not be called up unasked: it could carry off what the agent has read.
  img: ({ src, alt }) => <Link address={String(src)}>{alt || String(src)}</Link>,
  table: ({ children }) => (
    <div className="markdown-table">
      <table>{children}</table>
    </div>
  ),
}

function Link({ address = '', children }: { address?: string; children: ReactNode }) {
  return /^(https?:|mailto:)/i.test(address) ? <a href={address}>{children}</a> : <span>{children}</span>
}

function CodeBlock({ children }: ComponentProps<'pre'>) {
  const [isCopied, setCopied] = useState(false)
  return (
    <div className="markdown-code">
      <Button
        kind="quiet"
        onClick={async (event) => {
          const code = event.currentTarget.parentElement?.querySelector('pre')?.textContent ?? ''
          await navigator.clipboard.writeText(code)
          setCopied(true)
        }}
      >
        {isCopied ? '已复制' : '复制'}
      </Button>
      <pre>{children}</pre>
    </div>
  )
}
