import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { ToolExecutionRecord } from '../../../../shared/agent/work'
import { isRecord, parseRecord } from '../../../../shared/record'
import { packagesRootOf } from '../../../tools/commands/packageManager'
import { readManifest } from '../../../tools/commands/projectFiles'

/** Returns the dependencies in a package.json, as names with versions. */
export function packagesIn(manifest: Record<string, unknown>): Record<string, unknown> {
  const { dependencies, devDependencies, optionalDependencies } = manifest
  const lists = [optionalDependencies, devDependencies, dependencies].filter(isRecord)
  return Object.assign({}, ...lists) as Record<string, unknown>
}

/** Whether a project's packages are installed, in its own folder or at the root of its monorepo. */
export function isInstalled(folder: string): boolean {
  return [folder, packagesRootOf(folder)].some(
    (at) => existsSync(join(at, 'node_modules')) || existsSync(join(at, '.pnp.cjs')),
  )
}

/** Whether the task has created the project or changed its dependencies. Then it must also install them. */
export function hasChosenPackages(folder: string, records: readonly ToolExecutionRecord[]): boolean {
  const manifest = join(folder, 'package.json')
  const first = records.find(({ changedFiles = [] }) => changedFiles.includes(manifest))
  if (!first) return false
  if (typeof first.beforeContent !== 'string') return !/\bgit\s+clone\b/.test(String(first.args.command))
  const [before, now] = [parseRecord(first.beforeContent) ?? {}, readManifest(folder)].map(packagesIn)
  return JSON.stringify(before) !== JSON.stringify(now)
}

/** Whether a check failed because packages or their programs are missing. */
export function lacksPackages(output: string): boolean {
  return missing.test(output)
}

const missing =
  /not found\s*$|is not recognized|不是内部或外部命令|Cannot find (?:module|package) ["'](?![./])|install type definitions|did you mean to install|seem to have been installed/m
