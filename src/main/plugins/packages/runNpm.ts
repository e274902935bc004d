import { isMissing } from '../../base/files/fileEntry'
import { runProgram, type RunResult } from '../../base/processes/childProcess'

/** An error whose message is complete and can be shown as it is. */
export class NpmFailure extends Error {}

/** Runs npm in a folder and returns its output. Package scripts are disabled. */
export async function runNpm(args: string[], folder: string, timeoutMs: number): Promise<string> {
  // By default, npm can wait for a minute before it retries a request.
  const env = { npm_config_ignore_scripts: 'true', npm_config_fetch_retry_mintimeout: '1000' }
  const result = await runProgram('npm', args, { cwd: folder, env, timeoutMs }).catch((error: unknown) => {
    throw isMissing(error)
      ? new NpmFailure('未找到 npm 命令，请确保已安装 Node.js (https://nodejs.org)')
      : error
  })
  if (result.ended === 'exit' && result.exitCode === 0) return result.stdout.trim()
  throw failureOf(result)
}

/** Returns an error based on npm's error code, because its messages vary. */
function failureOf({ ended, stderr }: RunResult): Error {
  const code = /^npm (?:error|ERR!) code (\S+)/m.exec(stderr)?.[1]
  if (code === 'E404') return new NpmFailure(`未找到 npm 包 "${missingPackage(stderr)}"，请检查包名是否正确`)
  if (ended === 'timeout' || code === 'ETIMEDOUT' || code === 'ERR_SOCKET_TIMEOUT')
    return new NpmFailure('下载超时，请检查网络连接或更换 registry')
  const lines = stderr.split('\n').map((line) => line.replace(/^npm (?:error|ERR!)/, '').trim())
  const words = lines.find((line) => line && !/^(?:code|syscall|errno) /.test(line))
  return new Error(words?.slice(0, 300) ?? `npm: ${ended}`)
}

/** Extracts the name from a message such as "404 … 'left-pad@^1.0.0' …". */
function missingPackage(stderr: string): string {
  return /^npm (?:error|ERR!) 404 .*'(@?[^@'\s]+)(?:@[^']*)?'/m.exec(stderr)?.[1] ?? ''
}
