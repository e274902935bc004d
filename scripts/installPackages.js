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

const lockHash = () =>
  createHash('sha256')
    .update(readFileSync(join(root, 'package-lock.json')))
    .digest('hex')

/** Which lock was installed, and whether with the packages that only development needs. */
function installed() {
  const [lock, extent] = existsSync(stampFile) ? readFileSync(stampFile, 'utf8').split(' ') : []
  return { lock, hasDevelopment: extent === 'all' }
}

export function arePackagesInstalled({ forDevelopment }) {
  const { lock, hasDevelopment } = installed()
  return lock === lockHash() && (hasDevelopment || !forDevelopment)
}

/**
 * Installs what package-lock.json names: for building and running, or for development (tests, lint, measurements), too.
 * A checkout that had the latter keeps them. npm works in a folder of its own, and only complete packages are moved from
 * there: an npm that has lost this process, which was killed, can't disturb the next one.
 */
export async function installPackages({ forDevelopment }) {
  console.log('正在安装依赖…')
  const isAll = forDevelopment || installed().hasDevelopment
  const stamp = `${lockHash()} ${isAll ? 'all' : 'program'}`
  const folder = join(modules, `.installing-${process.pid}-${Date.now()}`)
  try {
    mkdirSync(folder, { recursive: true })
    for (const name of readdirSync(modules))
      if (name.startsWith('.installing-') && name !== basename(folder)) removeUnfinished(join(modules, name))
    for (const name of ['package.json', 'package-lock.json', '.npmrc'])
      copyFileSync(join(root, name), join(folder, name))
    const failure = await npmInstall(folder, isAll ? [] : ['--omit=dev'])
    if (failure) {
      removeUnfinished(folder)
      tellFailure('依赖没有安装成功', failure)
    }
    rmSync(stampFile, { force: true })
    for (const name of readdirSync(modules))
      if (!name.startsWith('.installing-')) rmSync(join(modules, name), { recursive: true })
    const complete = join(folder, 'node_modules')
    for (const name of readdirSync(complete)) renameSync(join(complete, name), join(modules, name))
    removeUnfinished(folder)
    writeFileSync(stampFile, stamp)
  } catch (error) {
    tellFailure('依赖没有安装成功', error.message)
  }
}

/** Returns what npm has said of its failure, or an empty text. */
async function npmInstall(folder, extent) {
  const failure = await npm(folder, 'ci', ...extent)
  // The registry at hand may lack a version that the lock names. A wrong checksum is no reason to go without the lock.
  return /code (ETARGET|E404)/.test(failure)
    ? npm(folder, 'install', '--no-package-lock', ...extent)
    : failure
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
