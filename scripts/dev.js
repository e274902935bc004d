// `npm run dev` builds after every change, and reloads the page or restarts the program.
import { spawn } from 'node:child_process'
import { fileURLToPath } from 'node:url'
import { makeReady } from './ready.js'

await makeReady({ needsBuild: false })
const { buildOnChange } = await import('./build.js')
const main = fileURLToPath(new URL('../out/main/index.js', import.meta.url))
let program
let isRestarting = false

function start() {
  isRestarting = false
  program = spawn(process.execPath, [main], { stdio: ['inherit', 'inherit', 'inherit', 'ipc'] })
  program.on('exit', () => (isRestarting ? start() : process.exit()))
}

function restart() {
  isRestarting = true
  program.kill('SIGTERM')
}

for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'])
  process.on(signal, () => (program ? program.kill(signal) : process.exit()))

const unbuilt = new Set(['page', 'bridge', 'main'])
await buildOnChange((name) => {
  if (unbuilt.delete(name)) {
    if (unbuilt.size === 0) start()
  } else if (name === 'main') restart()
  else program?.send('reload')
})
