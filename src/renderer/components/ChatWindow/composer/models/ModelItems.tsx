import { useState } from 'react'
import type { ModelPreset } from '../../../../../shared/models/modelMenu'
import { serviceById } from '../../../../../shared/models/services'
import { hostedModel } from '../../../../services/models/aiConfig'
import { useMenuModels } from '../../../../services/models/menuModels'
import { Icon } from '../../../../theme/Icon'
import { MenuItem } from '../../../controls/overlays/Menu'
import { chooseModel, connectionTo, useChosenModel } from '../../../../services/models/chosenModel'

/** Menu items for the models that are ready to use, grouped by provider. */
export const ModelItems = () => <Providers models={useMenuModels().filter(connectionTo)} />

/** Collapsed menu items for the models that need an API key first. */
export function OtherModelItems() {
  const [isOpen, setOpen] = useState(false)
  const others = useMenuModels().filter(
    // Models without an address need a cloud service.
    (model) => !connectionTo(model) && serviceById(model.provider)?.baseUrl,
  )
  if (others.length === 0) return null
  return (
    <div className="model-others">
      <button
        type="button"
        role="menuitem"
        aria-expanded={isOpen}
        onClick={(event) => {
          event.stopPropagation() // keeps the menu open
          setOpen(!isOpen)
        }}
      >
        <Icon name={isOpen ? 'ChevronDown' : 'ChevronRight'} size={13} />
        <span>更多模型（需要 API Key）</span>
      </button>
      {isOpen && <Providers models={others} />}
    </div>
  )
}

function Providers({ models }: { models: ModelPreset[] }) {
  const { isChosen } = useChosenModel()
  const providers = [...new Set(models.map(({ provider }) => provider))]
  return providers.map((provider, index) => {
    const ownModels = models.filter((model) => model.provider === provider)
    return (
      <section key={provider} data-provider={provider}>
        {index > 0 && <hr />}
        <h3>{titleOf(provider)}</h3>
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

/** Returns the description of "auto". With the built-in cloud service, it always uses the last connected model. */
function descriptionOfAuto({ description }: ModelPreset): string {
  const only = hostedModel()
  return only ? `由最近连接的 ${only.model} 回答` : description
}

const titleOf = (provider: string) =>
  ({ auto: '⭐ 智能自动分配', custom: '自定义' })[provider] ?? serviceById(provider)?.name ?? provider
