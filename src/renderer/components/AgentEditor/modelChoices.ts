import { CHOSEN_MODEL } from '../../../shared/models/modelMenu'
import { connectionTo } from '../../services/models/chosenModel'
import { customModels } from '../../services/models/customModels'
import { menuModels } from '../../services/models/menuModels'

const namedModels = () => menuModels().filter(({ id }) => id !== CHOSEN_MODEL)

/** Returns the models that are connected, and the agent's current one even if it isn't. */
export function modelChoices(current: string) {
  const reached = [
    ...namedModels().filter(connectionTo),
    ...customModels().map(({ model, name }) => ({ id: model, name })),
  ]
  const options = [
    { id: CHOSEN_MODEL, label: '随对话里选择的模型' },
    ...reached.map(({ id, name }) => ({ id, label: name })),
  ]
  const isOffered = options.some(({ id }) => id === current)
  return isOffered
    ? options
    : [...options, { id: current, label: `${current}（未连接，先用对话里选择的模型）` }]
}

/** Returns the fields that an agent stores for a model. */
export const modelNamed = (model: string) => ({
  model,
  provider:
    namedModels().find(({ id }) => id === model)?.provider ??
    (model === CHOSEN_MODEL ? CHOSEN_MODEL : 'custom'),
})
