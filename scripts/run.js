// Runs the set-up programs, and explains in one sentence why one has failed.
import { spawn, spawnSync } from 'node:child_process'
import { existsSync } from 'node:fs'
import { dirname } from 'node:path'

/**
 * Runs a program. Ends it with its child processes when this process is asked to end, or when `isStuck` returns true
 * for the program's output.
 */
export function run(program, args, { isStuck, ...options } = {}) {
  const isWindows = process.platform === 'win32'
  // With a shell, Node warns about separate arguments.
  const command = options.shell ? [[program, ...args].join(' '), []] : [program, args]
  const child = spawn(...command, {
    stdio: ['ignore', 'pipe', 'pipe'],
    ...options,
    detached: !isWindows, // a separate process group, so that its children can be ended, too
  })
  const end = () => {
    try {
      if (isWindows) spawnSync('taskkill', ['/PID', String(child.pid), '/T', '/F'])
      else process.kill(-child.pid, 'SIGKILL')
    } catch {} // the process has ended already
  }
  const endAll = () => {
    end()
    process.exit(1)
  }
  const signals = ['SIGINT', 'SIGTERM', 'SIGHUP']
  for (const signal of signals) process.on(signal, endAll)

  let output = ''
  for (const stream of [child.stdout, child.stderr])
    stream.setEncoding('utf8').on('data', (text) => (output += text))
  return new Promise((resolve) => {
    let wasStuck = false
    const timer = setInterval(() => {
      if (isStuck?.(output)) {
        wasStuck = true
        end()
      }
    }, 1000)
    const finish = (result) => {
      clearInterval(timer)
      for (const signal of signals) process.off(signal, endAll)
      resolve({ output, ...result })
    }
    child.once('error', ({ message }) => finish({ status: -1, output: message }))
    child.once('close', (status, signal) => finish({ status: wasStuck ? 'stuck' : (status ?? signal) }))
  })
}

/** Matches known causes in the output of npm and of the build, the most certain ones first. */
const causes = [
  [/ENOSPC|EDQUOT|os error (28|122)\b/, () => '磁盘空间不足。请腾出空间后再试。'],
  [
    /EACCES|EPERM|EROFS|os error (13|30)\b/,
    (output) => {
      const path = /(?:EACCES|EPERM|EROFS)[^\n]*'([^'\n]+)'|npm error path (.+)/.exec(output)
      return `没有权限写入 ${existingPart(path?.[1] ?? path?.[2] ?? process.cwd())}。请检查它属于谁（例如是用 sudo 运行时留下的），以及磁盘是否只读。`
    },
  ],
  [/EINTEGRITY/, () => '下载的软件包与 package-lock.json 中的校验值不符。请检查所用的软件源后再试。'],
  [/code (ETARGET|E404)/, () => '所用的软件源缺少需要的软件包。请换一个软件源后再试。'],
  [
    /code (ENOTFOUND|EAI_AGAIN|ECONN\w+|E\w*TIMEOUT|ETIMEDOUT|ERR_SOCKET_\w+|FETCH_ERROR|E(HOST|NET)UNREACH|EPROTO|E5\d\d|E429|\w*CERT\w*)\b/,
    () => '连接不上软件源。请检查网络和代理后再试。',
  ],
  [/spawn npm ENOENT/, () => '没有找到 npm。请重新安装 Node.js 后再试。'],
]

/** Returns the nearest existing folder, because that is the one that refused to create the file. */
function existingPart(path) {
  return existsSync(path) || dirname(path) === path ? path : existingPart(dirname(path))
}

/** Exits with the reason of a failure, or with the program's output if the reason is unknown. */
export function tellFailure(what, output) {
  const cause = causes.find(([sign]) => sign.test(output))?.[1](output)
  if (!cause) console.error(output.trim())
  console.error(cause ? `${what}：${cause}` : `${what}，原因见上。`)
  process.exit(1)
}
