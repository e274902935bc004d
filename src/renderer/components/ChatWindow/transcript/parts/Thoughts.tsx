import { MarkdownBody } from '../../../Markdown/MarkdownBody'

/** Some models head their thoughts with marks such as 【分析】. */
const bareLabels = /^[^\S\n]*【[^】\n]{1,16}】[^\S\n]*(?:\n|$)/gm

/** What a model has thought, following its end while it grows. */
export const Thoughts = ({ text, isGrowing }: { text: string; isGrowing: boolean }) => (
  <div className="thinking-text" data-running={isGrowing || undefined}>
    <MarkdownBody text={text.replace(bareLabels, '')} isStreaming={isGrowing} />
  </div>
)
