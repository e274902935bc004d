/*
 * Decides whether absent packages hold the task up. Each early return lets the task pass, so only
 * a folder with declared packages, a lockfile and no installation gets as far as the last
 * question: whether the task's own records show that it chose the packages.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { GateResult, ToolExecutionRecord } from '../../../../shared/agent/work'
import { lockFileManager } from '../../../tools/commands/packageManager'
import { readManifest } from '../../../tools/commands/projectFiles'
import { hasChosenPackages, isInstalled, packagesIn } from '../project/packages'

/**
 * Checks whether a project's packages are installed. Missing packages block the task only if the task itself has chosen
 * them.
 */
export function checkDependencies(folder: string, records: readonly ToolExecutionRecord[]): GateResult {
  if (!existsSync(join(folder, 'package.json'))) return { ok: true, detail: '非 Node 项目，跳过依赖检查' }
  if (isInstalled(folder)) return { ok: true, detail: 'node_modules 已存在，依赖就绪' }
  // A manifest that declares nothing has nothing to install, so a missing node_modules is no
  // failure here.
  if (Object.keys(packagesIn(readManifest(folder))).length === 0)
    return { ok: true, detail: '项目没有依赖，无需安装' }
  if (!lockFileManager(folder)) return { ok: true, detail: '无 lockfile（可能是全新项目），跳过依赖检查' }
  return hasChosenPackages(folder, records)
    ? { ok: false, detail: '存在 lockfile 但 node_modules 缺失，需要先安装依赖（npm install）' }
    : { ok: true, detail: '依赖在任务开始前就没有安装，不影响本次任务' }
}
