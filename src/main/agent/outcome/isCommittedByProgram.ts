import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { mayRunProgramsOf } from '../../workspace/trust/trust'

/** Whether the program commits finished work in this folder: in a trusted repository. */
export const isCommittedByProgram = async (workspace: string): Promise<boolean> =>
  workspace !== '' && existsSync(join(workspace, '.git')) && mayRunProgramsOf(workspace)
