import { messageOf } from '../../../shared/result'
import { isFolder } from '../../base/files/fileEntry'
import { isPathAllowed } from '../../workspace/folders/pathRules'
import { environmentForLooks } from '../../workspace/trust/gitThatOnlyLooks'
import type { DevServers } from './devServers/DevServers'
import { findDevServer, isWatcher, serverName } from './devServers/findDevServer'
import { consentTo, judgeCommand, type Judgement } from './guards/judgeCommand'
import { onlyReads } from './effects/callEffects'
import { detectInstallCommand } from './installs/detectInstallCommand'
import { installedNotice } from './installs/installedNotice'
import { runInstallWithErrorDetection } from './installs/runInstallWithErrorDetection'
import { launchCommand } from './launch/launchCommand'
import { watchScaffolder } from './launch/scaffolders'
import { extractCommandFinalCwd } from './reading/finalFolder'
import { readCommands } from './reading/readCommands'
import { type CommandConfinement, confinementOf } from './sandbox/confinementOf'
import { withSandboxNote } from './sandbox/withSandboxNote'
import type { CommandOutcome, Refused } from './commandOutcome'
import type { AskConsent, Command, CommandPlace, RunInFolder, RunOptions } from './types'

interface Run extends RunOptions {
  command: Command
  place: CommandPlace
  /** Whether it is the user's own command, which runs without the sandbox. */
  isByUser?: boolean
  /** Manages commands that turn out to be servers. Without it, every command runs until it ends. */
  servers?: DevServers
}

interface CommandRequest extends Run {
  /** Asks the user for consent. Null if the caller has already asked. */
  askConsent: AskConsent | null
}

/** `finalFolder` is the working directory at the end. Undefined if the command wasn't executed. */
type CommandResult = CommandOutcome & { finalFolder?: string }

/**
 * Runs a command. All commands are run by this function, which checks them, asks for consent if something could be
 * lost, and handles installs, servers and scaffolders. Failures are returned as outcomes.
 */
export async function runCommand({
  askConsent,
  isByUser,
  ...request
}: CommandRequest): Promise<CommandResult> {
  const { command, place } = request
  const judgement = await judgeCommand(command, place)
  const refusal = await findRefusal(judgement, request, askConsent)
  const { outputDir = place.outputDir } = request
  const confinement =
    refusal || isByUser ? undefined : await confinementOf(command, { ...place, outputDir }, judgement)
  const env =
    refusal || isByUser
      ? {}
      : await environmentForLooks(place.folder, onlyReads(readCommands(command, place.folder)))
  const outcome =
    refusal ?? (await run({ ...request, env: { ...env, ...request.env }, confinement }).catch(toFailure))
  if (outcome.kind === 'refused' || outcome.kind === 'failed') return outcome
  return { ...outcome, finalFolder: folderAfter(command, place, outcome) }
}

async function findRefusal(
  judgement: Judgement,
  { command, place }: Run,
  askConsent: AskConsent | null,
): Promise<Refused | undefined> {
  if (judgement.kind === 'refused') return judgement
  if (judgement.kind === 'allowed' || !askConsent) return undefined
  const isAllowed = await askConsent(consentTo(command, place, judgement))
  return isAllowed ? undefined : { kind: 'refused', by: 'user', error: judgement.reason }
}

interface ConfinedRun extends Run {
  confinement?: CommandConfinement
}

async function run(request: ConfinedRun): Promise<CommandOutcome> {
  const { confinement, place } = request
  if (!confinement) return runByKind(request)
  const env = { ...confinement.settings, ...request.env }
  const outcome = await runByKind({ ...request, env }).finally(() => confinement.close())
  return withSandboxNote(outcome, confinement, place.folder)
}

async function runByKind({ command, place, servers, ...rest }: ConfinedRun): Promise<CommandOutcome> {
  const options = { ...rest, folder: place.folder }
  if (typeof command !== 'string') {
    const outcome = await launchCommand(command, options)
    if (outcome.kind === 'exited')
      await servers?.trackBackgroundProcesses(outcome, place.folder, command.program)
    return outcome
  }
  const findFailure = watchScaffolder(command, place.folder)
  const outcome = await runLine(command, options, servers)
  if (outcome.kind !== 'exited' || outcome.exitCode !== 0) return outcome
  const reason = findFailure?.()
  return reason ? { ...outcome, exitCode: 1, reason } : outcome
}

async function runLine(
  line: string,
  options: RunInFolder,
  servers: DevServers | undefined,
): Promise<CommandOutcome> {
  const { folder } = options
  const notice = installedNotice(line, folder)
  if (notice) return { kind: 'skipped', notice }
  const install = detectInstallCommand(line)
  const server = servers && findDevServer(line, folder)
  if (servers && isWatcher(line, folder))
    return servers.start({ ...options, command: line, project: folder, name: line, isWatcher: true })
  if (server) {
    const project = server.folders[0] ?? folder
    const isPrepared = install !== null
    return servers.start({ ...options, command: line, project, name: serverName(server), isPrepared })
  }
  if (install) return runInstallWithErrorDetection(line, install, options)
  return servers ? servers.runUntilServing(line, options) : launchCommand(line, options)
}

function toFailure(error: unknown): CommandOutcome {
  return { kind: 'failed', reason: messageOf(error) }
}

/** Returns the folder for the next command. It always exists and is never outside of the task's folders. */
function folderAfter(command: Command, place: CommandPlace, outcome: CommandOutcome): string {
  const { folder, workspace, allowedPaths } = place
  const reportedFolder = outcome.kind === 'exited' ? outcome.folder : undefined
  // The shell of a running server or of a stopped command hasn't reported its folder.
  const final = reportedFolder ?? extractCommandFinalCwd(readCommands(command, folder), folder)
  const isUsable = (path: string) => isFolder(path) && isPathAllowed(path, workspace, allowedPaths)
  return [final, folder].find(isUsable) ?? workspace
}
