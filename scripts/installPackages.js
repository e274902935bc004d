import { createHash } from 'node:crypto'
import {
  copyFileSync,
  existsSync,
  mkdirSync,
  readFileSync,
  readdirSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { basename, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { run, tellFailure } from './run.js'

const root = fileURLToPath(new URL('..', import.meta.url))
const modules = join(root, 'node_modules')
const stampFile = join(modules, '.quorvel-packages')

const wantedStamp = () =>
  createHash('sha256')
    .update(readFileSync(join(root, 'package-lock.json')))
    .digest('hex')

export const arePackagesInstalled = () =>
  existsSync(stampFile) && readFileSync(stampFile, 'utf8') === wantedStamp()

/**
 * Installs what package-lock.json names. npm works in a folder of its own, and only complete packages are moved from
 * there: an npm that has lost this process, which was killed, can't disturb the next one.
 */
export async function installPackages() {
  console.log('正在安装依赖…')
  const stamp = wantedStamp()
  const folder = join(modules, `.installing-${process.pid}-${Date.now()}`)
  try {
    mkdirSync(folder, { recursive: true })
    for (const name of readdirSync(modules))
      if (name.startsWith('.installing-') && name !== basename(folder)) removeUnfinished(join(modules, name))
    for (const name of ['package.json', 'package-lock.json', '.npmrc'])
      copyFileSync(join(root, name), join(folder, name))
    const failure = await npmInstall(folder)
    if (failure) {
      removeUnfinished(folder)
      tellFailure('依赖没有安装成功', failure)
    }
    rmSync(stampFile, { force: true })
    for (const name of readdirSync(modules))
      if (!name.startsWith('.installing-')) rmSync(join(modules, name), { recursive: true })
    const installed = join(folder, 'node_modules')
    for (const name of readdirSync(installed)) renameSync(join(installed, name), join(modules, name))
    removeUnfinished(folder)
    writeFileSync(stampFile, stamp)
  } catch (error) {
    tellFailure('依赖没有安装成功', error.message)
  }
}

/** Returns what npm has said of its failure, or an empty text. */
async function npmInstall(folder) {
  const failure = await npm(folder, 'ci')
  // The registry at hand may lack a version that the lock names. A wrong checksum is no reason to go without the lock.
  return /code (ETARGET|E404)/.test(failure) ? npm(folder, 'install', '--no-package-lock') : failure
}

async function npm(folder, ...args) {
  const report = ['--no-audit', '--no-fund', '--loglevel=http']
  const patience = ['--fetch-timeout=30000', '--fetch-retry-maxtimeout=10000']
  const { status, output } = await run('npm', [...args, ...report, ...patience], {
    cwd: folder,
    shell: process.platform === 'win32',
    isStuck: noAnswerFor(100_000),
  })
  if (status === 'stuck') return 'code ETIMEDOUT'
  const isCut = output.includes('TAR_ENTRY_ERROR') // npm calls it a success when the disk was full while it unpacked
  if (status === 0 && !isCut) return ''
  return output.replace(/^npm http .*\n/gm, '') || `npm ${args[0]}: ${status}`
}

/**
 * Tells by npm's output that the registry has stopped answering: requests fail and none succeeds. npm itself would try
 * each package in turn, for half an hour. A long download is no failure.
 */
function noAnswerFor(longestMs) {
  let answers = 0
  let since = Date.now()
  return (output) => {
    const parts = output.split(/^npm http (?:fetch GET \d|cache)/m)
    if (parts.length !== answers) since = Date.now()
    answers = parts.length
    return Date.now() - since > longestMs && /attempt \d+ failed/.test(parts.at(-1))
  }
}

function removeUnfinished(folder) {
  try {
    rmSync(folder, { recursive: true, force: true })
  } catch {} // an npm that has lost its caller may still write there; the next installation removes the rest
}
