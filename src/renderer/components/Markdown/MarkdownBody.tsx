/*
 * Splits a text at its code fences and draws each piece in its own way: prose as sanitized HTML, a
 * finished Mermaid fence as a diagram, other fences as plain code blocks. Prose is cut once more
 * into memoized sections. While text arrives at the end, the sections before it keep the same
 * props, so their HTML isn't built again.
 */
import DOMPurify from 'dompurify'
import { memo, useMemo } from 'react'
import remend from 'remend'
import { splitFences } from '../../../shared/text/splitFences'
import { PlainIfBroken } from '../controls/PlainIfBroken'
import { CodeBlock } from './code/CodeBlock'
import { DiagramBlock } from './diagrams/DiagramBlock'
import { renderMarkdown } from './html/renderMarkdown'
import './markdown.css'

interface MarkdownBodyProps {
  text: string
  isStreaming?: boolean
}

/** Markdown in a simple form, for reasoning, steps and snippets. */
export const MarkdownBody = memo(function MarkdownBody({ text, isStreaming = false }: MarkdownBodyProps) {
  const parts = splitFences(text)
  return (
    <PlainIfBroken text={text}>
      <div className="markdown-body">
        {parts.map((part, at) => {
          const isGrowing = isStreaming && at === parts.length - 1
          if (part.kind === 'text') return <Prose key={at} text={part.text} isGrowing={isGrowing} />
          // The whole text must have stopped streaming, so even a closed diagram is shown as code
          // until then.
          if (/^mermaid$/i.test(part.language) && !isStreaming && !part.isOpen && part.code.trim())
            return <DiagramBlock key={at} source={part.code} sourceTab="代码" />
          return (
            <CodeBlock
              key={at}
              parts={[part.code.trimEnd()]}
              language={part.language}
              isStreaming={part.isOpen && isGrowing}
              isPlain
            />
          )
        })}
      </div>
    </PlainIfBroken>
  )
})

/** Matches the start of a paragraph that doesn't belong to the block above it. */
const sectionBreak = /\n(?:[^\S\n]*\n)+(?=[^\s>|*+\-\d<])/

/** Renders a text in sections, so that only the last one is rendered again while it grows. */
function Prose({ text, isGrowing }: { text: string; isGrowing: boolean }) {
  // The lookahead leaves the next section's first character in place. "a\n\nb" gives two sections,
  // but "a\n\n- b" stays one, because the item may continue a list above it.
  const sections = text.split(sectionBreak)
  return sections.map((section, at) => (
    <Section key={at} text={section} isSimple={isGrowing && at === sections.length - 1} />
  ))
}

const Section = memo(function Section({ text, isSimple }: { text: string; isSimple: boolean }) {
  const html = useMemo(() => {
    // Completes unfinished markup, such as a bold text without its closing asterisks, in the
    // growing section only.
    const begun = isSimple ? remend(text, { linkMode: 'text-only', katex: false }) : text
    // Sanitizing comes after rendering, so that HTML written in the text is filtered too.
    // DOMPurify removes `target` unless it is added here.
    return DOMPurify.sanitize(renderMarkdown(begun, isSimple), { ADD_ATTR: ['target'] })
  }, [text, isSimple])
  return html && <div dangerouslySetInnerHTML={{ __html: html }} />
})
