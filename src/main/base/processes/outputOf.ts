import { runProgram } from './childProcess'

/** Returns the output of a system program; an empty text if it isn't installed. */
export async function outputOf(program: string, args: string[], timeoutMs: number): Promise<string> {
  const run = await runProgram(program, args, { timeoutMs }).catch(() => undefined)
  return run?.stdout ?? ''
}
