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
  const { kept, commit } = undone ?? {}
  return (
    <>
      {commit && <StillCommitted commit={commit} />}
      {kept && (
        <Button kind="quiet" onClick={() => hostApi.workspace.reveal(kept)}>
          查看被替换的内容
        </Button>
      )}
    </>
  )
}

/** An undo leaves commits alone. */
export const StillCommitted = ({ commit }: { commit: string }) => (
  <span className="change-undone" title={`撤销只恢复了文件。要连提交一起撤回，运行 git revert ${commit}`}>
    提交 {commit} 里仍有这次修改
  </span>
)
