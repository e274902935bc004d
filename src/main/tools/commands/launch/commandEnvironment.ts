import { getDefaultWorkspacePath } from '../../../workspace/folders/defaultWorkspace'
import { outputFolderOf } from '../../../workspace/folders/outputFolder'

/** In the environment of all that commands start. */
export const commandMark = 'QUORVEL_COMMAND'

/**
 * What a command finds in its environment beside the program's own. Nobody could close an editor that git
 * opens: without one it takes the text that is there, or asks for `-m`.
 */
export function commandEnvironment(outputDir = commandOutputDir()): Record<string, string | undefined> {
  return { ...withoutOwnSettings(), QUORVEL_OUTPUT_DIR: outputDir, GIT_EDITOR: 'true', [commandMark]: '1' }
}

/** Where commands put finished files. */
function commandOutputDir(): string {
  return process.env.QUORVEL_OUTPUT_DIR || outputFolderOf(getDefaultWorkspacePath())
}

/** What npm told this program about itself when it started it would mislead the npm of another project. */
function withoutOwnSettings(): Record<string, undefined> {
  const own =
    /^npm_(?!config_(?:registry|proxy|https_proxy|noproxy|cafile|userconfig|globalconfig|cache|prefix)$)/
  const names = process.env.npm_lifecycle_event
    ? Object.keys(process.env).filter((name) => own.test(name))
    : []
  return Object.fromEntries(names.map((name) => [name, undefined]))
}
