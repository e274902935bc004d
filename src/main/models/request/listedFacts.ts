import { join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import type { ModelFacts } from '../../../shared/models/models'
import { isRecord } from '../../../shared/record'
import { readJsonSync, writeJson } from '../../base/files/jsonFile'
import { userDataFolder } from '../../base/program/appFolders'
import type { ProviderConfig } from './types'

/** What a service says about its models, by their names. */
type ServiceFacts = Record<string, ModelFacts>

const file = () => join(userDataFolder(), 'listed-models.json')
let services: Record<string, ServiceFacts> | undefined

const isStored = (value: unknown): value is Record<string, ServiceFacts> =>
  isRecord(value) &&
  Object.values(value).every((models) => isRecord(models) && Object.values(models).every(isRecord))

const read = () => (services ??= readJsonSync(file(), isStored) ?? {})

/** Returns what the service has said about the model when it last listed its models, also before a restart. */
export const listedFacts = ({ baseUrl, model }: Pick<ProviderConfig, 'baseUrl' | 'model'>): ModelFacts =>
  read()[baseUrl]?.[model] ?? {}

/** Stores what a list of models says. What is known of a model stays if the list says nothing about it. */
export function storeListedFacts(baseUrl: string, models: { name: string; facts: ModelFacts }[]): void {
  const before = read()[baseUrl] ?? {}
  store(
    baseUrl,
    models.map(({ name, facts }) => [name, isEmpty(facts) ? (before[name] ?? {}) : facts]),
  )
}

/** Stores what a service says about a single model. */
export function storeFacts(
  { baseUrl, model }: Pick<ProviderConfig, 'baseUrl' | 'model'>,
  facts: ModelFacts,
): void {
  store(baseUrl, [...Object.entries(read()[baseUrl] ?? {}), [model, facts]])
}

const isEmpty = (facts: ModelFacts) => Object.values(facts).every((fact) => fact === undefined)

function store(baseUrl: string, models: [name: string, facts: ModelFacts][]): void {
  const known = Object.fromEntries(models.filter(([, facts]) => !isEmpty(facts)))
  const listed = JSON.parse(JSON.stringify(known)) as ServiceFacts
  if (isDeepStrictEqual(read()[baseUrl] ?? {}, listed)) return
  services = { ...read(), [baseUrl]: listed }
  writeJson(file(), services, { indent: 0 }).catch((error: unknown) => {
    console.warn('[models] the list of models could not be stored:', error)
  })
}
