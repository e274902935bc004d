/*
 * Lays out the chat and keeps it supplied with a conversation. On mount startChat begins, and
 * useActiveConversation then follows the active id and replaces a conversation that has
 * disappeared. The rest of the screen depends on that conversation: a start screen or the
 * transcript, the composer, and the side panel if it is open. The same component serves as the
 * full view and docked beside the editor, where documents open in the editor's area instead of the
 * panel.
 */
import { Suspense, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import { lazyPart } from '../../lazyPart'
import { openParts, type ConversationPart } from '../../../shared/conversation'
import type { Workspace } from '../../../shared/hostApi/workspace'
import { artifactPlaces } from '../../stores/artifacts/artifactPlaces'
import type { ChatArtifact } from '../../stores/artifacts/artifacts'
import { useConversationStore } from '../../stores/conversations/conversationStore'
import { useAgentEventBridge } from '../../stores/tasks/useAgentEventBridge'
import type { ViewProps } from '../../views'
import { StorageProblem } from '../controls/StorageProblem'
import { showBesideEditor } from '../Documents/besideEditor'
import { startNewConversation, useChatStore } from './state/chatStore'
import { backToList, closeSidePanel, useSidePanel, type ShownFile } from './state/sidePanel'
import { Composer } from './composer/Composer'
import { ResumeBanner } from './resuming/ResumeBanner'
import { useFolderIndex } from './sidePanel/artifacts/folderIndex'
import { currentFile } from './sidePanel/artifacts/createdFiles'
import { startChat } from './startChat'
import { StartScreen } from './startScreen/StartScreen'
import { TaskLoadProblem } from './topBar/TaskLoadProblem'
import { ChatTaskBar } from './taskBar/ChatTaskBar'
import { TopBar } from './topBar/TopBar'
import { OpenRequests } from './transcript/questions/OpenRequests'
import { useChatEvents } from './useChatEvents'
import { useSharedFolder } from './useSharedFolder'
import './chat.css'

/**
 * Loaded through a dynamic import, so the start screen doesn't have to wait for the transcript's
 * code. The Suspense around it holds its place with an empty message area.
 */
const Transcript = lazyPart(async () => (await import('./transcript/Transcript')).Transcript)
const SidePanel = lazyPart(async () => (await import('./sidePanel/SidePanel')).SidePanel)

/**
 * The union lets TypeScript demand the side bar props for the full view only. Checking isDocked
 * narrows the props, which is why they can be spread into TopBar in that branch.
 */
type ChatWindowProps = Pick<ViewProps, 'chatWorkspace' | 'onSetWorkspace' | 'artifacts' | 'onOpenSettings'> &
  (
    | ({ isDocked?: false } & Pick<ViewProps, 'sidebarVisible' | 'onToggleSidebar'>)
    /** Set for the chat beside the code editor, which has no side bar. */
    | { isDocked: true }
  )

/** The chat view: a conversation with the agent, the composer below it, and the side panel. */
export function ChatWindow(props: ChatWindowProps) {
  const { chatWorkspace, onSetWorkspace, onOpenSettings, artifacts } = props
  // A docked chat hands over its folder, so a replacement conversation starts there. The full view
  // passes null.
  const conversation = useActiveConversation(props.isDocked ? chatWorkspace : null)
  const hasSidePanel = useSidePanel(({ isOpen }) => isOpen)
  const [element, isCovered] = usePanelOverMessages(hasSidePanel)
  useEditorForDocuments(props.isDocked === true, artifacts)
  useAgentEventBridge()
  useFolderIndex(conversation, artifacts)
  // Reads the props at the time of the call, so the effect can run on mount alone and a later
  // change of workspace doesn't start the chat again.
  const begin = useEffectEvent(() => startChat(props.isDocked ? chatWorkspace : null))
  useEffect(() => begin(), [])
  useChatEvents(chatWorkspace)
  useSharedFolder(conversation, chatWorkspace, onSetWorkspace)

  // Keeps the same outer div while there is no conversation. The ref stays attached, so the width
  // can be measured if the side panel is already open.
  if (!conversation) return <div ref={element} className="chat-window" />
  // Open parts count as well as messages, so the transcript replaces the start screen as soon as
  // there is either.
  const hasBegun = conversation.messages.length + openParts(conversation).length > 0
  return (
    <div ref={element} className="chat-window" data-covered={isCovered || undefined}>
      <div className="chat" data-begun={hasBegun || undefined}>
        <div className="chat-head">
          {props.isDocked ? (
            <ChatTaskBar conversation={conversation} onOpenSettings={onOpenSettings} />
          ) : (
            <TopBar {...props} conversation={conversation} />
          )}
          <TaskLoadProblem />
          <ResumeBanner conversationId={conversation.id} />
        </div>
        {hasBegun ? (
          <Suspense fallback={<div className="chat-messages" />}>
            <Transcript key={conversation.id} conversation={conversation} />
          </Suspense>
        ) : (
          <StartScreen hidesScenes={props.isDocked} />
        )}
        <OpenRequests activeId={conversation.id} isCovered={isCovered} />
        <StorageProblem />
        <Composer key={`${conversation.id}:composer`} conversation={conversation} />
      </div>
      {hasSidePanel && (
        <Suspense>
          <SidePanel conversation={conversation} artifacts={artifacts} />
        </Suspense>
      )}
    </div>
  )
}

/** The least width for the conversation and the side panel beside each other. */
const BOTH_WIDTH = 360 + 320

/** Returns whether the side panel has no room beside the conversation, and a ref for the element that holds both. */
function usePanelOverMessages(isOpen: boolean) {
  const element = useRef<HTMLDivElement>(null)
  const [isNarrow, setNarrow] = useState(false)
  // A layout effect measures before the browser paints, so the panel doesn't first appear in the
  // wrong arrangement. While the panel is closed, nothing is observed.
  useLayoutEffect(() => {
    if (!isOpen) return
    const measure = () => {
      const { clientWidth } = element.current!
      // The limit is 360 + 320 = 680 pixels: at 679 the panel covers the messages, at 680 both
      // fit. Skipping a width of 0 keeps the last real result while the view is hidden.
      if (clientWidth > 0) setNarrow(clientWidth < BOTH_WIDTH) // it is 0 while another view is shown
    }
    measure()
    const observer = new ResizeObserver(measure)
    observer.observe(element.current!)
    return () => observer.disconnect()
  }, [isOpen])
  // The last measurement remains in the state after the panel closes, so it counts only together
  // with isOpen.
  return [element, isOpen && isNarrow] as const
}

/** Opens the documents of a docked chat in the editor's area, which has more room. */
function useEditorForDocuments(isDocked: boolean, artifacts: ChatArtifact[]): void {
  const file = useSidePanel(({ shown }) => shown.artifacts)
  // Uses the latest artifacts without making them a dependency. Otherwise each change to the
  // artifacts would run the effect again and could reopen the document.
  const show = useEffectEvent((file: ShownFile) => {
    const { path: docxPath, name: title, html, size } = currentFile(file, artifacts, artifactPlaces())
    showBesideEditor({ title, docxPath, html, size })
    backToList('artifacts')
    closeSidePanel()
  })
  useEffect(() => {
    // Matches the end of the name in any letter case: "Report.DOCX" goes to the editor's area,
    // while "notes.md.txt" stays in the side panel.
    if (isDocked && file && /\.(?:docx|md)$/i.test(file.name)) show(file)
  }, [isDocked, file])
}

/** Returns the active conversation, and starts a new one if it was deleted. */
function useActiveConversation(folder: Workspace | null): ConversationPart | undefined {
  const activeId = useChatStore(({ activeId }) => activeId)
  const conversation = useConversationStore(({ opened }) => opened[activeId])
  // An empty id means that no conversation has been chosen yet, which is not a deletion. Only an
  // id without an opened conversation counts as gone.
  const isGone = activeId !== '' && !conversation
  const startAnew = useEffectEvent(() => startNewConversation(folder))
  // Depends on the boolean alone, so a new conversation is started when it turns true and not on
  // every render in between.
  useEffect(() => {
    if (isGone) startAnew()
  }, [isGone])
  // Undefined until the store has the conversation, so callers must handle a render without one.
  return conversation
}
