import { loginAt } from './clouds'
import type { Program } from './Program'

/** Programs that put a project on the internet, or make this machine accessible from there. */
export const hosting: readonly Program[] = [
  {
    names: 'vercel vc now',
    changes: { lasting: { remote: 'rm|remove' } },
    sends: { files: [[/^(?:$|deploy\b|\.|--prod|--yes|-y)/, 'vercel']] },
    needs: loginAt('.local/share/com.vercel.cli', 'Vercel '),
  },
  {
    names: 'netlify netlify-cli ntl',
    changes: { lasting: { remote: '*:delete|*:clear' } },
    sends: { files: [[/^deploy\b/, 'netlify']] },
    needs: loginAt('.config/netlify', 'Netlify '),
  },
  {
    names: 'wrangler',
    changes: { lasting: { remote: 'delete|destroy' } },
    sends: { files: [[/\b(?:deploy|publish|upload|put)\b/, 'cloudflare']] },
    needs: loginAt('.config/.wrangler', 'Cloudflare '),
  },
  {
    names: 'fly flyctl',
    changes: { lasting: { remote: 'delete|destroy' } },
    sends: { files: [[/^(?:deploy|launch)\b/, 'fly.io']] },
    needs: loginAt('.fly', 'Fly '),
  },
  {
    names: 'firebase',
    changes: { lasting: { remote: '*:delete|*:disable' } },
    sends: { files: [[/^(?:deploy|hosting:channel:deploy)\b/, 'firebase']] },
  },
  { names: 'heroku', changes: { lasting: { remote: '*:destroy|*:reset' } } },
  { names: 'surge', sends: { files: [[/^(?!list|login|whoami|--?[vh])/, 'surge.sh']] } },
  { names: 'railway', sends: { files: [[/^up\b/, 'railway']] } },
  { names: 'tcb cloudbase', sends: { files: [[/\bdeploy\b/, 'cloudbase']] } },
  { names: 'edgeone', sends: { files: [[/\bdeploy\b/, 'edgeone']] } },
  {
    names: 'ngrok cloudflared localtunnel lt bore frpc zrok',
    sends: { files: [[/^(?!--?(?:v|h))./, '公网']] },
  },
  { names: 'croc wormhole ffsend', sends: { files: [[/^(?:send|upload)\b/, '公网']] } },
]
