/*
 * Renders a button that names the folder's current team, a popover for quick changes, and two
 * dialogs that are imported dynamically. The team configuration comes from the shared store in
 * teamConfig, so a change made in the popover or the settings dialog also updates the button. The
 * picker is different: its roles go straight to `onSend` for one message, and the folder's
 * configuration stays as it is. At most one dialog is open, and opening one hides the popover
 * first.
 */
import { Suspense, useEffect, useId, useRef, useState } from 'react'
import type { ConversationSettings } from '../../../../shared/conversation'
import { lazyPart } from '../../../lazyPart'
import { Button } from '../../controls/buttons/Button'
import { placePopover } from '../../controls/overlays/placePopover'
import { showToast } from '../../controls/overlays/Toast'
import { useChatStore } from '../state/chatStore'
import { changeTeamConfig, loadTeamConfig, teamForGoal, useTeamConfig } from './teamConfig'
import { TeamPopover } from './TeamPopover'
import { useTeamRoles } from './teamRunSettings'

const TeamSettingsDialog = lazyPart(async () => (await import('./TeamSettingsDialog')).TeamSettingsDialog)
const TeamRolePickerDialog = lazyPart(
  async () => (await import('./TeamRolePickerDialog')).TeamRolePickerDialog,
)

interface TeamButtonProps {
  conversation: ConversationSettings
  /** Sends the typed message to these roles. */
  onSend(roleIds: readonly string[]): void
}

/** Shows whether a team works on new tasks, and opens the team settings. */
export function TeamButton({ conversation, onSend }: TeamButtonProps) {
  const { id, workspacePath: folder, workspaceName } = conversation
  const config = useTeamConfig(folder)
  const roles = useTeamRoles()
  // Trimmed, so a draft of spaces counts as empty and the popover's send button stays disabled.
  const taskText = useChatStore(({ drafts }) => drafts[id]?.trim() ?? '')
  const [dialog, setDialog] = useState<'settings' | 'picker'>()
  const popoverId = useId()
  const trigger = useRef<HTMLButtonElement>(null)
  const popover = useRef<HTMLDivElement>(null)
  // While the team is enabled this is set even for a folder without teams, because `teamForGoal`
  // then falls back to an offered template.
  const team = config.enabled ? teamForGoal(config) : undefined
  const close = () => popover.current?.hidePopover()
  const open = (wanted: 'settings' | 'picker') => {
    close()
    setDialog(wanted)
  }
  // `void` makes the effect return undefined, since React would take a returned value for a
  // cleanup function.
  useEffect(() => void loadTeamConfig(folder), [folder])

  return (
    <>
      <Button
        ref={trigger}
        kind="quiet"
        icon="Users"
        className={team ? 'on' : ''}
        title={team ? `当前团队：${team.name}（${team.roleIds.length}人）` : '团队已停用'}
        popoverTarget={popoverId}
      >
        <span>{team?.name || '团队'}</span>
      </Button>
      <div
        ref={popover}
        id={popoverId}
        className="popup-panel team-popover"
        popover="auto"
        onBeforeToggle={({ newState, currentTarget }) => {
          // The event also fires when the popover is about to close, which needs neither a new
          // position nor fresh data.
          if (newState !== 'open') return
          // The trigger is mounted whenever the popover can open, as both are rendered together.
          placePopover(currentTarget, trigger.current!)
          void loadTeamConfig(folder)
        }}
      >
        <TeamPopover
          folder={folder}
          canSend={taskText !== ''}
          onChosen={close}
          onPickRoles={() => open('picker')}
          onManage={() => (folder ? open('settings') : showToast('请先在输入框下面选择文件夹，再设置团队'))}
        />
      </div>
      <Suspense>
        {dialog === 'settings' && (
          <TeamSettingsDialog
            {...config}
            workspaceName={workspaceName}
            roles={roles}
            onChange={(change) => changeTeamConfig(folder, change)}
            onClose={() => setDialog(undefined)}
          />
        )}
        {dialog === 'picker' && (
          <TeamRolePickerDialog
            {...config}
            taskText={taskText}
            roles={roles}
            onConfirm={(roleIds) => {
              // Unmounts the picker, so its selection is gone when it is opened again.
              setDialog(undefined)
              onSend(roleIds)
            }}
            onCancel={() => setDialog(undefined)}
          />
        )}
      </Suspense>
    </>
  )
}
