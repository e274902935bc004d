import { useMemo } from 'react'
import type { AgentStep } from '../../../../../shared/agent/events'
import type { ToolCardStatus } from '../../../../../shared/agent/toolCardStatus'
import type { RunAnswer } from '../../../../../shared/hostApi/run'
import { messageOf } from '../../../../../shared/result'
import { taskById, useTaskStore } from '../../../../stores/tasks/useTaskStore'
import { Button } from '../../../controls/buttons/Button'
import { useKeptState } from '../parts/useKeptState'
import { splitCdPrefix, suggestCommandFixes, type CommandFixSuggestion } from './suggestCommandFixes'

interface CommandFixesProps {
  rowKey: string
  taskId: string
  call: AgentStep
  status: ToolCardStatus
}

interface FixRun {
  command: string
  answer?: Partial<RunAnswer>
}

/** Suggests alternative commands when one hangs or has failed. The user can run them with one click. */
export function CommandFixes({ rowKey, taskId, call, status }: CommandFixesProps) {
  const [isOpen, setOpen] = useKeptState(`${rowKey}:fixes`, false)
  const [run, setRun] = useKeptState<FixRun | undefined>(`${rowKey}:fix`, undefined)
  const { folder } = call.metadata
  const command = String(call.metadata.args?.command)
  // Suggestions are shown only while the command itself is running: not while it waits for approval, nor beside the
  // agent's next steps.
  const canSkip = useTaskStore(() => taskById(taskId)?.canSkip ?? false)
  const isRunning = status === 'running' && canSkip
  const fixes = useMemo(
    () =>
      folder ? suggestCommandFixes(command).filter(({ onlyInspects }) => isRunning || !onlyInspects) : [],
    [folder, command, isRunning],
  )
  const isOffered = fixes.length > 0 && (isRunning || (status === 'error' && !canSkip))
  if (!folder || (!isOffered && !run)) return null
  const start = async (fix: CommandFixSuggestion) => {
    setRun({ command: fix.command })
    // Stop the running command first, because two simultaneous installs would corrupt each other's files.
    if (isRunning && !fix.onlyInspects) await hostApi.agent.skipStep(taskId)
    const answer = await hostApi.run
      .execute(folderBelow(folder, splitCdPrefix(command).cwd), fix.command)
      .catch((error: unknown) => ({ success: false, stderr: messageOf(error) }))
    setRun({ command: fix.command, answer })
  }
  const isBusy = run !== undefined && !run.answer
  return (
    <div className="command-fixes">
      {isOffered && !isBusy && (
        <Button
          kind="quiet"
          className={isRunning ? 'tool-offer-late' : ''}
          aria-expanded={isOpen}
          onClick={() => setOpen(!isOpen)}
        >
          继续下一步
        </Button>
      )}
      {isOffered && isOpen && (
        <ul>
          {fixes.map((fix) => (
            <li key={fix.label}>
              <Button icon="Plus" disabled={isBusy} onClick={() => start(fix)}>
                {fix.label}
              </Button>
              <code>{fix.command}</code>
            </li>
          ))}
        </ul>
      )}
      {run && <FixOutcome {...run} />}
    </div>
  )
}

function FixOutcome({ command, answer }: FixRun) {
  if (!answer) return <p role="status">正在执行… {command}</p>
  const { success = false, stdout, stderr, exitCode } = answer
  return (
    <div className="fix-outcome" data-failed={!success || undefined}>
      <p>
        {success ? '✓ 执行成功' : '✗ 执行失败'}
        {exitCode !== undefined && `（exit code: ${exitCode}）`} <code>{command}</code>
      </p>
      <pre>{stdout?.trim() || stderr?.trim() || '（无输出）'}</pre>
    </div>
  )
}

function folderBelow(folder: string, path: string): string {
  const name = path.replace(/^(["'])(.*)\1$/, '$2')
  return !name || /^(?:[\\/~]|[a-z]:)/i.test(name) ? name || folder : `${folder}/${name}`
}
