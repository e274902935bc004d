import { isAbsent } from '../../base/files/fileEntry'
import { folderSize } from '../../base/files/folderSize'
import { proxyAddress } from '../../desktop/system/proxy'
import { runProgram } from '../../base/processes/childProcess'

const LONGEST_MS = 120_000
const LARGEST = 200_000_000

export interface Repository {
  url: string
  /** A branch or tag; the usual branch without it. */
  ref?: string
}

/** Fetches the newest state of a repository. What is a link there becomes a plain file. */
export async function cloneRepository(
  { url, ref }: Repository,
  folder: string,
  protocol = 'https',
): Promise<void> {
  const proxy = proxyAddress()
  const settings = ['core.symlinks=false', ...(proxy ? [`http.proxy=${proxy}`] : [])].flatMap((each) => [
    '-c',
    each,
  ])
  const args = [...settings, 'clone', '--depth', '1', ...(ref ? ['--branch', ref] : [])]
  const tooLarge = new AbortController()
  const watch = setInterval(() => {
    void folderSize(folder).then((size) => size > LARGEST && tooLarge.abort())
  }, 1000)
  try {
    const { exitCode, ended, stderr } = await runProgram('git', [...args, '--', url, folder], {
      env: { GIT_ALLOW_PROTOCOL: protocol, GIT_TERMINAL_PROMPT: '0', GIT_LFS_SKIP_SMUDGE: '1' },
      timeoutMs: LONGEST_MS,
      signal: tooLarge.signal,
    })
    if (ended === 'timeout') throw new Error('下载超时，请检查网络后重试')
    if (ended === 'abort') throw new Error(`仓库超过 ${LARGEST / 1e6} MB，没有导入`)
    if (exitCode !== 0) throw new Error(`无法下载仓库：${stderr.trim().split('\n').at(-1) ?? ''}`)
  } catch (error) {
    throw isAbsent(error) ? new Error('下载仓库需要 git，请先安装它，或粘贴 SKILL.md 的内容') : error
  } finally {
    clearInterval(watch)
  }
}
