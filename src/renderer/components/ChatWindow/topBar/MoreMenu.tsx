/*
 * Builds the "more" menu of a conversation and opens the run viewer and the checkpoint dialog from
 * it. Which entries appear depends on whether there are messages, whether there is a folder and
 * whether the side panel's entry is wanted. Message actions use the conversation's id, while the
 * task switches and the side panel have state outside this component.
 */
import { Suspense, useState } from 'react'
import type { ConversationPart } from '../../../../shared/conversation'
import { lazyPart } from '../../../lazyPart'
import { IconMenuButton, MenuItem } from '../../controls/overlays/Menu'
import { toggleSidePanel, useSidePanel } from '../state/sidePanel'
import { taskSwitches, useSwitch } from '../state/switches'
import { startCopying, startSaving } from '../saving/startSaving'
import { toggleAllThinking } from '../transcript/parts/useThinkingFold'

/**
 * Dynamic imports keep the two dialogs out of this module. The Suspense boundary below has no
 * fallback, so nothing is shown in their place while they load.
 */
const TrajectoryViewer = lazyPart(async () => (await import('../runs/TrajectoryViewer')).TrajectoryViewer)
const CheckpointManagerDialog = lazyPart(
  async () => (await import('../runs/CheckpointManagerDialog')).CheckpointManagerDialog,
)

interface MoreMenuProps {
  conversation: ConversationPart
  /** Adds the side panel's entry, because the bar beside the code editor has no room for its button. */
  withSidePanel?: boolean
}

export function MoreMenu({ conversation, withSidePanel }: MoreMenuProps) {
  const { id, messages, workspacePath } = conversation
  // Copying, saving and folding need messages. If there are none and the side panel's entry isn't
  // wanted either, the first separator is dropped too, and the menu begins with the task switches.
  const hasBegun = messages.length > 0
  const hasSidePanel = useSidePanel(({ isOpen }) => isOpen)
  // One value for both dialogs, so they can't be open at once; undefined means that neither is.
  const [open, setOpen] = useState<'runs' | 'checkpoints'>()
  const close = () => setOpen(undefined)
  return (
    <>
      <IconMenuButton
        icon="TextAlignJustify"
        label="更多操作"
        menu={
          <>
            {hasBegun && (
              <>
                <MenuItem label="展开/折叠思考过程" onChoose={toggleAllThinking} />
                <MenuItem label="复制所有消息" onChoose={() => void startCopying(id)} />
                {(workspacePath || withSidePanel) && (
                  <MenuItem label="保存到工作空间" onChoose={() => startSaving(id)} />
                )}
              </>
            )}
            {withSidePanel && (
              <MenuItem label={hasSidePanel ? '收起详情面板' : '打开详情面板'} onChoose={toggleSidePanel} />
            )}
            {(hasBegun || withSidePanel) && <hr />}
            {taskSwitches.map((taskSwitch) => (
              <TaskSwitchItem key={taskSwitch.name} {...taskSwitch} />
            ))}
            <hr />
            <MenuItem label="执行轨迹…" onChoose={() => setOpen('runs')} />
            <MenuItem label="任务断点…" onChoose={() => setOpen('checkpoints')} />
          </>
        }
      />
      <Suspense>
        {open === 'runs' && <TrajectoryViewer onClose={close} />}
        {open === 'checkpoints' && <CheckpointManagerDialog onClose={close} />}
      </Suspense>
    </>
  )
}

/**
 * A component of its own because `useSwitch` is a hook. Called in the loop above, it would make
 * the number of hooks depend on the length of the list.
 */
function TaskSwitchItem({ name, label, detail }: (typeof taskSwitches)[number]) {
  const [isOn, toggle] = useSwitch(name)
  return <MenuItem label={label} detail={detail} isCurrent={isOn} onChoose={toggle} />
}
