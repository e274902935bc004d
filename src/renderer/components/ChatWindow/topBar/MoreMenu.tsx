import { Suspense, useState } from 'react'
import { lazyPart } from '../../../lazyPart'
import { MenuButton, MenuItem } from '../../controls/overlays/Menu'
import { useSwitch } from '../state/switches'
import { copyAllMessages } from '../transcript/messages/actions/copyMessage'
import { toggleAllThinking } from '../transcript/parts/useThinkingFold'

const TrajectoryViewer = lazyPart(async () => (await import('../runs/TrajectoryViewer')).TrajectoryViewer)
const CheckpointManagerDialog = lazyPart(
  async () => (await import('../runs/CheckpointManagerDialog')).CheckpointManagerDialog,
)

export function MoreMenu({ conversationId }: { conversationId: string }) {
  const [asksEachStep, toggleAsking] = useSwitch('stepByStep')
  const [open, setOpen] = useState<'runs' | 'checkpoints'>()
  const close = () => setOpen(undefined)
  return (
    <>
      <MenuButton
        className="chat-more"
        kind="quiet"
        icon="TextAlignJustify"
        title="更多操作"
        aria-label="更多操作"
        menu={
          <>
            <MenuItem label="展开/折叠思考过程" onChoose={toggleAllThinking} />
            <MenuItem label="复制所有消息" onChoose={() => void copyAllMessages(conversationId)} />
            <hr />
            <MenuItem
              label="逐步确认"
              detail="智能体每调用一次工具，都先问你"
              isCurrent={asksEachStep}
              onChoose={toggleAsking}
            />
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
