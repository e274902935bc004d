import { mayRunProgramsOf, trustIn } from '../../../workspace/trust/trust'
import type { ProjectToTrust } from '../../../tools/registry/types'
import type { HumanDecisionManager } from './HumanDecisionManager'

/** The folders about which the user was already asked since the program has started. */
const asked = new Set<string>()

/** Asks once whether the user trusts a project from elsewhere. */
export async function askForTrust(
  { folder, purpose }: ProjectToTrust,
  decisionMgr: HumanDecisionManager,
): Promise<void> {
  if (asked.has(folder) || (await trustIn(folder)) !== undefined || (await mayRunProgramsOf(folder))) return
  asked.add(folder)
  await decisionMgr.requestDecision({
    type: 'step_confirm',
    question: `这个项目来自别处。信任它吗？信任后，程序会${purpose}。\n${folder}`,
    options: ['信任', '暂不信任'],
    trustedFolder: folder,
    timeout: { ms: 180_000, notice: '不运行项目自带的程序' },
  })
}
