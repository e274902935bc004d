// Sets up a new machine using only Node: installs a browser and packages, and builds the program.
import { join } from 'node:path'
import './nodeVersion.js'
import { isBuilt, root } from './build.js'
import { lockForChanges } from './checkoutLock.js'
import { hasBrowser, installBrowser } from './installBrowser.js'
import { arePackagesInstalled, installPackages } from './installPackages.js'
import { run, tellFailure } from './run.js'

/** With `forDevelopment`, also installs the packages for tests, lint and measurements. */
export async function makeReady({ forDevelopment = false, needsBuild = true } = {}) {
  const isReady = () => arePackagesInstalled({ forDevelopment }) && hasBrowser() && (!needsBuild || isBuilt())
  while (!isReady()) {
    const release = await lockForChanges()
    if (!release) continue
    const browser = hasBrowser() ? undefined : installBrowser() // in parallel, because it takes as long as the rest
    if (!arePackagesInstalled({ forDevelopment })) await installPackages({ forDevelopment })
    if (needsBuild && !isBuilt()) await build()
    await browser
    return release()
  }
}

/** Builds in a separate process, because building needs 250 MB of memory, which is freed at its end. */
async function build() {
  console.log('正在构建程序…')
  const stdio = ['ignore', 'pipe', 'pipe', 'ipc'] // the IPC channel tells the build when this process was killed
  const { status, output } = await run(process.execPath, [join(root, 'scripts/build.js')], { stdio })
  if (status !== 0) tellFailure('程序没有构建成功', output)
}
