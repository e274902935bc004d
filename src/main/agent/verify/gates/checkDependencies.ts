import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { GateResult } from '../../../../shared/agent/work'
import { isRecord } from '../../../../shared/record'
import { readManifest } from '../../../tools/commands/projectFiles'
import { lockedBy } from '../../../tools/commands/packageManager'

/** Whether a project's packages are installed. */
export function checkDependencies(folder: string): GateResult {
  if (!existsSync(join(folder, 'package.json'))) return { ok: true, detail: '非 Node 项目，跳过依赖检查' }
  if (existsSync(join(folder, 'node_modules')) || existsSync(join(folder, '.pnp.cjs')))
    return { ok: true, detail: 'node_modules 已存在，依赖就绪' }
  const manifest = readManifest(folder)
  const lists = [manifest.dependencies, manifest.devDependencies, manifest.optionalDependencies]
  if (!lists.some((list) => isRecord(list) && Object.keys(list).length > 0))
    return { ok: true, detail: '项目没有依赖，无需安装' }
  return lockedBy(folder)
    ? { ok: false, detail: '存在 lockfile 但 node_modules 缺失，需要先安装依赖（npm install）' }
    : { ok: true, detail: '无 lockfile（可能是全新项目），跳过依赖检查' }
}
