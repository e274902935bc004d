import type { Sending } from '../../../registry/types'
import { optionValues, readOptions } from '../../reading/words/readOptions'
import { wordsOf, type ShellCommand } from '../../reading/words/ShellCommand'
import type { Program, SendingContext } from '../Program'
import { repositoriesOf } from './pushes'

const lasting = { remote: 'delete|archive|DELETE' }

/** GitHub's command-line program. */
export const gh: Program = {
  names: 'gh',
  hasTextArguments: true,
  changes: { lasting },
  sends: { toRepositories: sentBy },
  needs: [
    { use: 'reads', what: '密码库', places: '.local/share/keyrings', isService: true },
    { use: 'changes', what: 'GitHub 登录信息', places: '.config/gh' },
  ],
  prints: { isForShell: true, secrets: [[/^auth (?:token|status .*(?:-t\b|--show-token))/, '.config/gh']] },
}

/** GitLab's command-line program. */
export const glab: Program = {
  names: 'glab',
  changes: { lasting },
  needs: [{ use: 'changes', what: 'GitLab 登录信息', places: '.config/glab-cli' }],
}

const writes =
  /^(?:pr|issue|release|gist|repo|secret|variable|workflow|discussion) (?:create|comment|edit|upload|review|merge|close|reopen|set|run|fork|sync|rename)\b/

/** Returns the repositories to which a call sends data. */
async function sentBy(call: ShellCommand, { what }: SendingContext): Promise<Sending[]> {
  const { args, folders } = call
  const line = wordsOf(call)
  const isRequest = /^api\b/.test(line) && /\s(?:-X|--method|-[fF]|--(?:raw-)?field|--input)\b/.test(line)
  if (!isRequest && !writes.test(line)) return []
  const [named] = optionValues(readOptions(args, { valued: '-R --repo' }), '-R --repo')
  if (named) return [{ to: `github.com/${named.text.toLowerCase()}`, what }]
  const isNew = isRequest || /^(?:gist|repo)/.test(line)
  const known = isNew || !folders[0] ? [] : await repositoriesOf(folders[0])
  return known.length > 0
    ? known.map((to) => ({ to, what }))
    : [{ to: 'github.com', isAlwaysAsked: true, what }]
}
