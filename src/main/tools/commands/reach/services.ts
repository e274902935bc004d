import { programOf } from '../programs/programs'
import { wordsOf, type ShellCommand } from '../reading/words/ShellCommand'

/**
 * Programs that upload files to a service, with a pattern for their arguments and the name of the service.
 */
const services: [program: RegExp, calls: RegExp, service: string][] = [
  [/^lerna$/, /^publish\b/, 'npm'],
  [/^(?:twine|poetry|uv|flit|hatch)$/, /^(?:upload|publish)\b/, 'pypi'],
  [/^cargo$/, /^publish\b/, 'crates'],
  [/^gem$/, /^push\b/, 'rubygems'],
]

export function uploadServiceOf(call: ShellCommand): string | undefined {
  const { name } = call
  const line = wordsOf(call)
  if (/(?:^| )--?(?:help|dry-run)\b/.test(line)) return undefined
  const service =
    programOf(name)?.sends?.files?.find(([calls]) => calls.test(line))?.[1] ??
    services.find(([program, calls]) => program.test(name) && calls.test(line))?.[2]
  // An image's name can begin with its registry.
  return (service === 'docker' && / ([\w-]+(?:\.[\w-]+)+)(?::\d+)?\/\S*$/.exec(line)?.[1]) || service
}
