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

/** Shows a command and its output. */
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

/** Scrolls to the end, where commands usually report their result. */
function showEnd(element: HTMLElement | null): void {
  if (element) element.scrollTop = element.scrollHeight
}

/** Shows the arguments of a call, and those fields of its result that the arguments don't contain. */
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

/** Returns the result text. That of a skipped call is only meant for the model. */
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
