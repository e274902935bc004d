import type { ModelFacts } from '../../../shared/models/models'
import { isRecord, type JsonRecord } from '../../../shared/record'
import { count } from '../request/usage'

export interface ListedModel {
  name: string
  /** What the service says about the model. */
  facts: ModelFacts
}

/** The names of models that don't write text, for services that say nothing else about them. */
const otherPurpose =
  /embed|rerank|whisper|tts|asr|dall-e|moderation|image|audio|realtime|transcribe|speech|voice|davinci|babbage|sora|video|seedance|seedream|cogview|flux|diffusion/i

/** Returns the models of a service that write text, newest first. Leaves out dated releases if the model itself is listed. */
export function readModelList(models: JsonRecord[]): ListedModel[] {
  const listed = models
    .toSorted((one, other) => count(other.created) - count(one.created))
    .map((model) => ({ model, name: String(model.id ?? model.name).replace(/^models\//, '') }))
  const names = new Set(listed.map(({ name }) => name))
  const isRelease = (name: string) => {
    const model = name.replace(/-(?:\d{4}-\d\d-\d\d|\d{8}|\d{4})$/, '')
    return model !== name && names.has(model)
  }
  return listed
    .filter(({ model, name }) => isAvailable(model) && writesText(model, name) && !isRelease(name))
    .map(({ model, name }) => ({ name, facts: factsIn(model) }))
}

const isAvailable = ({ status, lifecycle }: JsonRecord): boolean =>
  ![status, lifecycle].some((state) => /^(?:shutdown|retired|offline)$/i.test(String(state)))

function writesText({ task_type: tasks, ...model }: JsonRecord, name: string): boolean {
  const written = modalities(model, 'output_modalities')
  if (written) return written.includes('text')
  if (Array.isArray(tasks) && tasks.length > 0)
    return tasks.some((task) => /^(?:TextGeneration|VisualQuestionAnswering)$/.test(String(task)))
  return !otherPurpose.test(name)
}

/** Returns the kinds of data that a model reads or writes. Services enclose the list in different fields. */
function modalities(
  model: JsonRecord,
  list: 'input_modalities' | 'output_modalities',
): unknown[] | undefined {
  const places = [model, model.architecture, model.modalities].filter(isRecord)
  return places.map((place) => place[list]).find(Array.isArray)
}

/** Each property has the names that the services use for it. */
function factsIn(model: JsonRecord): ModelFacts {
  const part = (name: string) => (isRecord(model[name]) ? model[name] : {})
  const [limits, provider, capabilities] = [part('token_limits'), part('top_provider'), part('capabilities')]
  const first = (...values: unknown[]) => values.map(count).find(Boolean)
  const { image_input: images } = capabilities
  const reads = modalities(model, 'input_modalities')
  const vision = [
    reads?.includes('image'),
    model.supports_image_in,
    isRecord(images) ? images.supported : undefined,
  ]
  return {
    contextLength: first(
      ...[model.context_length, model.context_window, model.max_context_length, model.max_model_len],
      ...[limits.context_window, model.max_input_tokens],
    ),
    answerLimit: first(provider.max_completion_tokens, limits.max_output_token_length, model.max_tokens),
    vision: vision.find((sees): sees is boolean => typeof sees === 'boolean'),
  }
}
