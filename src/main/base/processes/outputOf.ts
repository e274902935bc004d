import { runProgram } from './childProcess'

/** What a program of the system prints; nothing when it isn't installed. */
export async function outputOf(program: string, args: string[], timeoutMs: number): Promise<string> {
  const run = await runProgram(program, args, { timeoutMs }).catch(() => undefined)
  return run?.stdout ?? ''
}
