import { createRequire } from 'node:module'
import { hostname, userInfo } from 'node:os'
import { basename, parse } from 'node:path'
import type { IPty } from '@lydell/node-pty'
import { isFolder } from '../../base/files/fileEntry'
import { environmentFor } from '../../base/processes/environmentFor'
import { findProgram, isProgram } from '../../base/processes/findProgram'
import { USER_SHELL } from '../../base/processes/userShell'
import { homeFolder } from '../../base/program/appFolders'
import type { Bridge } from '../../bridge/bridge'
import { isReadyIn } from './isReadyIn'
import { Terminal } from './Terminal'

/**
 * Loads the module for the first shell. It is synchronous, so that the terminal's id is returned before its first
 * output.
 */
const load = createRequire(import.meta.url)

/** The initial size. The page sets its own size after creating the terminal. */
const size = { cols: 120, rows: 30 }

/** Registers `pty.*` and `system.*`. Returns a function that ends all shells. */
export function registerTerminalOperations(bridge: Bridge): () => Promise<unknown> {
  const terminals = new Map<number, Terminal>()
  let lastId = 0
  const dispose = async (id: number) => {
    const terminal = terminals.get(id)
    terminals.delete(id)
    await terminal?.end()
    return terminal !== undefined
  }
  const actOn = (id: number, act: (terminal: Terminal) => void) => {
    const terminal = terminals.get(id)
    if (terminal) act(terminal)
    return terminal !== undefined
  }

  bridge.handle('pty', {
    create(cwd = homeFolder(), shell = USER_SHELL, args = []) {
      const window = bridge.callingWindow()!
      const pty = startShell(cwd, shell, args)
      const id = ++lastId
      const forgetPage = window.onPageGone(() => void dispose(id))
      const terminal = new Terminal(pty, {
        onData: (data) => bridge.send(window, 'pty', 'onData', { id, data }),
        onExit(exitCode) {
          forgetPage()
          terminals.delete(id)
          bridge.send(window, 'pty', 'onExit', { id, exitCode })
        },
      })
      terminals.set(id, terminal)
      return { id, shell: parse(shell).name, ...size }
    },
    write: (id, data) => actOn(id, (terminal) => terminal.write(data)),
    resize: (id, cols, rows) => actOn(id, (terminal) => terminal.resize(cols, rows)),
    acknowledge: (id, length) => actOn(id, (terminal) => terminal.drawn(length)),
    dispose,
    isReadyIn: async (id, folder) => {
      const terminal = terminals.get(id)
      return terminal !== undefined && isReadyIn(terminal.pid, folder)
    },
  })
  bridge.handle('system', { getInfo: () => ({ username: userName(), hostname: hostname() }) })
  return () => Promise.all(Array.from(terminals.keys(), dispose))
}

/** Starts a shell. Checks program and folder first, because an error would look like a shell that has ended. */
function startShell(cwd: string, shell: string, args: string[]): IPty {
  const program = basename(shell) === shell ? findProgram(shell) : shell
  if (!program || !isProgram(program)) throw new Error(`找不到程序：${shell}`)
  if (!isFolder(cwd)) throw new Error(`工作目录不存在: ${cwd}`)
  const { spawn } = load('@lydell/node-pty') as typeof import('@lydell/node-pty')
  const name = 'xterm-256color'
  const env = { ...environmentFor('command'), TERM: name, COLORTERM: 'truecolor' }
  return spawn(program, args, { name, ...size, cwd, env })
}

function userName(): string {
  try {
    return userInfo().username
  } catch {
    return process.env.USER || 'unknown' // the user id may have no name, as in some containers
  }
}
