import type { AgentStep } from '../../../../../shared/agent/events'
import { toolCardStatus } from '../../../../../shared/agent/toolCardStatus'
import { parseCutRecord } from '../../../../../shared/text/parseCutRecord'
import { CopyButton } from '../../../controls/buttons/CopyButton'
import { withoutEmoji } from '../../../../../shared/text/withoutEmoji'
import { detailsOf } from './toolTexts'

interface CallProps {
  call: AgentStep
  result?: AgentStep
}

/** What a command was, and what it has printed. */
export function CommandDetails({ call, result }: CallProps) {
  const text = answerOf(result)
  const answer = parseCutRecord(text)
  const printed = [answer?.stdout, answer?.stderr, answer?.error, answer?.output].filter(Boolean).join('\n')
  const output = call.metadata.output ?? (answer ? printed : withoutEmoji(text))
  return (
    <>
      <pre className="tool-command">{String(call.metadata.args?.command)}</pre>
      {result && (
        <>
          <div className="tool-bar">
            <span>输出{typeof answer?.exitCode === 'number' && `（exit code: ${answer.exitCode}）`}</span>
            {output && <CopyButton text={() => output} title="复制输出" />}
          </div>
          <pre className="tool-result" ref={showEnd}>
            {output.trim() || '（无输出）'}
          </pre>
        </>
      )}
    </>
  )
}

/** There a command tells how it went. */
function showEnd(element: HTMLElement | null): void {
  if (element) element.scrollTop = element.scrollHeight
}

/** What was asked, and below it what was answered beyond that. */
export function CallDetails({ call, result }: CallProps) {
  const { args = {} } = call.metadata
  const text = answerOf(result)
  const answer = parseCutRecord(text)
  return (
    <>
      <Fields values={args} />
      {answer ? (
        <Fields values={Object.fromEntries(Object.entries(answer).filter(([name]) => !(name in args)))} />
      ) : (
        text && <pre className="tool-result">{withoutEmoji(text)}</pre>
      )}
    </>
  )
}

/** Of a skipped call the model alone is told something: how to go on without it. */
const answerOf = (result?: AgentStep): string =>
  result && toolCardStatus(result, false) !== 'skipped-by-user' ? (result.metadata.result ?? '') : ''

function Fields({ values }: { values: Record<string, unknown> }) {
  return (
    <dl className="tool-fields">
      {detailsOf(values).map(({ name, label, text }) => (
        <div key={name}>
          <dt>{label}</dt>
          <dd>{withoutEmoji(text)}</dd>
        </div>
      ))}
    </dl>
  )
}
