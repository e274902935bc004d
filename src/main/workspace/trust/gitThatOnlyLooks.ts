import { mkdirSync, writeFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { findProgram } from '../../base/processes/findProgram'
import { userDataFolder } from '../../base/program/appFolders'
import { settingsForLooks } from '../runGit'
import { mayRunProgramsOf } from './trust'

/**
 * Stands before git for commands in a folder that the user hasn't trusted, also for those in scripts. As long as git only
 * looks at a repository, it runs none of the programs that the repository names. Everything else, such as a commit with
 * its hooks, is done on purpose and runs as usual.
 */
const script = String.raw`#!/bin/bash
at=1
while [ $at -le $# ]; do
  case "${'$'}{!at}" in
    -C | -c | --git-dir | --work-tree | --namespace) at=$((at + 2)) ;;
    -*) at=$((at + 1)) ;;
    *) break ;;
  esac
done
own=("${'$'}{@:1:at-1}")
rest=("${'$'}{@:at+1}")
options=()
case "${'$'}{!at}" in
  status) options=(--ignore-submodules=dirty) ;;
  diff) options=(--ignore-submodules=dirty --no-ext-diff --no-textconv) ;;
  log | show) options=(--no-ext-diff --no-textconv) ;;
  blame | ls-files | grep | describe | shortlog | rev-parse | branch | diff-index | diff-files) ;;
  *) exec "$REAL" "$@" ;;
esac
settings=(-c safe.bareRepository=explicit -c core.fsmonitor=false -c core.hooksPath=/dev/null -c log.showSignature=false)
while read -r name; do
  settings+=(-c "$name=")
  case "$name" in filter.*) settings+=(-c "${'$'}{name%.*}.required=false") ;; esac
done < <("$REAL" "${'$'}{own[@]}" config --show-scope --name-only --get-regexp '^(filter\..*\.(clean|smudge|process)|diff\..*\.textconv)$' 2>/dev/null | sed -nE 's/^(local|worktree)\t//p')
exec "$REAL" "${'$'}{own[@]}" "${'$'}{settings[@]}" "${'$'}{!at}" "${'$'}{options[@]}" "${'$'}{rest[@]}"
`

/** The folder of that program. Commands can read it but not change it. */
export const carefulGitFolder = () => join(userDataFolder(), 'careful-git')

/**
 * Returns the environment variables with which commands in an untrusted folder find that program. Windows can't start such a
 * script in place of a program, so git gets settings there; only `isLook` says that the command changes nothing.
 */
export async function environmentForLooks(folder: string, isLook: boolean): Promise<Record<string, string>> {
  const git = findProgram('git', process.env)
  if (!git || (await mayRunProgramsOf(folder))) return {}
  if (process.platform === 'win32')
    return settingsInEnvironment(isLook ? await settingsForLooks(folder) : ['core.fsmonitor=false'])
  const place = carefulGitFolder()
  mkdirSync(place, { recursive: true })
  const quoted = `'${git.replaceAll("'", "'\\''")}'`
  writeFileSync(join(place, 'git'), script.replace('\n', `\nREAL=${quoted}\n`), { mode: 0o755 })
  return { PATH: `${place}${delimiter}${process.env.PATH ?? ''}` }
}

/** Returns the environment variables that give settings to all calls of git. */
export function settingsInEnvironment(settings: readonly string[]): Record<string, string> {
  const parts = settings.map((setting, at) => {
    const [name = ''] = setting.split('=', 1)
    return { [`GIT_CONFIG_KEY_${at}`]: name, [`GIT_CONFIG_VALUE_${at}`]: setting.slice(name.length + 1) }
  })
  return Object.assign({ GIT_CONFIG_COUNT: String(settings.length) }, ...parts) as Record<string, string>
}
