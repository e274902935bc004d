import { chmod, lstat, mkdir, readdir, realpath } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { isFile } from '../../base/files/fileEntry'
import { isSubPath } from '../../base/files/paths'
import { runProgram } from '../../base/processes/childProcess'
import { runNpm } from './runNpm'

const downloadTimeoutMs = 120_000
const unpackTimeoutMs = 30_000

/**
 * Matches only package names with an optional version. npm also accepts folders, files and URLs, whose scripts it
 * would execute.
 */
const packageText = /^(?:@[a-z\d][\w.~-]*\/)?[a-z\d][\w.~-]*(?:@[a-z\d][\w.+-]*)?$/i
const archiveName = /\.(?:tgz|tar|tar\.gz)$/i

/** Downloads and unpacks a package without executing its code. Returns the folder with its files. */
export async function unpackPackage(packageName: string, registry: string, work: string): Promise<string> {
  if (!packageText.test(packageName) || archiveName.test(packageName))
    throw new Error(`这不是 npm 包名：${packageName}`)
  const printed = await runNpm(
    ['pack', packageName, '--pack-destination', work, '--registry', registry, '--quiet'],
    work,
    downloadTimeoutMs,
  )
  const archive = join(work, basename(printed))
  if (!isFile(archive)) throw new Error('下载失败：未找到 tarball 文件')

  const extracted = join(work, 'extracted')
  await mkdir(extracted)
  const unpacked = await runProgram('tar', ['-xzf', archive, '-C', extracted], { timeoutMs: unpackTimeoutMs })
  if (unpacked.ended !== 'exit' || unpacked.exitCode !== 0)
    throw new Error(`无法解压：${unpacked.stderr.trim().slice(0, 300)}`)
  const folder = join(extracted, 'package')
  await checkUnpackedFiles(folder, folder)
  return folder
}

/**
 * Checks that unpacked files contain no links to outside of the package and no special files. Makes all files
 * readable and deletable for the user.
 */
async function checkUnpackedFiles(path: string, root: string): Promise<void> {
  const entry = await lstat(path)
  if (entry.isSymbolicLink() && path !== root && isSubPath(root, await realpath(path))) return
  if (!entry.isDirectory() && !entry.isFile()) throw new Error(`包里有指向别处的内容：${basename(path)}`)
  await chmod(path, (entry.mode & 0o777) | (entry.isDirectory() ? 0o700 : 0o600))
  if (entry.isDirectory())
    for (const name of await readdir(path)) await checkUnpackedFiles(join(path, name), root)
}
