import { programOf } from '../programs/programs'
import { languageOf } from '../reading/code/codeTokens'
import { withoutPattern } from '../reading/words/readOptions'
import type { ShellCommand } from '../reading/words/ShellCommand'
import { placesOf } from '../reading/words/ShellWord'
import { isFile } from '../../../base/files/fileEntry'

/** Programs whose arguments are text or code, which can contain something similar to a path. */
const programsWithTextArguments =
  /^(?:echo|printf|[ef]?grep|rg|export|alias|eval|g?sed|su|(?:ba|z|da|k|fi)?sh)$/

/** Programs whose first argument is a subcommand, even if a file has the same name. */
const beginsWithAction = /^(?:cargo|go|pip[\d.]*|uv|systemctl)$/

const isRemotePath = /^(?:[\w.-]+@)?[\w.-]{2,}:/

/** Returns the absolute paths in the arguments of a call, including those within one such as `-F f=@notes.txt`. */
export function pathsNamedBy({ name, args: all, redirects, folders }: ShellCommand): string[] {
  const args = withoutPattern({ name, args: all })
  const read = redirects.filter(({ operator }) => operator === '<').map(({ target }) => target)
  const words = [
    ...args.slice(programOf(name)?.hasSubcommands || beginsWithAction.test(name) ? 1 : 0),
    ...read,
  ].map(({ text }) => text.replace(/^(?:file:\/\/|--[\w-]+=)/, ''))
  const isCopying = /^(?:scp|rsync|sftp|rclone)$/.test(name)
  const inside =
    programOf(name)?.hasTextArguments || programsWithTextArguments.test(name) || languageOf(name)
      ? []
      : words
          .filter((text) => !(isCopying && isRemotePath.test(text)))
          .flatMap((text) => text.split(/[=@:,;'"()<>\s]+/))
  return [...new Set([...words, ...inside])].flatMap((text) =>
    text.length > 1000 || text.startsWith('//') || text.includes('://')
      ? []
      : placesOf({ text, isPattern: false }, folders),
  )
}

export const environment = '环境变量'
/** The names of the user and of this machine. */
export const identity = '本机信息'

/**
 * Returns the files whose content can be part of the call's input or arguments.
 * @param readBefore the files that previous commands in the line have read
 */
export function contentFor({ input, args }: ShellCommand, readBefore: ReadonlySet<string>): string[] {
  const isFed = input !== undefined || args.some(({ raw, isUnknown }) => isUnknown || /[$`]/.test(raw))
  const isNamed = args.some(({ raw }) => /\$\{?(?:USER|LOGNAME|HOSTNAME)\b/.test(raw))
  return isFed ? [...new Set([...readBefore, ...(isNamed ? [identity] : [])])] : []
}

/** Returns the files whose content a call prints or passes on. */
export function filesReadBy(call: ShellCommand): string[] {
  const { name, args } = call
  if (/^(?:env|printenv|set)$/.test(name) && args.length === 0) return [environment]
  if (/^(?:whoami|id|logname|hostname|ifconfig)$/.test(name)) return [identity]
  const isProgram = languageOf(name) !== undefined || /^(?:ba|z|da|k|fi)?sh$/.test(name)
  return isProgram ? [] : pathsNamedBy(call).filter(isFile)
}
