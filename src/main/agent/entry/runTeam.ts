import { resolveTeamRoles } from '../team/teamRoles'
import type { TaskRun } from '../task/TaskRun'
import { executeTeam } from '../team/executeTeam'
import type { AcceptedRequest } from './executeRequest'
import { readPreset } from './readPreset'

/** Has the roles that a request or its preset names carry it out together. */
export async function runTeam(run: TaskRun, { roleIds, customRoles, presetId }: AcceptedRequest) {
  const preset = !roleIds && presetId ? await readPreset(presetId) : undefined
  return executeTeam(run, resolveTeamRoles(roleIds ?? preset?.roleIds ?? [], customRoles))
}
