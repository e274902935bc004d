import { useRef, type ReactNode } from 'react'
import { IconButton } from '../../controls/buttons/Button'
import { readAttachments } from './attachments/readAttachments'
import { canSearch, useChosenModel } from '../../../services/models/chosenModel'
import { useSwitch, type ChatSwitch } from '../state/switches'

interface ToolsBarProps {
  conversationId: string
  /** Questions are answered without tools, but offer deep thinking and web search. */
  isQuestion: boolean
  onReference(): void
  /** Further buttons that only agent tasks have. */
  children?: ReactNode
}

/** The buttons that add something to the message. */
export function ToolsBar({ conversationId, isQuestion, onReference, children }: ToolsBarProps) {
  const chooser = useRef<HTMLInputElement>(null)
  useChosenModel() // the switches depend on the chosen model
  return (
    <div className="composer-tools">
      <IconButton icon="Plus" label="上传文件" onClick={() => chooser.current?.click()} />
      <input
        ref={chooser}
        type="file"
        multiple
        hidden
        onChange={({ target }) => {
          void readAttachments(conversationId, [...(target.files ?? [])])
          target.value = '' // allows choosing the same file again
        }}
      />
      <IconButton icon="AtSign" label="引用上下文" onClick={onReference} />
      {isQuestion && (
        <>
          <Toggle name="deepThink" icon="Brain" label="深度思考（reasoner 模型 + CoT 推理）" />
          {canSearch() && <Toggle name="search" icon="Search" label="联网搜索" />}
        </>
      )}
      {children}
    </div>
  )
}

function Toggle({ name, ...button }: { name: ChatSwitch; icon: 'Brain' | 'Search'; label: string }) {
  const [isOn, toggle] = useSwitch(name)
  return <IconButton {...button} className={isOn ? 'on' : ''} aria-pressed={isOn} onClick={toggle} />
}
