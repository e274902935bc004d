import { StreamingMarkdown } from '../../Markdown/StreamingMarkdown'

/** What a model has thought, following its end while it grows. */
export const Thoughts = ({ text, isGrowing }: { text: string; isGrowing: boolean }) => (
  <div className="thinking-text" data-running={isGrowing || undefined}>
    <StreamingMarkdown text={text} isStreaming={isGrowing} />
  </div>
)
