import { spawn, type ChildProcess } from 'node:child_process'
import { fileURLToPath } from 'node:url'

/**
 * Runs a script in its own process, for tests that need a second program or one that can be killed. In the script,
 * `load('base/files/jsonFile')` returns a module of the main process, straight from the source.
 */
export function startTestProcess(script: string): ChildProcess {
  const main = fileURLToPath(new URL('../..', import.meta.url))
  const runner = `
    import { createServer } from 'vite'
    const server = await createServer({
      configFile: false,
      logLevel: 'error',
      optimizeDeps: { noDiscovery: true },
      server: { middlewareMode: true, ws: false, watch: null },
    })
    const load = (name) => server.ssrLoadModule(${JSON.stringify(main)} + name + '.ts')
    ${script}`
  return spawn(process.execPath, ['--input-type=module', '-e', runner], {
    cwd: main,
    stdio: ['pipe', 'pipe', 'inherit'],
  })
}
