import { isMissing } from '../../base/files/fileEntry'
import { runProgram, type RunResult } from '../../base/processes/childProcess'

/** A usual failure, told in full. */
export class NpmFailure extends Error {}

/** Runs npm in a folder and returns what it prints. No package can have it run a script. */
export async function runNpm(args: string[], folder: string, timeoutMs: number): Promise<string> {
  const env = { npm_config_ignore_scripts: 'true', npm_config_fetch_retry_mintimeout: '1000' } // else it waits a minute
  const result = await runProgram('npm', args, { cwd: folder, env, timeoutMs }).catch((error: unknown) => {
    throw isMissing(error)
      ? new NpmFailure('未找到 npm 命令，请确保已安装 Node.js (https://nodejs.org)')
      : error
  })
  if (result.ended === 'exit' && result.exitCode === 0) return result.stdout.trim()
  throw failureOf(result)
}

/** npm repeats names and addresses in its words, so its error code tells what failed. */
function failureOf({ ended, stderr }: RunResult): Error {
  const code = /^npm (?:error|ERR!) code (\S+)/m.exec(stderr)?.[1]
  if (code === 'E404') return new NpmFailure(`未找到 npm 包 "${missingPackage(stderr)}"，请检查包名是否正确`)
  if (ended === 'timeout' || code === 'ETIMEDOUT' || code === 'ERR_SOCKET_TIMEOUT')
    return new NpmFailure('下载超时，请检查网络连接或更换 registry')
  const lines = stderr.split('\n').map((line) => line.replace(/^npm (?:error|ERR!)/, '').trim())
  const words = lines.find((line) => line && !/^(?:code|syscall|errno) /.test(line))
  return new Error(words?.slice(0, 300) ?? `npm: ${ended}`)
}

/** npm names it with the wanted version: 404 … 'left-pad@^1.0.0' …. */
function missingPackage(stderr: string): string {
  return /^npm (?:error|ERR!) 404 .*'(@?[^@'\s]+)(?:@[^']*)?'/m.exec(stderr)?.[1] ?? ''
}
