/*
 * Renders the status items that describe the format of a tab's text. useModelFormat supplies both
 * the current values and the setters, so a menu choice goes straight to it and no state is kept
 * here. The encoding is plain text without a menu, and reads UTF-8 when the tab names none.
 */
import { MenuItem } from '../../controls/overlays/Menu'
import type { EditorTab } from '../tabs/useTabs'
import { INDENTATIONS, indentationOf, LINE_ENDINGS, useModelFormat } from './modelFormat'
import { StatusMenu } from '../layout/StatusMenu'

/** Shows a text's indentation, encoding and line endings, with menus to change them. */
export function FormatStatus({ id, encoding = 'UTF-8' }: EditorTab) {
  const format = useModelFormat(id)
  if (!format) return null
  // indentation is already a label, so choices are compared with it through indentationOf;
  // lineEnding is compared with the choice itself.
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
      <span title="编码">{encoding}</span>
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
