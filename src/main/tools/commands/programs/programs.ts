import { clouds } from './clouds'
import { act, docker } from './docker'
import { hosting } from './hosting'
import { just } from './just'
import { kubernetes } from './kubernetes'
import { make } from './make'
import type { Program } from './Program'

export const programs: readonly Program[] = [
  ...[act, docker, just, make],
  ...clouds,
  ...hosting,
  ...kubernetes,
]

const byName = new Map(programs.flatMap((program) => program.names.split(' ').map((name) => [name, program])))

/** Returns what is known of a program, or undefined if it isn't known. */
export function programOf(name: string): Program | undefined {
  return byName.get(name)
}
