/*
 * Gets a classification from a single model request and hands the answer to
 * parseClassificationResponse, along with the goal and the earlier tasks. If the request or the
 * parsing throws, the caller gets the fallback instead.
 */
import type { ClassificationResult, EarlierTask, TaskClassifier } from './classification'
import type { ChatOptions, LLMProvider } from '../../models/request/types'
import { classificationPrompt } from '../prompts/classificationPrompt'
import { buildFallbackClassification, parseClassificationResponse } from './parseClassification'

/** Asks the model once what kind of task a goal is. */
export class AdaptiveClassifier implements TaskClassifier {
  constructor(private readonly provider: LLMProvider) {}

  async classify(
    ...[goal, history = [], onRetryWait]: Parameters<TaskClassifier['classify']>
  ): Promise<ClassificationResult> {
    try {
      // The await matters: a promise returned without it would reject outside this try.
      return await this.llmClassify(goal, history, { onRetryWait })
    } catch (error) {
      console.error('[AdaptiveClassifier] LLM 分类失败，使用极简回退:', error)
      return buildFallbackClassification()
    }
  }

  private async llmClassify(
    goal: string,
    history: EarlierTask[],
    options: ChatOptions,
  ): Promise<ClassificationResult> {
    // The fixed settings follow the spread, so options can't override them.
    const answer = await this.provider.chat(
      [
        { role: 'system', content: classificationPrompt(history) },
        { role: 'user', content: goal },
      ],
      { ...options, temperature: 0.1, maxTokens: 2048, enableDeepThink: false },
    )
    // An answer without content is parsed as an empty text.
    return parseClassificationResponse(answer.content ?? '', goal, history)
  }
}
