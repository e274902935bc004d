import { MODEL_PRESETS } from '../../../shared/models/modelMenu'
import { TextField } from '../controls/Fields'
import { MenuButton, MenuItem } from '../controls/overlays/Menu'
import { Spinner } from '../controls/Spinner'
import { Entry } from './Entry'
import type { Connection } from './useConnection'

/** The model's name, with a menu of the models that the service offers. */
export function ModelField({ connection, problem }: { connection: Connection; problem: string | undefined }) {
  const { models, isAsking, config, setModel } = connection
  return (
    <Entry field="model" label="模型" problem={problem}>
      <span className="ai-model">
        <TextField
          placeholder="自定义模型名，如 qwen-plus"
          aria-invalid={Boolean(problem)}
          spellCheck={false}
          suggestions={models.length > 0 ? models : MODEL_PRESETS.map(({ value }) => value)}
          value={config.model}
          onChange={setModel}
        />
        {isAsking && <Spinner title="正在查看这个服务有哪些模型" />}
        {models.length > 1 && (
          <MenuButton
            className="button"
            data-kind="quiet"
            menu={models.map((name) => (
              <MenuItem
                key={name}
                label={name}
                isCurrent={name === config.model}
                onChoose={() => setModel(name)}
              />
            ))}
          >
            {models.length} 个可选
          </MenuButton>
        )}
      </span>
    </Entry>
  )
}
