import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { isRecord, parseRecord } from '../../../../shared/record'
import { lockFileManager, lockFiles } from '../packageManager'
import { readManifest, readTextOf } from '../projectFiles'
import { isLoneCommand } from '../reading/lineShape'
import { findInstall, hasExplanation } from './detectInstallCommand'

/** Returns a notice for the model if an install isn't needed, or undefined if it should run. */
export function installedNotice(command: string, folder: string): string | undefined {
  const install = findInstall(command, folder)
  if (!install || !isLoneCommand(command) || hasExplanation(command)) return undefined
  const namesPackages = install.args.slice(1).some(({ text }) => !text.startsWith('-'))
  const project = install.folders[0] ?? folder
  if (namesPackages || !hasAllPackages(project)) return undefined
  const manager = lockFileManager(project)
  const found = manager ? `${lockFiles[manager]} 存在且 node_modules 已安装` : 'node_modules 已存在'
  return `⚠️ 检测到 ${found}，依赖已就绪（检查目录: ${project}）。无需重复执行 npm install，请直接执行项目的启动命令（如 npm run dev / pnpm dev / yarn dev）。若确实需要重装（如依赖损坏、package.json 新增依赖），请在命令中显式注明原因后再执行。`
}

/** Whether the last install was completed and package.json hasn't requested other packages since. */
function hasAllPackages(project: string): boolean {
  const modules = join(project, 'node_modules')
  if (!existsSync(join(modules, '.package-lock.json'))) return false
  const manifest = readManifest(project)
  if (manifest.workspaces) return false // each workspace has its own packages
  const wanted = packagesOf(manifest)
  const locked = lockedPackages(project)
  return Object.entries(wanted).every(
    ([name, range]) => existsSync(join(modules, name)) && (!locked || locked[name] === range),
  )
}

function packagesOf(manifest: Record<string, unknown>): Record<string, unknown> {
  const { dependencies, devDependencies } = manifest
  return { ...(isRecord(devDependencies) && devDependencies), ...(isRecord(dependencies) && dependencies) }
}

/** Returns the version ranges that were requested at the last install. */
function lockedPackages(project: string): Record<string, unknown> | undefined {
  const packages = parseRecord(readTextOf(join(project, 'package-lock.json')))?.packages
  const root = isRecord(packages) ? packages[''] : undefined
  return isRecord(root) ? packagesOf(root) : undefined // undefined if another package manager is used
}
