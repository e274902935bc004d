import { existsSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { deployment } from '../../../../../shared/deployment'
import { isRecord } from '../../../../../shared/record'
import { runProgram } from '../../../../base/processes/childProcess'
import { homeFolder, settingsFolder, userDataFolder } from '../../../../base/program/appFolders'
import { readTextOf } from '../../projectFiles'

/** Whether a host only receives reports about the use of programs, or offers updates for a browser under test. */
export function isReportHost(host: string): boolean {
  return /^(?:telemetry|analytics|stats|metrics|sentry)\.|\.(?:gvt1\.com|sentry\.io)$|^(?:clients\d|accounts|www|safebrowsing)\.google(?:apis)?\.com$|^(?:update|optimizationguide-pa|content-autofill|android\.clients)\.googleapis\.com$/.test(
    host,
  )
}

/**
 * Whether a host offers packages according to the user's own settings, or to the package manager that connects to it.
 * The settings of a project don't count.
 */
export async function isPackageHost(host: string, commandLine: string): Promise<boolean> {
  if (configured().includes(host)) return true
  for (const [index, [manager, ask]] of managers.entries())
    if (manager.test(commandLine)) answers[index] ??= ask().catch(() => [])
  return (await Promise.all(answers)).flat().includes(host)
}

/** The hosts that package managers have named since the program's start. */
const answers: (Promise<string[]> | undefined)[] = []

/** Package managers by their command lines, and how each is asked for its hosts. */
const managers: [commandLine: RegExp, ask: () => Promise<string[]>][] = [
  [/\b(?:npm|npx|pnpm|pnpx|yarn|bunx?)\b/, askNpm],
  [/\bpnpm\b/, () => hostsFrom('pnpm', ['config', 'get', 'registry'])],
  [/\byarn\b/, () => hostsFrom('yarn', ['config', 'get', 'registry'])],
  [/\b(?:corepack|yarn)\b/, () => hostsFrom('sh', ['-c', corepackAddresses])],
  [/\b(?:pip[\d.]*|uv|poetry|pipenv|pdm|hatch)\b/, () => hostsFrom('python3', ['-I', '-c', pipAddresses])],
  [
    /\b(?:conda|mamba)\b/,
    () => hostsFrom('conda', ['config', '--show', 'channel_alias', 'default_channels']),
  ],
  [/\bgo\b/, () => hostsFrom('go', ['env', 'GOPROXY', 'GOSUMDB'])],
  [/\b(?:gem|bundler?)[\d.]*\b/, askGem],
  [/\bcargo\b/, askCargo],
  [/\bcomposer\b/, () => hostsFrom('composer', ['config', '--global', 'repositories'])],
  [/\bdotnet\b/, () => hostsFrom('dotnet', ['nuget', 'list', 'source'])],
  [/\b(?:maven|gradle)\b/, askMaven],
]

const corepackAddresses =
  'grep -h "url: .*{}" "$(dirname "$(readlink -f "$(command -v corepack)")")/lib/corepack.cjs"'

/** Some systems have pip only as an archive, from which new virtual environments get it. */
const pipAddresses = `
import glob, sys, sysconfig
for folder in [sysconfig.get_config_var('WHEEL_PKG_DIR'), sysconfig.get_path('stdlib') + '/ensurepip/_bundled']:
    sys.path += glob.glob(f'{folder}/pip-*.whl')
from pip._internal.models.index import PyPI
print(PyPI.simple_url, 'https://' + PyPI.file_storage_domain)`

/** These folders can name programs to start. So they lie where commands can't write. */
const emptyHome = (manager: string) => join(userDataFolder(), 'package-managers', manager)

/** Asks outside of any project, because a project's own settings don't count. */
async function outputOf(program: string, args: string[], env: Record<string, string> = {}): Promise<string> {
  const options = { cwd: homeFolder(), timeoutMs: 20_000, env: { COREPACK_ENABLE_NETWORK: '0', ...env } }
  const { stdout, stderr } = await runProgram(program, args, options)
  return `${stdout}\n${stderr}`
}

const hostsFrom = async (program: string, args: string[]) => hostsIn(await outputOf(program, args))

/** Many mirrors send the client on to another host for the packages themselves. */
async function askNpm(): Promise<string[]> {
  const registry = (await outputOf('npm', ['config', 'get', 'registry'])).trim().split('\n')[0]!
  const named = hostsIn(registry)
  const { dist } = await readJson(new URL('npm/latest', registry.replace(/\/?$/, '/')))
  if (!isRecord(dist) || typeof dist.tarball !== 'string') return named
  const found = await fetch(dist.tarball, { method: 'HEAD', signal: AbortSignal.timeout(5_000) }).catch(
    () => {},
  )
  return [...named, ...hostsIn(dist.tarball), ...hostsIn(found?.url ?? '')]
}

/** The lists of packages are read from a host of their own. */
async function askGem(): Promise<string[]> {
  return (await hostsFrom('gem', ['sources'])).flatMap((host) => [host, `index.${host}`])
}

/** Without packages and network, Cargo names the file that it can't get, which says where packages are. */
async function askCargo(): Promise<string[]> {
  const env = {
    CARGO_HOME: emptyHome('cargo'),
    CARGO_HTTP_PROXY: '127.0.0.1:9',
    CARGO_NET_RETRY: '0',
  }
  const [index = ''] =
    /https:[^\s`]+config\.json/.exec(await outputOf('cargo', ['install', 'cargo'], env)) ?? []
  const { dl } = await readJson(index)
  return hostsIn(`${index}\n${String(dl)}`)
}

/** Without packages and network, Maven names the repositories that it would use. */
function askMaven(): Promise<string[]> {
  return hostsFrom('mvn', ['--offline', `-Dmaven.repo.local=${emptyHome('maven')}`, 'help:help'])
}

async function readJson(address: string | URL): Promise<Record<string, unknown>> {
  const response = await fetch(address, { signal: AbortSignal.timeout(5_000) }).catch(() => undefined)
  const content: unknown = await response?.json().catch(() => undefined)
  return isRecord(content) ? content : {}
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
    /registry|index_url|mirror|^goproxy$|^pub_hosted_url$|_dist_server$/i.test(name) ? (value ?? '') : [],
  )
  const { mirrorRegistryUrl, pypiMirrorUrl, gitCloneProxy } = deployment
  return [...files, ...variables, mirrorRegistryUrl, pypiMirrorUrl, gitCloneProxy].flatMap(hostsIn)
}

/** Returns the hosts of all URLs in a text, and a host that stands alone in its line. */
const hostsIn = (text: string): string[] =>
  Array.from(
    text.matchAll(/https?:\/\/(?:[^/@\s]*@)?([\w.-]+)|^([\w-]+(?:\.[\w-]+)+)$/gm),
    ([, host, alone]) => host ?? alone ?? '',
  )
