import { Button } from '../../controls/buttons/Button'

interface AgentFileEditorProps {
  /** To begin with. */
  initialFileName?: string
  onClose(): void
}

/** The agents as texts: their files, and an editor for them. */
export function AgentFileEditor({ initialFileName, onClose }: AgentFileEditorProps) {
  return (
    <section className="agent-files" aria-label="智能体代码编辑器">
      <Button icon="ArrowLeft" title="返回智能体列表" onClick={onClose}>
        返回
      </Button>
      {initialFileName}
    </section>
  )
}
