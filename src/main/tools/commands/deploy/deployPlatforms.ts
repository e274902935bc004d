export interface DeployPlatform {
  name: string
  /** Matches the scripts of a project that uses the platform. */
  pattern: RegExp
  /** Undefined if only a script of the project can deploy there. */
  command?: string
}

export const DEPLOY_PLATFORMS: DeployPlatform[] = [
  { name: 'Vercel', pattern: /vercel/i, command: 'npx vercel --prod --yes' },
  {
    name: 'CloudBase',
    pattern: /tcb|cloudbase/i,
    command: 'npx -p @cloudbase/cli tcb framework deploy --force',
  },
  { name: 'EdgeOne Pages', pattern: /edgeone/i, command: 'npx edgeone pages deploy' },
  { name: 'Netlify', pattern: /netlify/i, command: 'npx netlify deploy --prod --json' },
  { name: 'GitHub Pages', pattern: /gh-pages/i },
]

export const deployGuide = [
  '当前项目没有可用的部署脚本/平台配置，无法自动部署。请选择以下任一方式接入：',
  '1. Vercel: 安装 vercel CLI 并执行 `npx vercel login` + `npx vercel` 完成初始化，之后 agent 可自动部署；',
  '2. CloudBase: 执行 `npx -p @cloudbase/cli tcb login` 后在项目根目录初始化 framework 配置；',
  '3. EdgeOne Pages: 执行 `npx edgeone login` 后接入；',
  '4. 或提供平台部署脚本（package.json 的 deploy 字段），agent 将自动使用。',
].join('\n')
