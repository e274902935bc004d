import { getDefaultWorkspacePath } from '../../../workspace/folders/defaultWorkspace'
import { outputFolderOf } from '../../../workspace/folders/outputFolder'

/** An environment variable that marks all processes started by commands. */
export const commandMark = 'QUORVEL_COMMAND'

/**
 * Returns the environment variables for a command, in addition to those of this program. `GIT_EDITOR` prevents git
 * from opening an editor, because nobody could close it.
 */
export function commandEnvironment(outputDir = commandOutputDir()): Record<string, string | undefined> {
  return { ...withoutOwnSettings(), QUORVEL_OUTPUT_DIR: outputDir, GIT_EDITOR: 'true', [commandMark]: '1' }
}

/** Returns the folder for finished files. */
function commandOutputDir(): string {
  return process.env.QUORVEL_OUTPUT_DIR || outputFolderOf(getDefaultWorkspacePath())
}

/**
 * Removes the variables that npm has set when it started this program, because they would affect npm in other
 * projects.
 */
function withoutOwnSettings(): Record<string, undefined> {
  const own =
    /^npm_(?!config_(?:registry|proxy|https_proxy|noproxy|cafile|userconfig|globalconfig|cache|prefix)$)/
  const names = process.env.npm_lifecycle_event
    ? Object.keys(process.env).filter((name) => own.test(name))
    : []
  return Object.fromEntries(names.map((name) => [name, undefined]))
}
