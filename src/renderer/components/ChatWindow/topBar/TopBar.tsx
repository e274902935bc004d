/*
 * Lays out the controls above a conversation and passes each click on: to the parent's callbacks,
 * the page events, the side panel's store or the host. The title appears once there are messages.
 * With a folder there is a button for the editor; without one there is a save button as soon as a
 * message exists, and the menu offers saving only for conversations with a folder.
 */
import type { ConversationPart } from '../../../../shared/conversation'
import { messageOf } from '../../../../shared/result'
import { sendPageEvent } from '../../../pageEvents'
import { IconButton } from '../../controls/buttons/Button'
import { showToast } from '../../controls/overlays/Toast'
import { startSaving } from '../saving/startSaving'
import { toggleSidePanel, useSidePanel } from '../state/sidePanel'
import { MoreMenu } from './MoreMenu'
import { Title } from './Title'
import './topBar.css'

interface TopBarProps {
  conversation: ConversationPart
  /**
   * The parent owns this state and changes it in `onToggleSidebar`. The side panel's state comes
   * from a shared store instead, which the menu reads too.
   */
  sidebarVisible: boolean
  onToggleSidebar(): void
  onOpenSettings(): void
}

/** The bar above the conversation, with its title, folder and menu. */
export function TopBar({ conversation, sidebarVisible, onToggleSidebar, onOpenSettings }: TopBarProps) {
  const { messages, workspacePath, workspaceName } = conversation
  // Also decides whether `Title` is mounted. Its key is the conversation's id, so switching
  // conversations discards a title that is being edited instead of carrying its text over to the
  // other conversation.
  const hasBegun = messages.length > 0
  const hasSidePanel = useSidePanel(({ isOpen }) => isOpen)
  return (
    <header className="chat-top-bar">
      <IconButton
        icon={sidebarVisible ? 'PanelLeftClose' : 'PanelLeftOpen'}
        label={sidebarVisible ? '收起侧边栏' : '展开侧边栏'}
        onClick={onToggleSidebar}
      />
      <IconButton icon="Plus" label="新建对话" onClick={() => sendPageEvent('menu:file:new-chat')} />
      {hasBegun && <Title key={conversation.id} conversation={conversation} />}
      {workspacePath && (
        <IconButton
          className="chat-editor"
          icon="Code"
          label="打开编辑器"
          title={`打开编辑器：${workspacePath}`}
          onClick={() => void openEditorWindow(workspacePath, workspaceName || '工作空间')}
        />
      )}
      {hasBegun && !workspacePath && (
        <IconButton
          className="chat-save"
          icon="Save"
          label="保存到工作空间"
          onClick={() => startSaving(conversation.id)}
        />
      )}
      <IconButton className="chat-settings" icon="Settings2" label="设置" onClick={onOpenSettings} />
      <MoreMenu conversation={conversation} />
      <IconButton
        icon={hasSidePanel ? 'PanelRightClose' : 'PanelRightOpen'}
        label={hasSidePanel ? '收起详情面板' : '打开详情面板'}
        onClick={toggleSidePanel}
      />
    </header>
  )
}

/**
 * Turns a rejected call into a toast. The click handler discards the promise, so nothing else
 * would report the failure.
 */
const openEditorWindow = (path: string, name: string) =>
  hostApi.workspace.openEditorWindow(path, name).catch((error: unknown) => showToast(messageOf(error)))
