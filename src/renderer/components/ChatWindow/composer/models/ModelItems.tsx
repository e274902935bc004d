import type { ModelPreset } from '../../../../../shared/models/modelMenu'
import { serviceById } from '../../../../../shared/models/services'
import { hostedModel } from '../../../../services/models/aiConfig'
import { useModelPresetsStore } from '../../../../stores/useModelPresetsStore'
import { MenuItem } from '../../../controls/overlays/Menu'
import { chooseModel, connectionTo, useChoice } from '../../../../services/models/chosenModel'

/** The models that are known, and those of the connected service, by who offers them. */
export function ModelItems() {
  const { models, customModels } = useModelPresetsStore()
  const { isChosen } = useChoice()
  const offered = [...models, ...customModels].filter(canBeReached)
  const providers = [...new Set(offered.map(({ provider }) => provider))]
  return providers.map((provider, index) => {
    const ownModels = offered.filter((model) => model.provider === provider)
    const wantsKey = ownModels.every((model) => !connectionTo(model))
    return (
      <section key={provider} data-provider={provider} data-unconnected={wantsKey || undefined}>
        {index > 0 && <hr />}
        <h3>
          {titleOf(provider)}
          {wantsKey && '（需要 API Key）'}
        </h3>
        {ownModels.map((model) => (
          <ModelItem key={model.id} model={model} isCurrent={isChosen(model)} />
        ))}
      </section>
    )
  })
}

function ModelItem({ model, isCurrent }: { model: ModelPreset; isCurrent: boolean }) {
  const { id, name, description } = model
  const isAuto = id === 'auto'
  return (
    <MenuItem
      label={
        <>
          {name}
          {!isAuto && id !== name && <code>{id}</code>}
        </>
      }
      detail={isAuto ? descriptionOfAuto(model) : description}
      isCurrent={isCurrent}
      onChoose={() => chooseModel(model)}
    />
  )
}

/** The service inside the program has only the model that was connected last to assign. */
function descriptionOfAuto({ description }: ModelPreset): string {
  const only = hostedModel()
  return only ? `目前只连接了 ${only.model}，由它回答` : description
}

/** Some models have no address of their own: only a cloud service leads to them. */
const canBeReached = (model: ModelPreset) =>
  Boolean(connectionTo(model) ?? serviceById(model.provider)?.baseUrl)

const titleOf = (provider: string) =>
  ({ auto: '⭐ 智能自动分配', custom: '自定义' })[provider] ?? serviceById(provider)?.name ?? provider
