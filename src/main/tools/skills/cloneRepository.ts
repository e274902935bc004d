import { messageOf } from '../../../shared/result'
import { folderSize } from '../../base/files/folderSize'
import { runGit } from '../../workspace/runGit'

const TIMEOUT_MS = 120_000
const MAX_BYTES = 200_000_000

export interface Repository {
  url: string
  /** A branch or tag. By default, the repository's default branch is used. */
  ref?: string
}

/** Clones the latest commit of a repository. Symbolic links become plain files. */
export async function cloneRepository(
  { url, ref }: Repository,
  folder: string,
  protocol = 'https',
): Promise<void> {
  const args = ['-c', 'core.symlinks=false', 'clone', '--depth', '1', ...(ref ? ['--branch', ref] : [])]
  const tooLarge = new AbortController()
  const watch = setInterval(() => {
    void folderSize(folder).then((size) => size > MAX_BYTES && tooLarge.abort())
  }, 1000)
  try {
    await runGit([...args, '--', url, folder], {
      env: { GIT_ALLOW_PROTOCOL: protocol, GIT_LFS_SKIP_SMUDGE: '1' },
      timeoutMs: TIMEOUT_MS,
      signal: tooLarge.signal,
    })
  } catch (error) {
    const said = messageOf(error).split('\n').at(-1)
    const text = tooLarge.signal.aborted
      ? `仓库超过 ${MAX_BYTES / 1e6} MB，没有导入`
      : `无法下载仓库：${said}`
    throw new Error(text, { cause: error })
  } finally {
    clearInterval(watch)
  }
}
