// Makes a fresh machine ready, with nothing but Node: packages, a browser, a build.
import { spawnSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { fileURLToPath } from 'node:url'

const root = fileURLToPath(new URL('..', import.meta.url))
const debianPackages = ['chromium', 'fonts-noto-cjk', 'fonts-noto-color-emoji']

export async function makeReady() {
  installPackages()
  installBrowser()
  const { isBuilt } = await import('./build.js')
  if (isBuilt()) return
  // In a process of its own, which takes the 250 MB along that building needs.
  const { status } = spawnSync(process.execPath, [join(root, 'scripts/build.js')], { stdio: 'inherit' })
  if (status !== 0) process.exit(1)
}

/** Installs what package-lock.json names, once for each state of that file. */
export function installPackages() {
  const stampFile = join(root, 'node_modules/.quorvel-packages')
  const stamp = createHash('sha256')
    .update(readFileSync(join(root, 'package-lock.json')))
    .digest('hex')
  if (existsSync(stampFile) && readFileSync(stampFile, 'utf8') === stamp) return
  console.log('正在安装依赖…')
  const problem = npm('ci')
  // The registry at hand may lack a version that the lock names. A wrong checksum is no reason to go without the lock.
  const isMended = /code (ETARGET|E404)/.test(problem) && !npm('install', '--no-package-lock')
  if (problem && !isMended)
    tell(
      problem.includes('EINTEGRITY')
        ? '依赖没有安装：下载的软件包与 package-lock.json 中的校验值不符。请检查所用的软件源后再试。'
        : '依赖安装失败。请检查网络后再试。',
    )
  writeFileSync(stampFile, stamp)
}

/** Empty when it went well, else what npm said. */
function npm(...args) {
  const options = { cwd: root, stdio: ['ignore', 'ignore', 'pipe'], shell: process.platform === 'win32' }
  const { status, stderr } = spawnSync(
    'npm',
    [...args, '--no-audit', '--no-fund', '--loglevel=error'],
    options,
  )
  if (status === 0) return ''
  const text = String(stderr ?? '').trim() || `npm ${args[0]} failed`
  console.error(text)
  return text
}

export function installBrowser() {
  if (process.env.QUORVEL_BROWSER || process.platform !== 'linux' || browserOnPath()) return
  const command = `apt-get install -y ${debianPackages.join(' ')}`
  if (!onPath('apt-get')) return tell('请先安装 Chrome、Edge 或 Chromium 浏览器。')
  const mayInstall = process.getuid() === 0
  if (!mayInstall) return tell(`没有找到浏览器。请运行：\n\n  sudo ${command}\n`)
  console.log('正在安装 Chromium 和中文字体…')
  const run = (...args) =>
    spawnSync('apt-get', args, {
      stdio: 'ignore',
      env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
    })
  run('update')
  if (run('install', '-y', ...debianPackages).status !== 0) tell(`浏览器安装失败。请运行：\n\n  ${command}\n`)
}

function tell(text) {
  console.error(text)
  process.exit(1)
}

function browserOnPath() {
  const names = JSON.parse(readFileSync(join(root, 'src/main/desktop/browser/browserNames.json'), 'utf8'))
  return names.some(onPath)
}

function onPath(program) {
  return (process.env.PATH ?? '').split(delimiter).some((folder) => existsSync(join(folder, program)))
}
