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
import { root } from './build.js'
import { run, tellFailure } from './run.js'

const modules = join(root, 'node_modules')
const stampFile = join(modules, '.quorvel-packages')

const lockHash = () =>
  createHash('sha256')
    .update(readFileSync(join(root, 'package-lock.json')))
    .digest('hex')

/** Returns the hash of the installed lock file, and whether development packages were installed, too. */
function installed() {
  const [lock, extent] = existsSync(stampFile) ? readFileSync(stampFile, 'utf8').split(' ') : []
  return { lock, hasDevelopment: extent === 'all' }
}

export function arePackagesInstalled({ forDevelopment }) {
  const { lock, hasDevelopment } = installed()
  return lock === lockHash() && (hasDevelopment || !forDevelopment)
}

/**
 * Installs the packages from package-lock.json: those for building and running, and with `forDevelopment` also those
 * for tests, lint and measurements. Installed development packages are kept. npm works in a separate folder, and only
 * complete packages are moved from there, so that an npm process that has survived its caller can't disturb the next
 * installation.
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
    const failure = await npmInstall(folder, [isAll ? '--include=dev' : '--omit=dev'])
    if (failure) {
      removeUnfinished(folder)
      tellFailure('依赖没有安装成功', failure)
    }
    rmSync(stampFile, { force: true })
    for (const name of readdirSync(modules))
      if (!name.startsWith('.installing-')) rmSync(join(modules, name), { recursive: true, maxRetries: 10 })
    const complete = join(folder, 'node_modules')
    for (const name of readdirSync(complete)) await move(join(complete, name), join(modules, name))
    removeUnfinished(folder)
    writeFileSync(stampFile, stamp)
  } catch (error) {
    tellFailure('依赖没有安装成功', error.message)
  }
}

/** Moves a folder. On Windows, a virus scanner may still be reading the new files, so it tries again. */
async function move(from, to) {
  for (let attempt = 1; ; attempt++) {
    try {
      return renameSync(from, to)
    } catch (error) {
      if (process.platform !== 'win32' || !/EPERM|EACCES|EBUSY/.test(error.code) || attempt === 20)
        throw error
      await new Promise((later) => setTimeout(later, attempt * 50))
    }
  }
}

/** Runs `npm ci`. Returns npm's error output, or an empty text after success. */
async function npmInstall(folder, extent) {
  const failure = await npm(folder, 'ci', ...extent)
  // The registry may lack a version from the lock file: then install without it. A wrong checksum remains an error.
  return /code (ETARGET|E404)/.test(failure)
    ? npm(folder, 'install', '--no-package-lock', ...extent)
    : failure
}

async function npm(folder, ...args) {
  const report = ['--no-audit', '--no-fund', '--loglevel=http']
  const patience = ['--fetch-timeout=30000', '--fetch-retry-maxtimeout=10000']
  const isStuck = noAnswerFor(100_000)
  const { status, output } = await run('npm', [...args, ...report, ...patience], {
    cwd: folder,
    shell: process.platform === 'win32',
    isStuck(output) {
      tellProgress(answersIn(output))
      return isStuck(output)
    },
  })
  if (process.stdout.isTTY) process.stdout.write('\n')
  if (status === 'stuck') return 'code ETIMEDOUT'
  const isCut = output.includes('TAR_ENTRY_ERROR') // npm reports success even if the disk was full while unpacking
  if (status === 0 && !isCut) return ''
  return output.replace(/^npm http .*\n/gm, '') || `npm ${args[0]}: ${status}`
}

/** Matches the line of a package that was downloaded or found in npm's cache. */
const ANSWER = /^npm http (?:fetch GET \d|cache)/m
const answersIn = (output) => output.split(ANSWER).length - 1

/** Shows that the installation goes on, in one line of a terminal. */
function tellProgress(count) {
  if (process.stdout.isTTY) process.stdout.write(`\r已取得 ${count} 个软件包…`)
}

/**
 * Returns a function that detects from npm's output that the registry has stopped responding: requests fail and none
 * succeeds. npm itself would retry each package in turn, for half an hour. Long downloads don't count.
 */
function noAnswerFor(longestMs) {
  let answers = 0
  let since = Date.now()
  return (output) => {
    const parts = output.split(ANSWER)
    if (parts.length !== answers) since = Date.now()
    answers = parts.length
    return Date.now() - since > longestMs && /attempt \d+ failed/.test(parts.at(-1))
  }
}

function removeUnfinished(folder) {
  try {
    rmSync(folder, { recursive: true, force: true })
  } catch {} // an npm process that lost its caller may still write there; the next installation removes the rest
}
