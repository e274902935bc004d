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

/** A model that the user has added by its own address and key. */
export interface CustomModelEntry {
  id: string
  name: string
  /** As the service calls it. */
  model: string
  apiUrl: string
  /** How the service is spoken to, once that is known. */
  provider?: string
  /** Whether it takes calls of tools as such; else they are written in text. Earlier versions didn't ask. */
  callsTools?: boolean
  imageInput: boolean
  /** Whether its service is asked to have it reason. */
  reasoning: boolean
  /** "default" or a number of thousands, such as "128K". */
  maxInputTokens: string
  maxOutputTokens: string
  createdAt: number
}

/** Without its key: that lies in protected storage. */
const ENTRIES = 'custom_models'
const CHOSEN = 'ai_custom_model'
const keyName = (id: string) => `custom_model:${id}`

let read: { text: string | null; entries: CustomModelEntry[] } = { text: null, entries: [] }

/** In the order in which they were added. The list stays the same while nothing changes. */
export function customModels(): CustomModelEntry[] {
  const text = getSetting(ENTRIES)
  if (text !== read.text) read = { text, entries: entriesIn(text) }
  return read.entries
}

export const useCustomModels = () => useSyncExternalStore(subscribeSettings, customModels)

/** The new one answers from now on. Returns whether its key is kept for the next start, too. */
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

/** Earlier versions kept the key in the entry itself. */
export function customModelKey(entry: CustomModelEntry): string {
  const former = (entry as { apiKey?: unknown }).apiKey
  return getProtected(keyName(entry.id)) ?? (typeof former === 'string' ? former : '')
}

/** The entry that answers in place of the connected service, if one was chosen. It may have been removed since. */
export function chosenCustomModel(): { id: string; model: string } | undefined {
  const { id, model } = parseRecord(getSetting(CHOSEN)) ?? {}
  return typeof id === 'string' && typeof model === 'string' ? { id, model } : undefined
}

/** The same, as long as it is there. */
export const chosenEntry = (): CustomModelEntry | undefined =>
  customModels().find(({ id }) => id === chosenCustomModel()?.id)

export function chooseCustomModel({ id, model }: CustomModelEntry): void {
  setSetting(CHOSEN, JSON.stringify({ id, model }))
}

/** The connected service answers again. */
export function leaveCustomModel(): void {
  if (getSetting(CHOSEN) !== null) removeSetting(CHOSEN)
}

/** How it is reached. */
export function choiceOf(entry: CustomModelEntry): ModelChoice {
  const { provider = 'openai', model, apiUrl } = entry
  return { provider, model, apiKey: customModelKey(entry), baseUrl: apiUrl, facts: factsOf(entry) }
}

/** What the user has said of the model; all else is as the program knows it. */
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
