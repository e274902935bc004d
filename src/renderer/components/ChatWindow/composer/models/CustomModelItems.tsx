/*
 * Draws one menu entry with a delete button for each model the user has added, below a line that
 * is left out when there are none. Choosing and deleting go straight to the model service, whose
 * hooks supply the list.
 */
import {
  chooseCustomModel,
  removeCustomModel,
  useCustomModels,
} from '../../../../services/models/customModels'
import { IconButton } from '../../../controls/buttons/Button'
import { MenuItem } from '../../../controls/overlays/Menu'
import { useChosenModel } from '../../../../services/models/chosenModel'

/** Menu items for the models that the user has added with their own address and key. */
export function CustomModelItems() {
  const entries = useCustomModels()
  // The current entry is found by comparing objects, so `chosen` must be the very object from the
  // list, not a copy.
  const { entry: chosen } = useChosenModel()
  return (
    <>
      {entries.length > 0 && <hr />}
      {entries.map((entry) => (
        <div key={entry.id} className="model-entry">
          <MenuItem
            label={entry.name}
            detail={entry.model === entry.name ? undefined : entry.model}
            isCurrent={entry === chosen}
            onChoose={() => chooseCustomModel(entry)}
          />
          <IconButton
            icon="X"
            label="删除"
            size={12}
            onClick={(event) => {
              event.stopPropagation() // keeps the menu open
              void removeCustomModel(entry.id)
            }}
          />
        </div>
      ))}
    </>
  )
}
