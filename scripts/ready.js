// Makes a fresh machine ready, with nothing but Node: a browser, packages, a build.
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import './nodeVersion.js'
import { isBuilt } from './build.js'
import { lockForChanges } from './checkoutLock.js'
import { hasBrowser, installBrowser } from './installBrowser.js'
import { arePackagesInstalled, installPackages } from './installPackages.js'
import { run, tellFailure } from './run.js'

const root = fileURLToPath(new URL('..', import.meta.url))

/** `forDevelopment`: with the packages that tests, lint and measurements need. */
export async function makeReady({ forDevelopment = false, needsBuild = true } = {}) {
  const isReady = () => arePackagesInstalled({ forDevelopment }) && hasBrowser() && (!needsBuild || isBuilt())
  while (!isReady()) {
    const release = await lockForChanges()
    if (!release) continue
    if (!hasBrowser()) installBrowser()
    if (!arePackagesInstalled({ forDevelopment })) await installPackages({ forDevelopment })
    if (needsBuild && !isBuilt()) await build()
    return release()
  }
}

/** Builds in a process of its own, which takes the 250 MB along that building needs. */
async function build() {
  console.log('正在构建程序…')
  const stdio = ['ignore', 'pipe', 'pipe', 'ipc'] // over the last one it learns that this process was killed
  const { status, output } = await run(process.execPath, [join(root, 'scripts/build.js')], { stdio })
  if (status !== 0) tellFailure('程序没有构建成功', output)
}
