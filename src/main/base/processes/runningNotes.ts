import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import {
  hasMembers,
  isProcessAlive,
  killProcessTree,
  noteEnd,
  noteStart,
  processMark,
  processStartTime,
} from './processTree'

/**
 * A folder with a file for each running program, named by its process id. The files remain if this program is killed.
 */
let folder: string | undefined

/** Some systems store start times in seconds. */
const clockStepMs = 2000
const longestStartMs = 30_000

/** Ends programs that an earlier, killed run has left running. From then on, records the programs of this run. */
export async function endLeftoverPrograms(notes: string): Promise<void> {
  mkdirSync(notes, { recursive: true })
  const left = readdirSync(notes).map((name) => {
    const note = join(notes, name)
    const noted = readFileSync(note, 'utf8')
    rmSync(note)
    return { pid: Number(name), noted }
  })
  folder = notes
  await Promise.all(
    left.map(async (program) => (await isSameProcess(program)) && killProcessTree(program.pid)),
  )
}

export function recordRunning(pid: number): void {
  noteStart(pid)
  changeNote(pid, (note) => writeFileSync(note, processMark(pid) ?? String(Date.now())))
}

/** Removes the record of a program, unless it has left processes in the background. */
export function recordEnded(pid: number): void {
  noteEnd(pid)
  if (!hasMembers(pid)) changeNote(pid, (note) => rmSync(note, { force: true }))
}

function changeNote(pid: number, change: (note: string) => void): void {
  if (!folder) return
  try {
    change(join(folder, String(pid)))
  } catch {
    // A full disk must not stop the program.
  }
}

/** Whether the id still belongs to the recorded program. It can't be reused while its process group has members. */
async function isSameProcess({ pid, noted }: { pid: number; noted: string }): Promise<boolean> {
  if (!isProcessAlive(pid)) return hasMembers(pid)
  const mark = processMark(pid)
  if (mark) return mark === noted
  const startedAt = Number(noted)
  const born = (await processStartTime(pid)) ?? (await processStartTime(pid)) ?? 0 // retry, since it may time out
  return born < startedAt + clockStepMs && born > startedAt - longestStartMs
}
