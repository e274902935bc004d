import { Suspense, useEffect, useEffectEvent, useState } from 'react'
import { lazyPart } from '../../lazyPart'
import type { ConversationPart } from '../../../shared/conversation'
import { takeRemoteConversations, useConversationStore } from '../../stores/conversations/conversationStore'
import { checkpointStore } from '../../stores/tasks/checkpointStore'
import { useAgentEventBridge } from '../../stores/tasks/useAgentEventBridge'
import { useTaskStore } from '../../stores/tasks/useTaskStore'
import type { ViewProps } from '../../views'
import type { Workspace } from '../../../shared/hostApi/workspace'
import { openChat, readDocument, startNewConversation, useChatStore } from './chatStore'
import { Composer } from './composer/Composer'
import { loadSearchDefault } from './composer/switches'
import { ResumeBanner } from './resuming/ResumeBanner'
import { syncAgentPhaseData } from './sending/taskAnswers'
import { settleInterrupted } from './sending/settleInterrupted'
import { StartScreen } from './StartScreen'
import { StorageProblem } from './StorageProblem'
import { TaskLoadProblem } from './topBar/TaskLoadProblem'
import { TopBar } from './topBar/TopBar'
import { OpenRequests } from './transcript/questions/OpenRequests'
import { useChatEvents } from './useChatEvents'
import './chat.css'

const Transcript = lazyPart(async () => (await import('./transcript/Transcript')).Transcript)
const DocxPreview = lazyPart(async () => (await import('./artifacts/DocxPreview')).DocxPreview)

/** The chat: a conversation with the agent, the composer under it, and beside it what is being read. */
export function ChatWindow(props: ViewProps) {
  const { chatWorkspace, onSetWorkspace, artifacts } = props
  const conversation = useActiveConversation()
  const reading = useChatStore(({ reading }) => reading)
  useAgentEventBridge()
  useEffect(() => {
    void openChat().then(() => {
      syncAgentPhaseData(useTaskStore.getState().tasks)
      void takeRemoteConversations().catch(() => {}) // the next start is another occasion
      void checkpointStore.init()
      void loadSearchDefault()
      return settleInterrupted()
    })
    return useTaskStore.subscribe(({ tasks }, before) => syncAgentPhaseData(tasks, before.tasks))
  }, [])
  useChatEvents(chatWorkspace)
  useSharedFolder(conversation, chatWorkspace, onSetWorkspace)

  if (!conversation) return <div className="chat-window" />
  const hasBegun = conversation.messages.length > 0
  return (
    <div className="chat-window">
      <div className="chat" data-begun={hasBegun || undefined}>
        <TopBar {...props} conversation={conversation} />
        <TaskLoadProblem />
        <ResumeBanner conversationId={conversation.id} />
        {hasBegun ? (
          <Suspense fallback={<div className="chat-messages" />}>
            <Transcript key={conversation.id} conversation={conversation} />
          </Suspense>
        ) : (
          <StartScreen />
        )}
        <OpenRequests activeId={conversation.id} />
        <StorageProblem />
        <Composer key={`${conversation.id}:composer`} conversation={conversation} />
      </div>
      {reading && (
        <Suspense>
          <DocxPreview
            title={reading.name}
            html={artifacts.find(({ path }) => path === reading.path)?.html}
            docxPath={reading.path}
            workspacePath={conversation.workspacePath}
            onClose={() => readDocument()}
          />
        </Suspense>
      )}
    </div>
  )
}

/** One that is deleted makes way for a new one. */
function useActiveConversation(): ConversationPart | undefined {
  const activeId = useChatStore(({ activeId }) => activeId)
  const conversation = useConversationStore(({ opened }) => opened[activeId])
  const isGone = activeId !== '' && !conversation
  useEffect(() => {
    if (isGone) startNewConversation()
  }, [isGone])
  return conversation
}

/** The chat's folder is that of the other views, too. One that is opened there begins a new conversation here. */
function useSharedFolder(
  conversation: ConversationPart | undefined,
  chatWorkspace: Workspace | null,
  onSetWorkspace: (workspace: Workspace | null) => void,
): void {
  const path = conversation?.workspacePath
  // By the time that one comes back, the conversation may have gone on to another: each would chase the other for ever.
  const [told] = useState(() => new WeakSet<Workspace>())
  const tell = useEffectEvent((path: string) => {
    if (path === chatWorkspace?.path) return
    const folder = { path, name: conversation?.workspaceName ?? path }
    told.add(folder)
    onSetWorkspace(folder)
  })
  const follow = useEffectEvent((folder: Workspace) => {
    if (conversation && !told.has(folder) && folder.path !== path) startNewConversation(folder)
  })
  useEffect(() => {
    if (path) tell(path)
  }, [path])
  useEffect(() => {
    if (chatWorkspace) follow(chatWorkspace)
  }, [chatWorkspace])
}
