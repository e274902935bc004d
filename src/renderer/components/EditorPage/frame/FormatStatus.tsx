/*
 * Shows three menus for the format of the active text. Indentation and line endings are read from
 * the editor's model and changed there, while the encoding belongs to the tab and is changed by
 * opening or saving the file again.
 */
import { textEncodings } from '../../../../shared/text/encodings'
import { MenuItem } from '../../controls/overlays/Menu'
import { reopenWithEncoding, saveWithEncoding } from '../tabs/saveTab'
import type { EditorTab } from '../tabs/useTabs'
import { INDENTATIONS, indentationOf, LINE_ENDINGS, useModelFormat } from './modelFormat'
import { StatusMenu } from '../layout/StatusMenu'

/** Shows a text's indentation, encoding and line endings, with menus to change them. */
export function FormatStatus(tab: EditorTab) {
  // A tab without an encoding shows UTF-8, which is then also marked as the current choice for
  // reopening.
  const { id, encoding = 'UTF-8' } = tab
  const format = useModelFormat(id)
  // Tabs without a text model have no format to show.
  if (!format) return null
  // `indentation` is a finished label, so the menu finds the current choice by comparing labels. A
  // text with 3 spaces shows its own label on the button, but no entry is marked. Choosing an
  // indentation leaves existing text alone; the conversion entries rewrite it.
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
      <StatusMenu label={encoding} title="选择编码">
        <h3>通过编码重新打开</h3>
        {textEncodings.map((choice) => (
          <MenuItem
            key={choice}
            label={choice}
            isCurrent={choice === encoding}
            onChoose={() => void reopenWithEncoding(tab, choice)}
          />
        ))}
        <h3>通过编码保存</h3>
        {textEncodings.map((choice) => (
          <MenuItem key={choice} label={choice} onChoose={() => void saveWithEncoding(tab, choice)} />
        ))}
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
