/*
 * Renders the composer's model button. The state of the chosen model decides its form: without a
 * connection it is a plain button that sends a page event, otherwise it opens a menu of models.
 * Opening the menu also asks the service for its models, and the rows don't wait for the answer.
 * The dialog for custom models stands beside the menu button, not among its rows, so its open
 * state is kept here.
 */
import { memo, Suspense, useState } from 'react'
import { lazyPart } from '../../../../lazyPart'
import { sendPageEvent } from '../../../../pageEvents'
import { Icon } from '../../../../theme/Icon'
import { Button } from '../../../controls/buttons/Button'
import { MenuButton, MenuItem } from '../../../controls/overlays/Menu'
import { useChosenModel } from '../../../../services/models/chosenModel'
import { listServiceModels } from '../../../../services/models/menuModels'
import { CustomModelItems } from './CustomModelItems'
import { ModelItems, OtherModelItems } from './ModelItems'
import './modelMenu.css'

/**
 * The import stands inside a function, so loading this module doesn't load the dialog's code.
 */
const CustomModelDialog = lazyPart(async () => (await import('./CustomModelDialog')).CustomModelDialog)

/** Chooses the model. Without any connected model, the button opens the connection dialog. */
export const ModelMenu = memo(function ModelMenu() {
  const { label, isConnected, isMissing } = useChosenModel()
  const [isAdding, setAdding] = useState(false)
  const connect = () => sendPageEvent('model:connect')
  // This return must stay below the hooks, because React needs the same hooks in the same order on
  // every render.
  if (!isConnected)
    return (
      <Button kind="quiet" className="composer-model" data-missing title="还没有连接模型" onClick={connect}>
        连接模型
      </Button>
    )
  return (
    <>
      <MenuButton
        kind="quiet"
        className="composer-model"
        data-missing={isMissing || undefined}
        title={label}
        menuClass="model-menu"
        menu={
          <>
            <ModelItems />
            <CustomModelItems />
            <hr />
            <OtherModelItems />
            <MenuItem icon="Plus" label="配置自定义模型" onChoose={() => setAdding(true)} />
            <MenuItem icon="Plug" label="连接模型" onChoose={connect} />
          </>
        }
        onOpen={() => void listServiceModels()}
      >
        <span>{label}</span>
        <Icon name="ChevronDown" size={12} />
      </MenuButton>
      <Suspense>{isAdding && <CustomModelDialog onClose={() => setAdding(false)} />}</Suspense>
    </>
  )
})
