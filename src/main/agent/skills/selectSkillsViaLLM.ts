import { isRecord, listOf } from '../../../shared/record'
import type { ChatOptions, LLMProvider } from '../../models/request/types'
import { skillCalled, type SkillMeta } from '../../tools/skills/loadSkills'
import { smartJsonParse } from '../answers/json'
import { skillSelectionPrompt } from '../prompts/skillPrompts'

const MOST = 5

/** Lets the model say which skills fit a goal, and answers them with what that took. */
export async function selectSkillsViaLLM(
  skills: SkillMeta[],
  goal: string,
  llmProvider: LLMProvider,
  options: Pick<ChatOptions, 'signal' | 'onRetryWait'>,
) {
  const { content, tokenUsage } = await llmProvider.chat(
    [
      { role: 'system', content: skillSelectionPrompt(skills) },
      { role: 'user', content: `用户需求：${goal}` },
    ],
    { ...options, temperature: 0.1, responseFormat: { type: 'json_object' } },
  )
  const answer = smartJsonParse(content)
  if (!answer.success || !isRecord(answer.data)) throw new Error('未能从响应中提取到合法的 JSON 对象')
  const named = new Set(listOf(answer.data.selected))
  const chosen = [...named].flatMap((said) => skillCalled(said, skills) ?? [])
  return { skills: [...new Set(chosen)].slice(0, MOST), tokenUsage }
}
