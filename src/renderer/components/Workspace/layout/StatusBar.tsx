import { fileNameOf } from '../../../fileTypes/fileTypes'
import { MenuItem } from '../../controls/overlays/Menu'
import { BranchStatus } from '../git/BranchStatus'
import { ProblemStatus } from '../language/problems/ProblemStatus'
import { usePlaces } from '../tabs/places'
import { useActiveTab } from '../tabs/useTabs'
import { INDENTATIONS, indentationOf, LINE_ENDINGS, useModelFormat } from './modelFormat'
import { StatusMenu } from './StatusMenu'
import './statusBar.css'

/** One line under everything: where one is, and how the text is written. */
export function StatusBar() {
  const tab = useActiveTab()
  const language = tab?.language ?? ''
  return (
    <footer className="status-bar">
      <BranchStatus />
      <ProblemStatus />
      <span className="status-rest" />
      <CursorStatus />
      {tab && <FormatStatus tabId={tab.id} />}
      <span title="语言模式">{language ? capitalized(language) : 'Plain Text'}</span>
      <span>{tab?.path ? fileNameOf(tab.path) : '就绪'}</span>
    </footer>
  )
}

const capitalized = (text: string) => text[0]!.toUpperCase() + text.slice(1)

function CursorStatus() {
  const { line, column } = usePlaces(({ cursor }) => cursor)
  return (
    <span title="行, 列">
      Ln {line}, Col {column}
    </span>
  )
}

/** Nothing for a tab without a text. */
function FormatStatus({ tabId }: { tabId: string }) {
  const format = useModelFormat(tabId)
  if (!format) return null
  const { indentation, lineEnding, setIndentation, convertIndentation, setLineEnding } = format
  return (
    <>
      <StatusMenu label={indentation} title="选择缩进方式">
        <h3>缩进方式</h3>
        {INDENTATIONS.map((choice) => (
          <MenuItem
            key={indentationOf(choice)}
            label={indentationOf(choice)}
            isCurrent={indentationOf(choice) === indentation}
            onChoose={() => setIndentation(choice)}
          />
        ))}
        <h3>使用空格缩进转换</h3>
        <MenuItem label="将缩进转换为空格" onChoose={() => convertIndentation('spaces')} />
        <MenuItem label="将缩进转换为制表符" onChoose={() => convertIndentation('tabs')} />
      </StatusMenu>
      <StatusMenu label={lineEnding} title="选择行尾序列">
        <h3>选择行尾序列</h3>
        {LINE_ENDINGS.map((choice) => (
          <MenuItem
            key={choice}
            label={choice}
            isCurrent={choice === lineEnding}
            onChoose={() => setLineEnding(choice)}
          />
        ))}
      </StatusMenu>
    </>
  )
}
