/*
 * Presents a pending tool call with its countdown, sends the user's answer and remembers what was
 * allowed beyond this call. The answer goes to the main process first. Then the permissions are
 * merged into the conversation, and a matching automation learns about the call. The countdown
 * here is for display: it sends nothing when it reaches zero. Connection requests differ in that
 * their permissions are kept even if the reply fails.
 */
import { useState } from 'react'
import { approvalMs } from '../../../../../shared/agent/approvalMs'
import type { PendingToolApproval } from '../../../../../shared/agent/work'
import type { Automation } from '../../../../stores/automations/automation'
import { automationScheduler } from '../../../../stores/automations/automationScheduler'
import { changeConversation } from '../../../../stores/conversations/conversationStore'
import { withoutQuestion } from '../../../../stores/tasks/agentTask'
import { taskById, useTaskStore } from '../../../../stores/tasks/useTaskStore'
import { Button } from '../../../controls/buttons/Button'
import { showToast } from '../../../controls/overlays/Toast'
import { useNow } from '../../../controls/times/useNow'
import { ExactText } from './ExactText'
import './questions.css'

/** Describes a tool call and lets the user allow or reject it. The main process closes it after the answer. */
export function ToolApproval({ approval }: { approval: PendingToolApproval }) {
  const { reason, subject, folder, deletes, isDestructive, isUndoable = false, losesNothing } = approval
  const { isConnection = false } = approval
  // Only a destructive call that can't be undone and isn't a connection looks for an automation
  // that was started by hand. In other cases this is undefined, which drops both the note about
  // scheduled runs and the stored permission.
  const automation =
    isDestructive && !isUndoable && !isConnection
      ? automationScheduler.manualRunOf(approval.taskId)
      : undefined
  const [isAnswered, answer] = useApprovalAnswer(approval, automation)
  const seconds = useSecondsLeft(approval)
  // Built once because it has two possible places: openly in the card, or folded away when the
  // deleted paths and a folder are known and tell more than the command.
  const call = (
    <>
      <pre>
        <ExactText text={subject} />
      </pre>
      {folder !== undefined && (
        <p>
          在 <ExactText text={folder} /> 中执行{isUndoable ? '，可以撤销' : !losesNothing && '，不能撤销'}
        </p>
      )}
    </>
  )
  // The list of paths appears from two entries on. The button for allowing more than this call is
  // left out for connections, and for destructive calls unless they can be undone or name an
  // allowableTool.
  return (
    <div className="approval">
      <p>
        <ExactText text={reason} />
      </p>
      {deletes && deletes.length > 1 && (
        <pre>
          <ExactText text={deletes.join('\n')} />
        </pre>
      )}
      {deletes && folder !== undefined ? (
        <details>
          <summary>查看要运行的内容</summary>
          {call}
        </details>
      ) : (
        !deletes && call
      )}
      {isConnection ? (
        <p>允许之后，这个对话里的命令都可以这样做</p>
      ) : isDestructive ? (
        <p>
          <strong>不会自动放行</strong>；{seconds > 0 ? `${seconds}s 内未确认将自动取消` : '即将自动取消'}
        </p>
      ) : (
        <p>若不操作，将在 {seconds}s 后自动允许执行</p>
      )}
      {automation && <p>允许之后，自动化「{automation.name}」按时运行时也可以执行同样的操作</p>}
      <div className="card-buttons">
        <Button disabled={isAnswered} onClick={() => answer(false)}>
          拒绝
        </Button>
        {(!isDestructive || isUndoable || approval.allowableTool) && !isConnection && (
          <Button disabled={isAnswered} onClick={() => answer(true, true)}>
            {approval.allowableTool ? '这个对话里都允许' : '本次任务都允许'}
          </Button>
        )}
        <Button
          kind="primary"
          isDanger={isDestructive && !isConnection}
          disabled={isAnswered}
          onClick={() => answer(true)}
        >
          {isConnection ? '允许这样做' : '允许执行'}
        </Button>
      </div>
    </div>
  )
}

/** Returns whether the request is being answered, and a function that answers it. Tells the user if it has timed out. */
function useApprovalAnswer(approval: PendingToolApproval, automation: Automation | undefined) {
  const { taskId, toolName, subject, folder, approvalId, isDestructive, isConnection } = approval
  const [isAnswered, setAnswered] = useState(false)
  // forAll is set only by the button that allows more than this one call, and a rejection ignores
  // it.
  const answer = async (isAllowed: boolean, forAll?: boolean) => {
    setAnswered(true)
    const { approveTool, rejectTool } = hostApi.agent
    const reply = await (
      isAllowed ? approveTool(taskId, toolName, approvalId, forAll) : rejectTool(taskId, toolName, approvalId)
    ).catch(() => undefined)
    // This runs before the reply is examined further, because an allowed connection is stored even
    // when the request is no longer known.
    if (isAllowed && (reply?.success || isConnection)) keepPermissions(approval, forAll)
    if (reply?.success) {
      // Stored only after a success, so an automation gains no permission from an answer that came
      // too late.
      if (isAllowed && automation) automationScheduler.allowCall(automation.id, { toolName, subject, folder })
      return
    }
    // The program was restarted. The answer still counts for later connections.
    if (isConnection)
      return useTaskStore.getState().changeTask(taskId, (task) => withoutQuestion(task, approvalId))
    // An unsuccessful reply is taken as a timeout. What happened then depends on the kind of call:
    // a destructive one was cancelled, and another one has run without the answer.
    setAnswered(false)
    showToast(isDestructive ? '已经超时，这个操作没有执行' : '已经超时，这个操作已自动执行')
  }
  return [isAnswered, answer] as const
}

/** Stores what the user has allowed for the rest of the conversation; the hosts also for its automation. */
function keepPermissions(
  { taskId, hosts = [], overwrites = [], allowableTool }: PendingToolApproval,
  forAll = false,
): void {
  // Hosts and overwrites are kept after any consent, but the tool only if the user allowed it for
  // all calls.
  const tools = forAll && allowableTool ? [allowableTool] : []
  const { conversationId } = taskById(taskId) ?? {}
  // Without a conversation there is no place to store anything, and with three empty lists there
  // is nothing to change.
  if (!conversationId || hosts.length + tools.length + overwrites.length === 0) return
  // Joins without duplicates and keeps the order: a, b and b, c give a, b, c. The default covers a
  // conversation that has no list yet.
  const joined = (allowed: string[] = [], more: string[]) => [...new Set([...allowed, ...more])]
  changeConversation(conversationId, (conversation) => ({
    ...conversation,
    allowedHosts: joined(conversation.allowedHosts, hosts),
    allowedTools: joined(conversation.allowedTools, tools),
    allowedOverwrites: joined(conversation.allowedOverwrites, overwrites),
  }))
  // Only the hosts are passed on here. Tools and overwrites stay with the conversation.
  if (hosts.length > 0) automationScheduler.allowHosts(conversationId, hosts)
}

/** Returns the seconds until the request is answered automatically. */
export const useSecondsLeft = ({ askedAt, isDestructive }: PendingToolApproval): number =>
  Math.max(0, Math.ceil((askedAt + approvalMs(isDestructive) - useNow(1000)) / 1000))
