/*
 * Turns the state from `useUndo` into notes and buttons beside a change, and renders nothing until
 * an undo has finished. The offer to overwrite later changes takes the place of the error text,
 * whereas the notes on a commit and on saved content can appear with either.
 */
import { Button } from '../../../controls/buttons/Button'
import { showInFolder } from '../../../controls/files/openOutside'
import { problemOf } from './undoChanges'
import type { useUndo } from './useUndo'

/** Shows the result of an undo: an error, a question about later changes, or where replaced content was saved. */
export function UndoResult({ undo, mayReplace, outcome }: ReturnType<typeof useUndo>) {
  // The button calls `undo()` without arguments, so the click event isn't taken for a list of
  // changes and `mayReplace`, now true, becomes the consent to overwrite.
  if (!outcome) return null
  const { kept, commit } = outcome
  const problem = problemOf(outcome)
  return (
    <>
      {mayReplace ? (
        <>
          <span className="change-undone">此后文件又有改动</span>
          <Button kind="quiet" title="恢复修改之前的内容；现在的内容会另存一份" onClick={() => undo()}>
            仍要恢复
          </Button>
        </>
      ) : (
        problem && (
          <span className="undo-problem" role="alert" title={problem}>
            {problem}
          </span>
        )
      )}
      {commit && (
        <span
          className="change-undone"
          title={`撤销只恢复了文件。要连提交一起撤回，运行 git revert ${commit}`}
        >
          提交 {commit} 里仍有这次修改
        </span>
      )}
      {kept && (
        <Button kind="quiet" onClick={() => showInFolder(kept)}>
          查看被替换的内容
        </Button>
      )}
    </>
  )
}
