/*
 * Builds the side bar's Git view and chooses between loading, no repository and the full panel by
 * the store's isRepo. The parts of the panel get no props but read the useGit store themselves, so
 * one refreshGit call updates them together. It is called when the panel mounts, when the pointer
 * enters and from the refresh and retry buttons.
 */
import { useEffect } from 'react'
import { Button, IconButton } from '../../controls/buttons/Button'
import { EmptyState } from '../../controls/lists/EmptyState'
import { Spinner } from '../../controls/Spinner'
import { Count } from '../../controls/lists/Count'
import { SideHeader } from '../layout/SideHeader'
import { useGitWork } from './actions/runGit'
import { Branches } from './Branches'
import { Changes } from './Changes'
import { CommitBox } from './CommitBox'
import { History } from './History'
import { Remotes } from './Remotes'
import { cloneAndOpen, initRepository } from './actions/remotes'
import { Reset } from './Reset'
import { refreshGit, useGit } from './useGit'
import './git.css'

/** The side bar's Git view of the open folder. */
export function GitPanel() {
  const isRepo = useGit(({ isRepo }) => isRepo)
  useEffect(() => void refreshGit(), [])
  // Undefined means that the state is not known yet. It must be tested before the falsy check
  // below, or the offer to initialise a repository would appear during loading.
  if (isRepo === undefined) return <p className="git-note">加载 Git 状态...</p>
  if (!isRepo) return <NoRepository />
  return (
    // Refresh when the pointer enters, to show what was changed in a terminal. The file watcher misses that
    // if .git lies above the open folder.
    <div className="git-panel" onPointerEnter={() => void refreshGit()}>
      <Header />
      <CommitBox />
      <Changes />
      <History />
      <Branches />
      <Remotes />
      <Reset />
    </div>
  )
}

function NoRepository() {
  // A folder that Git failed to read also ends up here. It gets the error and a retry button
  // rather than the offer to initialise or clone.
  const error = useGit(({ error }) => error)
  if (error)
    return (
      <div className="git-none">
        <EmptyState icon="AlertTriangle" title="Git 无法读取此文件夹" hint={error} />
        <Button onClick={() => void refreshGit()}>重试</Button>
      </div>
    )
  return (
    <div className="git-none">
      <EmptyState icon="GitBranch" title="未检测到 Git 仓库" hint="此文件夹尚未初始化为 Git 仓库" />
      <Button kind="primary" onClick={() => void initRepository()}>
        初始化 Git 仓库
      </Button>
      <Button onClick={() => void cloneAndOpen()}>克隆远程仓库</Button>
    </div>
  )
}

function Header() {
  // If the store has no branch name, the title says that there are no commits yet.
  const branch = useGit(({ branch }) => branch)
  // Testing a count rather than a flag keeps the spinner until the last of several overlapping
  // operations has ended.
  const isWorking = useGitWork(({ count }) => count > 0)
  // The stop button follows this separate flag, so work that does not set it shows only the
  // spinner.
  const isConnecting = useGitWork(({ isConnecting }) => isConnecting)
  return (
    <SideHeader icon="GitBranch" title={branch || '尚无提交'}>
      <ChangeCount />
      {isWorking && <Spinner title="Git 正在执行" />}
      {isConnecting && (
        <IconButton icon="Square" size={13} label="停止" onClick={() => void hostApi.git.stop()} />
      )}
      <IconButton icon="RefreshCw" size={14} label="刷新" onClick={() => void refreshGit()} />
    </SideHeader>
  )
}

/** The number of changed files. */
export const ChangeCount = () => <Count value={useGit(({ files }) => files.length)} />
