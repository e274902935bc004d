/*
 * Answers the bridge's `run` requests: a line goes through runCommand, whose outcome becomes a
 * RunAnswer, and a text is quoted for the user's shell. The line is also read beforehand to choose
 * its time limit, because installs and clones may take ten minutes instead of one.
 */
import { parse, resolve } from 'node:path'
import type { RunAnswer } from '../../../shared/hostApi/run'
import { expandHomePath } from '../../base/files/paths'
import { USER_SHELL } from '../../base/processes/userShell'
import { homeFolder } from '../../base/program/appFolders'
import { quotedFor } from '../../base/text/shellQuoted'
import type { Bridge } from '../../bridge/bridge'
import type { DesktopShell } from '../../desktop/DesktopShell'
import { summaryOf, type CommandOutcome } from './commandOutcome'
import { readCommands } from './reading/readCommands'
import { runCommand } from './runCommand'

const defaultTimeoutMs = 60_000
const downloadTimeoutMs = 600_000
const maxOutput = 10 * 1024 * 1024

interface RunServices {
  shell: Pick<DesktopShell, 'messageBox'>
}

/**
 * Registers the handlers of `run.*`, which run the user's own commands. These can use any folder, but need a
 * confirmation before something is lost.
 */
export function registerRunOperations(bridge: Bridge, { shell }: RunServices): void {
  bridge.handle('run', {
    async execute(cwd, command) {
      // The home path is expanded first, since `resolve` would take `~` for the name of a folder.
      const folder = cwd ? resolve(expandHomePath(cwd)) : homeFolder()
      const outcome = await runCommand({
        command,
        place: { folder, workspace: folder, allowedPaths: [parse(folder).root] },
        timeoutMs: isDownload(command, folder) ? downloadTimeoutMs : defaultTimeoutMs,
        maxOutput,
        keepsInputOpen: true,
        isByUser: true,
        // The user's own command needs no confirmation if it can be undone.
        askConsent: async ({ reason, subject, isUndoable }) =>
          isUndoable ||
          (await shell.messageBox({ text: reason, detail: subject, buttons: ['取消', '运行'] })) === 1,
      })
      return toRunAnswer(outcome, folder)
    },
    quote: (text) => quotedFor(USER_SHELL, text) ?? null,
  })
}

/**
 * Tested against the name and arguments joined by spaces: `npm ci` and `git clone x` match, `npm
 * test` doesn't. `yarn` installs even without arguments, so it has its own alternative.
 */
const downloads = /^(?:npm|pnpm|yarn|bun|pip\d?|uv|git) .*\b(?:install|i|ci|add|clone)\b|^yarn$/

function isDownload(command: string, folder: string): boolean {
  return readCommands(command, folder).some(({ name, args }) =>
    downloads.test([name, ...args.map(({ text }) => text)].join(' ')),
  )
}

/**
 * Only a success reports the folder. After a failure, an exit code such as 3 is kept and a
 * negative one becomes 1. A stopped command gets 1 or, for too much output, a text.
 */
function toRunAnswer(outcome: CommandOutcome, cwd: string): RunAnswer {
  const { success, stdout, stderr, exitCode } = summaryOf(outcome)
  if (success) return { success, stdout, stderr, exitCode, cwd }
  if (outcome.kind !== 'stopped') return { success, stdout, stderr, exitCode: exitCode < 0 ? 1 : exitCode }
  return { success, stdout, stderr, exitCode: outcome.by === 'output' ? 'ERR_OUTPUT_TOO_LONG' : 1 }
}
