import { useSyncExternalStore } from 'react'
import type { ModelChoice } from '../../../shared/hostApi/models'
import type { ModelFacts } from '../../../shared/models/models'
import { isRecord, parseList, parseRecord } from '../../../shared/record'
import { getProtected, removeProtected, setProtected } from '../../storage/protectedStorage'
import {
  changeSetting,
  getSetting,
  removeSetting,
  setSetting,
  subscribeSettings,
} from '../../storage/settingsDb'

/** A model that the user has added with its own address and key. */
export interface CustomModelEntry {
  id: string
  name: string
  /** The model's name in requests to the service. */
  model: string
  apiUrl: string
  /** The service's protocol, if it is known. */
  provider?: string
  /**
   * Whether the service supports tool calls; otherwise they are
   * written as text. Undefined in entries of earlier versions.
   */
  callsTools?: boolean
  imageInput: boolean
  /** Whether to request reasoning. */
  reasoning: boolean
  /** "default" or a number of thousands, such as "128K". */
  maxInputTokens: string
  maxOutputTokens: string
  createdAt: number
}

/** The setting with the entries. Their keys are in protected storage. */
const ENTRIES = 'custom_models'
const CHOSEN = 'ai_custom_model'
const keyName = (id: string) => `custom_model:${id}`

let read: { text: string | null; entries: CustomModelEntry[] } = { text: null, entries: [] }

/**
 * Returns the custom models in the order in which they were
 * added. The same array is returned until something changes.
 */
export function customModels(): CustomModelEntry[] {
  const text = getSetting(ENTRIES)
  if (text !== read.text) read = { text, entries: entriesIn(text) }
  return read.entries
}

export const useCustomModels = () => useSyncExternalStore(subscribeSettings, customModels)

/** Adds a custom model and selects it. Returns whether its key has been stored. */
export async function addCustomModel(
  fields: Omit<CustomModelEntry, 'id' | 'createdAt'>,
  apiKey: string,
): Promise<boolean> {
  const createdAt = Math.max(Date.now(), ...customModels().map((entry) => entry.createdAt + 1))
  const entry = { id: `cm-${createdAt}`, ...fields, createdAt }
  const isKept = await setProtected(keyName(entry.id), apiKey)
  await changeSetting(ENTRIES, (stored) => JSON.stringify([...entriesIn(stored), entry]))
  chooseCustomModel(entry)
  return isKept
}

export async function removeCustomModel(id: string): Promise<void> {
  await changeSetting(ENTRIES, (stored) =>
    JSON.stringify(entriesIn(stored).filter((entry) => entry.id !== id)),
  )
  await removeProtected(keyName(id))
}

/** Returns an entry's key. Earlier versions stored it in the entry itself. */
export function customModelKey(entry: CustomModelEntry): string {
  const former = (entry as { apiKey?: unknown }).apiKey
  return getProtected(keyName(entry.id)) ?? (typeof former === 'string' ? former : '')
}

/** Returns the selected custom model, if any. Its entry may have been deleted. */
export function chosenCustomModel(): { id: string; model: string } | undefined {
  const { id, model } = parseRecord(getSetting(CHOSEN)) ?? {}
  return typeof id === 'string' && typeof model === 'string' ? { id, model } : undefined
}

/** Returns the entry of the selected custom model, if it still exists. */
export const chosenEntry = (): CustomModelEntry | undefined =>
  customModels().find(({ id }) => id === chosenCustomModel()?.id)

export function chooseCustomModel({ id, model }: CustomModelEntry): void {
  setSetting(CHOSEN, JSON.stringify({ id, model }))
}

/** Uses the connected model service again instead of a custom model. */
export function clearChosenCustomModel(): void {
  if (getSetting(CHOSEN) !== null) removeSetting(CHOSEN)
}

/** Returns the entry as a model for requests. */
export function modelOfEntry(entry: CustomModelEntry): ModelChoice {
  const { provider = 'openai', model, apiUrl } = entry
  return { provider, model, apiKey: customModelKey(entry), baseUrl: apiUrl, facts: factsOf(entry) }
}

/**
 * Returns the properties that the user has set for a model. The program's own data is used for the others.
 */
export function factsOf(entry: Omit<CustomModelEntry, 'id' | 'createdAt'>): ModelFacts {
  const { maxInputTokens, maxOutputTokens, imageInput, callsTools, reasoning } = entry
  return {
    callsTools,
    reasons: reasoning || undefined,
    contextLength: tokensIn(maxInputTokens),
    answerLimit: tokensIn(maxOutputTokens),
    vision: imageInput || undefined,
  }
}

function tokensIn(limit: string): number | undefined {
  const [, thousands] = /^(\d+)k$/i.exec(limit) ?? []
  return thousands ? Number(thousands) * 1000 : undefined
}

function entriesIn(text: string | null): CustomModelEntry[] {
  return parseList(text).filter(
    (entry): entry is CustomModelEntry =>
      isRecord(entry) &&
      [entry.id, entry.name, entry.model, entry.apiUrl].every((value) => typeof value === 'string'),
  )
}
