import { just } from './just'
import { make } from './make'
import type { Program } from './Program'

const programs: readonly Program[] = [just, make]

const byName = new Map(programs.flatMap((program) => program.names.split(' ').map((name) => [name, program])))

/** Returns what is known of a program, or undefined if it isn't known. */
export function programOf(name: string): Program | undefined {
  return byName.get(name)
}
