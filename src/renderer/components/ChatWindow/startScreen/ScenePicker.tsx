/*
 * Narrows the choice in three rows: a scene, one of its categories, and a template whose text goes
 * to the composer through `replaceTyped`. Only the scene's id and the category's label are state.
 * The lists are derived from them on each render, so a row stays empty until the one above it has
 * a choice.
 */
import { useState } from 'react'
import { Icon } from '../../../theme/Icon'
import { replaceTyped } from '../composer/replaceTyped'
import { SCENE_TEMPLATES, type SceneId } from './sceneTemplates'
import './scenes.css'

const SCENES: { id: SceneId; label: string }[] = [
  { id: 'dev', label: '代码开发' },
  { id: 'office', label: '日常办公' },
]

/** Offers templates for tasks, which the user completes in the composer. */
export function ScenePicker() {
  const [scene, setScene] = useState<SceneId>()
  const [chosen, setChosen] = useState<string>()
  const categories = scene ? SCENE_TEMPLATES[scene] : []
  const category = categories.find(({ label }) => label === chosen)
  return (
    <div className="scenes">
      <p>
        开始
        {SCENES.map(({ id, label }) => (
          <button
            key={id}
            type="button"
            aria-pressed={id === scene}
            onClick={() => {
              // Pressing the selected scene again clears it, which also empties both rows below.
              setScene(id === scene ? undefined : id)
              // Without this reset, a category chosen under `office` would be open again after a
              // detour through `dev`.
              setChosen(undefined)
            }}
          >
            {label}
          </button>
        ))}
        任务
      </p>
      <div className="scene-chips">
        {categories.map(({ icon, label }) => (
          <button
            key={label}
            type="button"
            aria-pressed={label === chosen}
            onClick={() => setChosen(label === chosen ? undefined : label)}
          >
            <Icon name={icon} size={14} /> {label}
          </button>
        ))}
      </div>
      <div className="scene-chips" data-quiet>
        {category?.templates.map(({ icon, text }) => (
          <button key={text} type="button" onClick={() => replaceTyped(text)}>
            <Icon name={icon} size={14} /> {text}
          </button>
        ))}
      </div>
    </div>
  )
}
