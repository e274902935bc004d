/*
 * Shows the current branch in the status bar, read from the shared Git store, with marks for local
 * changes and unpushed commits. The menu lists the other branches and hands the chosen one to
 * checkoutBranch.
 */
import { Icon } from '../../../theme/Icon'
import { MenuItem } from '../../controls/overlays/Menu'
import { StatusMenu } from '../layout/StatusMenu'
import { checkoutBranch } from './actions/branches'
import { useGit } from './useGit'

/** Shows the Git branch in the status bar, with a menu to switch. */
export function BranchStatus() {
  const branch = useGit(({ branch }) => branch)
  const others = useGit(({ branches }) => branches).filter((name) => name !== branch)
  const ahead = useGit(({ ahead }) => ahead)
  const hasChanges = useGit(({ files }) => files.length > 0)
  // Without a branch name the whole item disappears. This return must stay below the hooks,
  // because React needs the same hooks in the same order on each render.
  if (!branch) return null
  const title = [
    `当前分支: ${branch}`,
    hasChanges && ' (工作区有更改)',
    ahead > 0 && ` · ${ahead} 个提交未推送`,
  ]
  const label = (
    <>
      <Icon name="GitBranch" size={12} />
      {branch}
      {hasChanges && <b className="git-changed">*</b>}
      {ahead > 0 && <b className="git-ahead">↑{ahead}</b>}
    </>
  )
  return (
    <StatusMenu label={label} title={title.filter(Boolean).join('')}>
      <h3>{others.length > 0 ? '切换分支' : '仅有一个分支'}</h3>
      {others.map((name) => (
        <MenuItem key={name} icon="GitBranch" label={name} onChoose={() => void checkoutBranch(name)} />
      ))}
    </StatusMenu>
  )
}
