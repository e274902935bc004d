import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { hasMembers, isProcessAlive, killProcessTree, processMark, processStartTime } from './processTree'

/** A note lies here for each running program, named by its process id; it outlives a program that is killed. */
let folder: string | undefined

/** Some systems tell a start to the second. */
const clockStepMs = 2000
const longestStartMs = 30_000

/** Ends what a killed program has left running. From now on notes are kept, for the next one to do the same. */
export async function endLeftRunning(notes: string): Promise<void> {
  mkdirSync(notes, { recursive: true })
  const left = readdirSync(notes).map((name) => {
    const note = join(notes, name)
    const noted = readFileSync(note, 'utf8')
    rmSync(note)
    return { pid: Number(name), noted }
  })
  folder = notes
  await Promise.all(left.map(async (program) => (await isStillIt(program)) && killProcessTree(program.pid)))
}

export function noteRunning(pid: number): void {
  changeNote(pid, (note) => writeFileSync(note, processMark(pid) ?? String(Date.now())))
}

/** What it has left in the background still counts. */
export function noteEnded(pid: number): void {
  if (!hasMembers(pid)) changeNote(pid, (note) => rmSync(note, { force: true }))
}

function changeNote(pid: number, change: (note: string) => void): void {
  if (!folder) return
  try {
    change(join(folder, String(pid)))
  } catch {
    // on a full disk the program does its work all the same
  }
}

/** The id may have gone to another process since, but not while the group has members. */
async function isStillIt({ pid, noted }: { pid: number; noted: string }): Promise<boolean> {
  if (!isProcessAlive(pid)) return hasMembers(pid)
  const mark = processMark(pid)
  if (mark) return mark === noted
  const startedAt = Number(noted)
  const born = (await processStartTime(pid)) ?? (await processStartTime(pid)) ?? 0 // a busy machine may not tell
  return born < startedAt + clockStepMs && born > startedAt - longestStartMs
}
