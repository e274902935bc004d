/*
 * Shows the changed files in groups, below buttons for the remote and a notice about an unfinished
 * operation. changeLists groups the files from the Git store, and the groups are flattened into
 * the rows of one virtual list. A file's eye button puts it into the shown state, which opens
 * ChangeDialog until the dialog is closed.
 */
import { useMemo, useState } from 'react'
import type { GitFile } from '../../../../shared/hostApi/git'
import { Button } from '../../controls/buttons/Button'
import { VirtualList } from '../../controls/lists/VirtualList'
import { MenuButton, MenuItem } from '../../controls/overlays/Menu'
import { abortMerge } from './actions/branches'
import { BRANCHES } from './Branches'
import { ChangeDialog } from './ChangeDialog'
import { ChangedFile } from './ChangedFile'
import { revert, useDraft } from './actions/commits'
import { changeLists, type ChangeList } from './files'
import { REMOTES } from './Remotes'
import { fetchAll, pull, push, sync } from './actions/remotes'
import { showSection } from './Section'
import { EVERYTHING, stage, unstage } from './actions/staging'
import { useGit } from './useGit'

/**
 * The pixel height of a row, for headings and files alike. The list's total height is computed
 * from it, so both kinds must really be this tall.
 */
const ROW_HEIGHT = 24
/** A longer list gets its own scroll bar. */
const MAX_ROWS = 18

export function Changes() {
  const files = useGit(({ files }) => files)
  const lists = useMemo(() => changeLists(files), [files])
  const [shown, setShown] = useState<GitFile>()
  // Each group is followed by its own files, and the renderer recognises a group by its id
  // property, which a GitFile therefore must not have. Groups of 2 and 3 files make 7 rows, 168
  // pixels high; from 18 rows on, the height stays at 432.
  const rows = useMemo(() => lists.flatMap((list) => [list, ...list.files]), [lists])
  return (
    <section aria-label="更改" className="git-changes">
      <Actions hasStaged={lists.some(({ id }) => id === 'staged')} />
      <Unfinished hasConflicts={lists.some(({ id }) => id === 'conflicts')} />
      {files.length === 0 && <p className="git-note">✓ 工作区干净，无更改</p>}
      <VirtualList
        items={rows}
        rowHeight={ROW_HEIGHT}
        style={{ flex: 'none', height: Math.min(rows.length, MAX_ROWS) * ROW_HEIGHT }}
      >
        {(row) =>
          'id' in row ? (
            <ListHead key={row.id} list={row} />
          ) : (
            <ChangedFile key={row.path} file={row} onShow={setShown} />
          )
        }
      </VirtualList>
      {shown && <ChangeDialog file={shown} onClose={() => setShown(undefined)} />}
    </section>
  )
}

/**
 * The user's words for the operations, keyed by the store's unfinished value. They appear in the
 * notice, on its button and in the texts of abortMerge.
 */
const begun = { merge: '合并', rebase: '变基', 'cherry-pick': '拣选', revert: '撤销提交' }

/** Shown while a merge, rebase or similar operation is unfinished, even if no conflicts are left. */
function Unfinished({ hasConflicts }: { hasConflicts: boolean }) {
  const unfinished = useGit(({ unfinished }) => unfinished)
  if (!unfinished && !hasConflicts) return null
  // Files can be in conflict although no operation is reported as unfinished. The notice then uses
  // the words for a merge.
  const name = begun[unfinished ?? 'merge']
  return (
    <div className="git-unfinished" role="status">
      <p>
        {name}还没有完成：{hasConflicts ? '改好有冲突的文件，然后提交。' : '提交就能完成它。'}
      </p>
      <Button kind="quiet" onClick={() => void abortMerge(name)}>
        放弃{name}
      </Button>
    </div>
  )
}

function Actions({ hasStaged }: { hasStaged: boolean }) {
  const ahead = useGit(({ ahead }) => ahead)
  // With an empty log this is undefined, and the menu leaves out the item that reverts the newest
  // commit.
  const newest = useGit(({ log }) => log[0])
  // True while staged changes wait and the message is blank, which disables the push and sync
  // buttons and gives them a tooltip with the reason. Because the selector returns a boolean,
  // typing rerenders the buttons only when the result flips, not with each key.
  const isCommitDue = useDraft(({ message }) => hasStaged && !message.trim())
  const reason = isCommitDue ? '有已暂存的更改尚未提交' : undefined
  return (
    <div className="git-actions">
      <Button kind="quiet" disabled={isCommitDue} title={reason} onClick={() => void push()}>
        推送{ahead > 0 && <data>↑{ahead}</data>}
      </Button>
      <Button kind="quiet" onClick={() => void pull()}>
        拉取
      </Button>
      <Button kind="quiet" disabled={isCommitDue} title={reason} onClick={() => void sync()}>
        同步
      </Button>
      <MenuButton
        kind="quiet"
        menu={
          <>
            <MenuItem label="获取 (Fetch)" onChoose={() => void fetchAll()} />
            <MenuItem label="拉取 (Pull)" onChoose={() => void pull()} />
            <MenuItem label="推送 (Push)" onChoose={() => void push()} />
            <hr />
            <MenuItem label="分支管理" onChoose={() => showSection(BRANCHES)} />
            <MenuItem label="远程仓库" onChoose={() => showSection(REMOTES)} />
            {newest && (
              <MenuItem
                label="撤销 (Revert)"
                onChoose={() => void revert(newest, '确定要撤销最近一次提交吗？')}
              />
            )}
          </>
        }
      >
        更多 ▾
      </MenuButton>
    </div>
  )
}

const titles = { conflicts: '合并冲突', staged: '暂存的更改', changes: '更改', untracked: '未跟踪的文件' }

function ListHead({ list: { id, files } }: { list: ChangeList }) {
  // Unstaging is given the files of this list, whereas both staging buttons pass EVERYTHING, so
  // either one also stages the other list. Conflicts get no button for the whole list, which
  // leaves them to be marked as resolved in their own rows.
  const actions = {
    conflicts: undefined,
    staged: { label: '全部取消暂存', run: () => unstage(files) },
    changes: { label: '全部暂存', run: () => stage(EVERYTHING) },
    untracked: { label: '全部暂存', run: () => stage(EVERYTHING) },
  }
  const action = actions[id]
  return (
    <div className="git-list-head">
      <h4>{titles[id]}</h4>
      <data>{files.length}</data>
      {action && (
        <Button kind="quiet" onClick={() => void action.run()}>
          {action.label}
        </Button>
      )}
    </div>
  )
}
