import { programOf } from '../programs/programs'
import type { ShellCommand } from '../reading/words/ShellCommand'

/**
 * Programs that upload files to a service or make this machine accessible from the internet, with a pattern for their
 * arguments and the name of the service.
 */
const services: [program: RegExp, call: RegExp, service: string][] = [
  [/^(?:vercel|now)$/, /^(?:$|deploy\b|\.|--prod|--yes|-y)/, 'vercel'],
  [/^(?:netlify|netlify-cli|ntl)$/, /^deploy\b/, 'netlify'],
  [/^wrangler$/, /\b(?:deploy|publish|upload|put)\b/, 'cloudflare'],
  [/^firebase$/, /^(?:deploy|hosting:channel:deploy)\b/, 'firebase'],
  [/^surge$/, /^(?!list|login|whoami|--?[vh])/, 'surge.sh'],
  [/^(?:fly|flyctl)$/, /^(?:deploy|launch)\b/, 'fly.io'],
  [/^railway$/, /^up\b/, 'railway'],
  [/^(?:tcb|cloudbase)$/, /\bdeploy\b/, 'cloudbase'],
  [/^edgeone$/, /\bdeploy\b/, 'edgeone'],
  [/^(?:npm|pnpm|yarn|bun|lerna)$/, /^(?:npm )?publish\b/, 'npm'],
  [/^(?:twine|poetry|uv|flit|hatch)$/, /^(?:upload|publish)\b/, 'pypi'],
  [/^cargo$/, /^publish\b/, 'crates'],
  [/^gem$/, /^push\b/, 'rubygems'],
  [/^aws$/, /^s3 (?:cp|mv|sync) .*\bs3:\/\/\S+(?: --.*)?$/, 'aws'],
  [
    /^(?:gsutil|gcloud)$/,
    /\b(?:cp|mv|rsync|deploy|submit)\b.*(?:gs:\/\/\S+|deploy.*|submit.*)$/,
    'google cloud',
  ],
  [/^rclone$/, /^(?:copy|copyto|sync|move|moveto|rcat)\b.* \S+:\S*$/, 'rclone'],
  [/^(?:ossutil(?:64)?|coscli|coscmd|qshell|obsutil)$/, /\b(?:cp|upload|sync|put|fput)\b/, '对象存储'],
  [/^(?:ngrok|cloudflared|localtunnel|lt|bore|frpc|zrok)$/, /^(?!--?(?:v|h))./, '公网'],
  [/^(?:croc|wormhole|ffsend)$/, /^(?:send|upload)\b/, '公网'],
]

export function uploadServiceOf({ name, args }: ShellCommand): string | undefined {
  const line = args.map(({ text }) => text).join(' ')
  if (/(?:^| )--?(?:help|dry-run)\b/.test(line)) return undefined
  const service =
    programOf(name)?.sends?.find(([calls]) => calls.test(line))?.[1] ??
    services.find(([program, call]) => program.test(name) && call.test(line))?.[2]
  // An image's name can begin with its registry.
  return (service === 'docker' && / ([\w-]+(?:\.[\w-]+)+)(?::\d+)?\/\S*$/.exec(line)?.[1]) || service
}
