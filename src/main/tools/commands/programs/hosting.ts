import type { Need, Program } from './Program'

const loginAt = (places: string, what: string): Need[] => [
  { use: 'changes', what: `${what} 登录信息`, places },
]

/** Programs that put a project on the internet, or make this machine accessible from there. */
export const hosting: readonly Program[] = [
  {
    names: 'vercel vc now',
    changes: { lasting: { remote: 'rm|remove' } },
    sends: [[/^(?:$|deploy\b|\.|--prod|--yes|-y)/, 'vercel']],
    needs: loginAt('.local/share/com.vercel.cli', 'Vercel'),
  },
  {
    names: 'netlify netlify-cli ntl',
    changes: { lasting: { remote: '*:delete|*:clear' } },
    sends: [[/^deploy\b/, 'netlify']],
    needs: loginAt('.config/netlify', 'Netlify'),
  },
  {
    names: 'wrangler',
    changes: { lasting: { remote: 'delete|destroy' } },
    sends: [[/\b(?:deploy|publish|upload|put)\b/, 'cloudflare']],
    needs: loginAt('.config/.wrangler', 'Cloudflare'),
  },
  {
    names: 'fly flyctl',
    changes: { lasting: { remote: 'delete|destroy' } },
    sends: [[/^(?:deploy|launch)\b/, 'fly.io']],
    needs: loginAt('.fly', 'Fly'),
  },
  {
    names: 'firebase',
    changes: { lasting: { remote: '*:delete|*:disable' } },
    sends: [[/^(?:deploy|hosting:channel:deploy)\b/, 'firebase']],
  },
  { names: 'heroku', changes: { lasting: { remote: '*:destroy|*:reset' } } },
  { names: 'surge', sends: [[/^(?!list|login|whoami|--?[vh])/, 'surge.sh']] },
  { names: 'railway', sends: [[/^up\b/, 'railway']] },
  { names: 'tcb cloudbase', sends: [[/\bdeploy\b/, 'cloudbase']] },
  { names: 'edgeone', sends: [[/\bdeploy\b/, 'edgeone']] },
  { names: 'ngrok cloudflared localtunnel lt bore frpc zrok', sends: [[/^(?!--?(?:v|h))./, '公网']] },
  { names: 'croc wormhole ffsend', sends: [[/^(?:send|upload)\b/, '公网']] },
]
