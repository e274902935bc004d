import { Button } from '../../../controls/buttons/Button'
import type { useUndo } from './useUndo'

/** What is left to decide or to look at once an undo was tried. */
export function AfterUndo({ undo, mayReplace, undone }: ReturnType<typeof useUndo>) {
  if (mayReplace)
    return (
      <>
        <span className="change-undone">此后文件又有改动</span>
        <Button kind="quiet" title="恢复修改之前的内容；现在的内容会另存一份" onClick={undo}>
          仍要恢复
        </Button>
      </>
    )
  const kept = undone?.kept
  return kept ? (
    <Button kind="quiet" onClick={() => hostApi.workspace.reveal(kept)}>
      查看被替换的内容
    </Button>
  ) : null
}
