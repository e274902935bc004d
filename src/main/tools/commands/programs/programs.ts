import type { Program } from './Program'
import * as records from './records'

export const programs: readonly Program[] = Object.values(records).flat()

const byName = new Map(
  programs.flatMap((program) => program.names.split(/\s+/).map((name) => [name, program])),
)

/** Returns what is known of a program, or undefined if it isn't known. */
export function programOf(name: string): Program | undefined {
  return byName.get(name)
}
