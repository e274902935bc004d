/*
 * Brings the packages that a plugin's package.json asks for into its node_modules folder. It stops
 * early if there is nothing to install; otherwise it rewrites package.json in reduced form and
 * then runs npm in the folder.
 */
import { rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { isRecord } from '../../../shared/record'
import { messageOf } from '../../../shared/result'
import { isFile } from '../../base/files/fileEntry'
import { readPackageFile } from '../readManifest'
import { registryAddress } from './registry'
import { runNpm } from './runNpm'

const installTimeoutMs = 300_000
const dependencyFields = ['dependencies', 'optionalDependencies', 'peerDependencies'] as const

/** Installs the dependencies of a plugin in its folder. Install scripts aren't executed. */
export async function installDependencies(folder: string, registry?: string): Promise<void> {
  const own = await readPackageFile(folder)
  if (!own) return
  const needed = dependencyFields.flatMap((field) => Object.keys(isRecord(own[field]) ? own[field] : {}))
  // This also returns if no dependencies are named, because every is true for an empty list. Only
  // the presence of a package counts, not its version.
  if (needed.every((name) => isFile(join(folder, 'node_modules', name, 'package.json')))) return

  const packageFile = join(folder, 'package.json')
  // Without these changes, npm would also resolve development dependencies, and use the settings in the folder.
  const { devDependencies: _, workspaces: __, ...used } = own
  await rm(join(folder, '.npmrc'), { force: true })
  // Overwrites the file in the folder itself, so callers must pass a copy that may be changed.
  await writeFile(packageFile, JSON.stringify(used, null, 2))
  const options = ['--omit=dev', '--no-package-lock', '--no-audit', '--no-fund', '--quiet']
  try {
    await runNpm(
      ['install', ...options, '--registry', await registryAddress(registry)],
      folder,
      installTimeoutMs,
    )
  } catch (error) {
    throw new Error(`没能安装它依赖的包：${messageOf(error)}`, { cause: error })
  }
}
