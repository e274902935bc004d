/*
 * Derives the model for questions from the current settings, and lets components follow its name
 * as settings or protected storage change.
 */
import { useSyncExternalStore } from 'react'
import type { ModelChoice } from '../../../../shared/hostApi/models'
import { getAiConfig, isHostedModelMissing } from '../../../services/aiConfig'
import { onProtectedChange } from '../../../storage/protectedStorage'
import { isVendorEndpoint } from '../../../services/serverApi'
import { subscribeSettings } from '../../../storage/settingsDb'

/** The model that answers; none while nothing is connected. */
export function chosenModel(): ModelChoice | null {
  const { provider = 'openai', endpoint, apiKey, model } = getAiConfig()
  if (isVendorEndpoint(endpoint) && isHostedModelMissing()) return null
  return { provider, model, apiKey, baseUrl: endpoint }
}

/**
 * The snapshot is the name and not the whole choice: chosenModel builds a new object on each call,
 * which React would take for an endless series of changes.
 */
export const useModelName = (): string | undefined =>
  useSyncExternalStore(subscribe, () => chosenModel()?.model)

function subscribe(listener: () => void): () => void {
  const stops = [subscribeSettings(listener), onProtectedChange(listener)]
  return () => stops.forEach((stop) => stop())
}
