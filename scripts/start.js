// `npm start`: makes the machine ready and opens the program.
import { spawn } from 'node:child_process'
import { fileURLToPath } from 'node:url'
import { makeReady } from './ready.js'

await makeReady()
const main = fileURLToPath(new URL('../out/main/index.js', import.meta.url))
const program = spawn(process.execPath, [main, ...process.argv.slice(2)], { stdio: 'inherit' })
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => program.kill(signal))
program.on('exit', (code) => process.exit(code ?? 1))
