/*
 * Keeps the model menu's state in memory: providers by id, built-in models, custom models and the
 * id of the active model. It starts from the shared built-in lists. Changes replace the objects
 * and arrays instead of editing them, so those lists stay intact and components see a new
 * reference. The lookups compute their answer from the current state at each call.
 */
import { create } from 'zustand'
import {
  builtInModels,
  builtInProviders,
  defaultModel,
  type ModelPreset,
  type ProviderPreset,
} from '../../shared/models/modelMenu'

interface ModelPresetsStore {
  providers: Record<string, ProviderPreset>
  models: ModelPreset[]
  customModels: ModelPreset[]
  activeModelId: string
  setActiveModel(id: string): void
  updateProvider(id: string, fields: Partial<ProviderPreset>): void
  setApiKey(id: string, apiKey: string): void
  setBaseUrl(id: string, baseUrl: string): void
  addCustomModel(model: Omit<ModelPreset, 'isBuiltIn'>): void
  removeCustomModel(id: string): void
  getActiveModel(): ModelPreset | undefined
  getModelsByProvider(provider: string): ModelPreset[]
  getEnabledProviders(): ProviderPreset[]
}

/**
 * Built-in models come first, so a lookup by id prefers them over a custom model with the same id.
 * The store's own methods call this too, which works because they run only after the store has
 * been created.
 */
export function allModels(): ModelPreset[] {
  const { models, customModels } = useModelPresetsStore.getState()
  return [...models, ...customModels]
}

/**
 * The model providers, the models and the active model. Not
 * stored: connecting a model at the start fills this in.
 */
export const useModelPresetsStore = create<ModelPresetsStore>()((set, get) => {
  const updateProvider = (id: string, fields: Partial<ProviderPreset>) =>
    set(({ providers }) => {
      const provider = providers[id]
      // Fields that aren't given keep their values. An unknown id changes nothing and creates no
      // provider.
      return provider ? { providers: { ...providers, [id]: { ...provider, ...fields } } } : {}
    })
  return {
    providers: Object.fromEntries(builtInProviders.map((provider) => [provider.id, provider])),
    models: builtInModels,
    customModels: [],
    activeModelId: defaultModel,
    // The id isn't checked against the models, so it may be set before the model is added.
    setActiveModel: (id) => set({ activeModelId: id }),
    updateProvider,
    setApiKey: (id, apiKey) => updateProvider(id, { apiKey }),
    setBaseUrl: (id, baseUrl) => updateProvider(id, { baseUrl }),
    addCustomModel: (model) =>
      set(({ customModels }) => ({ customModels: [...customModels, { ...model, isBuiltIn: false }] })),
    // Removes custom models only. If the removed one was active, activeModelId stays and
    // getActiveModel returns undefined unless another model has that id.
    removeCustomModel: (id) =>
      set(({ customModels }) => ({ customModels: customModels.filter((model) => model.id !== id) })),
    getActiveModel: () => allModels().find((model) => model.id === get().activeModelId),
    getModelsByProvider: (provider) => allModels().filter((model) => model.provider === provider),
    getEnabledProviders: () => Object.values(get().providers).filter((provider) => provider.enabled),
  }
})
