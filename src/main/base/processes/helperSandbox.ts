/** How to start a program. */
export interface ProgramStart {
  program: string
  args: readonly string[]
  env?: Record<string, string | undefined>
}

type Confine = (start: ProgramStart, folder: string) => Promise<ProgramStart>

let confine: Confine = (start) => Promise.resolve(start)

/** Sets how programs are confined that work on a project without having been asked to. Called once at the start. */
export function setHelperSandbox(confineHelper: Confine): void {
  confine = confineHelper
}

/**
 * Returns how to start a program that runs code of a project, such as its language server or the hooks of its repository.
 * A command in the sandbox could have changed that code, so it gets no more access than the command had.
 */
export const inHelperSandbox: Confine = (start, folder) => confine(start, folder)
