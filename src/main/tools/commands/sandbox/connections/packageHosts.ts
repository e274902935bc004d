import { existsSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { deployment } from '../../../../../shared/deployment'
import { runProgram } from '../../../../base/processes/childProcess'
import { homeFolder, settingsFolder } from '../../../../base/program/appFolders'
import { readTextOf } from '../../projectFiles'

/** Whether a host only receives reports about the use of programs, or offers updates for a browser under test. */
export function isReportHost(host: string): boolean {
  return /^(?:telemetry|analytics|stats|metrics|sentry)\.|\.(?:gvt1\.com|sentry\.io)$|^(?:clients\d|accounts|www|safebrowsing)\.google(?:apis)?\.com$|^(?:update|optimizationguide-pa|content-autofill|android\.clients)\.googleapis\.com$/.test(
    host,
  )
}

/** Whether a host offers packages, by default or according to the user's own settings. Those of a project don't count. */
export async function isPackageHost(host: string): Promise<boolean> {
  if (configured().includes(host)) return true
  return hostsIn(await (npmRegistry ??= askNpm())).includes(host)
}

let npmRegistry: Promise<string> | undefined

/** Asks outside of any project, because a project's own settings don't count. */
async function askNpm(): Promise<string> {
  const run = runProgram('npm', ['config', 'get', 'registry'], { cwd: homeFolder(), timeoutMs: 10_000 })
  return (await run.catch(() => undefined))?.stdout ?? ''
}

function configured(): string[] {
  const packageLists = '/etc/apt/sources.list.d'
  const files = [
    ...['.npmrc', '.yarnrc', '.yarnrc.yml', '.cargo/config.toml', '.m2/settings.xml', '.pip/pip.conf'].map(
      (name) => join(homeFolder(), name),
    ),
    ...['pip/pip.conf', 'uv/uv.toml', 'go/env'].map((name) => join(settingsFolder(), name)),
    ...['/etc/pip.conf', '/etc/apt/sources.list'],
    ...(existsSync(packageLists) ? readdirSync(packageLists).map((name) => join(packageLists, name)) : []),
  ].map((file) => readTextOf(file))
  const variables = Object.entries(process.env).flatMap(([name, value]) =>
    /registry|index_url|^goproxy$/i.test(name) ? (value ?? '') : [],
  )
  const { mirrorRegistryUrl, pypiMirrorUrl, gitCloneProxy } = deployment
  return [...files, ...variables, mirrorRegistryUrl, pypiMirrorUrl, gitCloneProxy].flatMap(hostsIn)
}

const hostsIn = (text: string): string[] =>
  Array.from(text.matchAll(/https?:\/\/(?:[^/@\s]*@)?([\w.-]+)/g), ([, host = '']) => host)
