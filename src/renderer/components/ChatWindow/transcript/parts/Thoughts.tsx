import { MarkdownBody } from '../../../Markdown/MarkdownBody'

/** Matches headings such as 【分析】, with which some models start their thoughts. */
const bareLabels = /^[^\S\n]*【[^】\n]{1,16}】[^\S\n]*(?:\n|$)/gm

/** Shows the model's thoughts. Scrolls to the end while the text grows. */
export const Thoughts = ({ text, isGrowing }: { text: string; isGrowing: boolean }) => (
  <div className="thinking-text" data-running={isGrowing || undefined}>
    <MarkdownBody text={text.replace(bareLabels, '')} isStreaming={isGrowing} />
  </div>
)
