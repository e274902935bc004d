// `npm run dev`: builds again on every change; the program reloads its page or starts anew.
import { spawn } from 'node:child_process'
import { fileURLToPath } from 'node:url'
import { buildOnChange } from './build.js'
import { makeReady } from './ready.js'

await makeReady()
const main = fileURLToPath(new URL('../out/main/index.js', import.meta.url))
let program

function start() {
  program = spawn(process.execPath, [main], { stdio: ['inherit', 'inherit', 'inherit', 'ipc'] })
  program.on('exit', (_, signal) => signal !== 'SIGTERM' && process.exit())
}

function restart() {
  program.once('exit', start)
  program.kill('SIGTERM')
}

start()
const built = new Set()
await buildOnChange((name) => {
  const isFirst = !built.has(name)
  built.add(name)
  if (isFirst) return
  if (name === 'main') restart()
  else program.send('reload')
})
