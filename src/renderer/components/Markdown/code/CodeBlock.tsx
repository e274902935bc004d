/*
 * Frames code with a header for its language, copying and downloading, and a body that has either
 * line numbers or colours. Coloured code is cut into pieces, and each piece asks for its colours
 * through useColours. When code grows at its end, the earlier pieces keep equal props and their
 * memoized components are left alone. The block's id and the piece's index go with each request,
 * so that the worker can continue from the piece before.
 */
import { memo, useId } from 'react'
import { Button } from '../../controls/buttons/Button'
import { CopyButton } from '../../controls/buttons/CopyButton'
import { chunk } from '../chunk'
import { downloadFile } from '../downloadFile'
import { fileEnding } from './fileEnding'
import { useColours, type ColourRequest } from './useColours'
import './codeBlock.css'

interface CodeBlockProps {
  /** The code. Long code is split into parts, and only the last one grows. */
  parts: string[]
  language: string
  isStreaming?: boolean
  /** Shows line numbers instead of colours. */
  isPlain?: boolean
}

export function CodeBlock({ parts, language, isStreaming, isPlain }: CodeBlockProps) {
  // A function, so that coloured code isn't joined here on each render while it streams in.
  const text = () => parts.join('\n')
  const ending = fileEnding(language)
  return (
    <div className={`code-block-pre${isStreaming ? ' code-streaming' : ''}`} data-lang={ending}>
      <div className="code-header">
        <span className="code-lang">{language || (isPlain ? '' : 'code')}</span>
        {!isStreaming && (
          <div className="code-actions">
            <CopyButton text={text} className="code-copy-btn" />
            <Button
              kind="quiet"
              icon="ArrowDown"
              className="code-download-btn"
              onClick={() => downloadFile(`code.${ending}`, text())}
            >
              下载
            </Button>
          </div>
        )}
      </div>
      {isPlain ? <NumberedLines text={text()} /> : <ColouredLines parts={parts} language={language} />}
    </div>
  )
}

export function NumberedLines({ text }: { text: string }) {
  // A line break at the end counts as the start of another line: "a\n" gets the numbers 1 and 2.
  const numbers = text.split('\n').map((_, at) => at + 1)
  return (
    <pre className="code-block-body code-table">
      <span className="code-gutter">{numbers.join('\n')}</span>
      <code className="code-lines">{text}</code>
    </pre>
  )
}

/** Shows a whole file. */
export const SourceText = ({ text, language }: { text: string; language: string }) => (
  <ColouredLines parts={inPieces(text)} language={language} />
)

const LINES_A_PART = 60
/** Longer code isn't coloured, because it would delay the colours of other blocks. */
const MAX_COLOURED_LENGTH = 200_000

function ColouredLines({ parts, language }: { parts: string[]; language: string }) {
  // Keeps the grammar states of different blocks apart in the worker.
  const block = useId()
  const length = parts.reduce((sum, part) => sum + part.length, 0)
  // An empty language makes useColours return the text uncoloured without asking the worker. This
  // applies from 200,000 characters on, counted over all parts.
  const known = length < MAX_COLOURED_LENGTH ? language.toLowerCase() : ''
  return (
    <pre className="code-block-body">
      {parts.flatMap(inPieces).map((text, at) => (
        <ColouredPart
          key={at}
          text={text}
          language={known}
          block={block}
          part={at}
          isSkipped={parts.length > 1}
        />
      ))}
    </pre>
  )
}

function inPieces(text: string): string[] {
  const lines = text.split('\n')
  // 119 lines stay whole, while 130 become pieces of 60, 60 and 10. Joining the pieces with line
  // breaks gives the text again.
  if (lines.length < 2 * LINES_A_PART) return [text]
  return chunk(lines, LINES_A_PART).map((part) => part.join('\n'))
}

const LINE_PX = 20

interface ColouredPartProps extends ColourRequest {
  /** Whether the browser may skip rendering while the part isn't visible. */
  isSkipped: boolean
}

const ColouredPart = memo(function ColouredPart({ isSkipped, ...request }: ColouredPartProps) {
  const { text } = request
  // The size is only estimated for pieces that may be skipped, so that scrolling stays steady: 60
  // lines reserve 1200 px, and the longest line sets the width in characters. The 0 keeps Math.max
  // from returning -Infinity without lines.
  const lines = isSkipped ? text.split('\n') : []
  const width = Math.max(0, ...lines.map(({ length }) => length))
  return (
    <code
      className={isSkipped ? 'markdown-skipped' : undefined}
      style={isSkipped ? { containIntrinsicSize: `${width}ch ${lines.length * LINE_PX}px` } : undefined}
    >
      {useColours(request).map(({ text, color }, at) => (
        <span key={at} style={color ? { color } : undefined}>
          {text}
        </span>
      ))}
    </code>
  )
})
