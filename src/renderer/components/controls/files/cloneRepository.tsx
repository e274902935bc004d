import { useEffect, useState } from 'react'
import type { Workspace } from '../../../../shared/hostApi/workspace'
import { failure } from '../../../../shared/result'
import { askForText, askToChoose } from '../overlays/ask'
import { showToast } from '../overlays/Toast'

/** Progress is only shown if cloning takes longer than this. */
const SHORT_MS = 400

/**
 * Asks for a repository's URL and a folder, and clones it.
 * Returns the new folder; null if it was cancelled or failed.
 */
export async function cloneRepository(): Promise<Workspace | null> {
  const url = await askForText({ title: '克隆 Git 仓库', placeholder: '输入 Git 仓库 URL...' })
  if (!url) return null
  let isDone = false
  const stopListening = hostApi.git.onCloneProgress(() => {
    stopListening() // the user has chosen the folder, and Git is running
    setTimeout(() => isDone || void showProgress(url, cloning), SHORT_MS)
  })
  const cloning = hostApi.git.clone(url).catch(failure)
  const result = await cloning
  isDone = true
  stopListening()
  if ('canceled' in result) return null
  if (!result.success) {
    showToast(`❌ 克隆失败: ${result.error}`)
    return null
  }
  const { path, name } = result
  showToast(`✅ 克隆成功: ${name}`)
  await hostApi.workspace.addRecent(path, name)
  return { path, name }
}

/** Shows the progress. The user can stop cloning or let it continue in the background. */
async function showProgress(url: string, cloning: Promise<unknown>): Promise<void> {
  const choice = await askToChoose({
    title: '正在克隆仓库',
    message: url,
    choices: [
      { label: '停止', answer: 'stop' },
      { label: '在后台继续', answer: 'hide' },
    ],
    children: <CloneProgress />,
    isUnexpected: true,
    closeWhen: cloning,
  })
  if (choice === 'stop') await hostApi.git.stop()
}

/** Git's names for the steps, with their translations. */
const steps: Record<string, string> = {
  'Receiving objects': '正在接收文件',
  'Resolving deltas': '正在整理',
  'Updating files': '正在写入文件',
}

function CloneProgress() {
  const [progress, setProgress] = useState<{ step: string; percent: number }>()
  useEffect(() => hostApi.git.onCloneProgress(setProgress), [])
  const text = progress ? `${steps[progress.step] ?? '服务器正在准备'} ${progress.percent}%` : '正在连接...'
  return (
    <>
      <progress max={100} value={progress?.percent} aria-label="克隆进度" style={{ width: '100%' }} />
      <p role="status">{text}</p>
    </>
  )
}
