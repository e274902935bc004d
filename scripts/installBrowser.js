import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, readFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { root } from './build.js'

export function hasBrowser() {
  if (process.env.QUORVEL_BROWSER || process.platform !== 'linux') return true
  const names = JSON.parse(readFileSync(join(root, 'src/main/desktop/browser/browserNames.json'), 'utf8'))
  return names.some(onPath)
}

/** Installs Chromium on Debian and Ubuntu if the user has the rights. Otherwise prints instructions and exits. */
export async function installBrowser() {
  if (!onPath('apt-get')) tell('没有找到浏览器。请先安装 Chrome、Edge 或 Chromium。')
  const packages = [isUbuntu() ? 'chromium-browser' : 'chromium', 'fonts-noto-cjk', 'fonts-noto-color-emoji']
  const install = `apt-get install -y ${packages.join(' ')}`
  if (process.getuid() !== 0) tell(`没有找到浏览器。请运行：\n\n  sudo apt-get update && sudo ${install}\n`)
  console.log('正在安装 Chromium 和中文字体…')
  const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' }
  const run = async (program, ...args) => {
    const [status] = await once(spawn(program, args, { stdio: 'ignore', env }), 'exit').catch(() => [])
    return status === 0
  }
  await run('dpkg', '--configure', '-a') // finishes an interrupted installation
  const wait = ['-o', 'DPkg::Lock::Timeout=120'] // waits for another running installation
  await run('apt-get', 'update', ...wait)
  if (!(await run('apt-get', 'install', '-y', ...wait, ...packages)) || !hasBrowser())
    tell(`浏览器没有安装成功。请运行下面的命令，它会说明原因：\n\n  apt-get update && ${install}\n`)
}

function isUbuntu() {
  return existsSync('/etc/os-release') && /^ID=ubuntu$/m.test(readFileSync('/etc/os-release', 'utf8'))
}

function tell(text) {
  console.error(text)
  process.exit(1)
}

function onPath(program) {
  return (process.env.PATH ?? '').split(delimiter).some((folder) => existsSync(join(folder, program)))
}
