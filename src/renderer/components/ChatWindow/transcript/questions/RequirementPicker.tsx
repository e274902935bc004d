/*
 * Draws a list of requirements that the user can tick, replace, extend or restore, and hands the
 * result to the parent. The whole state is one pick object, including the unsent draft and the
 * open editor. The rows get it together with its setter, and each change builds a new pick from
 * the rendered one, mostly through the functions of requirementPick. Nothing reaches the agent
 * until one of the two buttons at the bottom is pressed.
 */
import type { RequirementChoice } from '../../../../../shared/agent/decisionAnswer'
import type { PromptRequirementItem } from '../../../../../shared/agent/events'
import { Button, IconButton } from '../../../controls/buttons/Button'
import { TextArea } from '../../../controls/Fields'
import { useKeptState } from '../parts/useKeptState'
import {
  beginPick,
  choiceOf,
  finished,
  isAllSelected,
  withAdded,
  withAllToggled,
  withEditSaved,
  withOriginal,
  withoutAdded,
  withToggled,
  type RequirementPick,
} from './requirementPick'
import './requirementPicker.css'

/**
 * onRegenerate carries no pick, so asking for other requirements doesn't pass on what was ticked
 * or written.
 */
interface RequirementPickerProps {
  promptId: string
  items: PromptRequirementItem[]
  onChoose(choice: RequirementChoice): void
  onRegenerate(): void
}

/** Lets the user select, edit and add requirements before the agent starts to work. */
export function RequirementPicker({ promptId, items, onChoose, onRegenerate }: RequirementPickerProps) {
  // The state is kept under the promptId, and beginPick supplies its first value from the offered
  // items.
  const [pick, setPick] = useKeptState(promptId, beginPick(items))
  const { added, draft, isAuto } = pick
  // The main button takes its count, its disabled state and its answer from this finished pick, so
  // the three agree. With 3 offered items, 1 added and 2 selected it shows 2/4.
  const chosen = finished(pick)
  return (
    <div className="requirement-picker">
      <Tick
        isOn={isAllSelected(pick, items)}
        label="全选（按顺序执行全部）"
        onChange={() => setPick(withAllToggled(pick, items))}
      />
      <ul>
        {items.map((item) => (
          <Offered key={item.id} item={item} pick={pick} setPick={setPick} />
        ))}
        {added.map((item) => (
          <Added key={item.id} item={item} pick={pick} setPick={setPick} />
        ))}
      </ul>
      <div className="requirement-add">
        <TextArea
          rows={2}
          value={draft}
          aria-label="补充新需求"
          placeholder="补充新需求：例如“增加暗黑模式切换”“支持多语言”……（可多条，换行分隔）"
          onChange={(draft) => setPick({ ...pick, draft })}
        />
        <Button icon="Plus" disabled={!draft.trim()} onClick={() => setPick(withAdded(pick))}>
          补充需求
        </Button>
      </div>
      <Tick
        isOn={isAuto}
        label="以后都自动执行（不再询问，按全部需求顺序执行）"
        onChange={() => setPick({ ...pick, isAuto: !isAuto })}
      />
      <div className="card-buttons">
        <Button
          icon="RefreshCw"
          title="让产品经理针对原目标重新拆解一批不同的需求"
          onClick={() => onRegenerate()}
        >
          换一批需求
        </Button>
        <Button
          kind="primary"
          disabled={chosen.selected.length === 0}
          onClick={() => onChoose(choiceOf(chosen, items))}
        >
          执行所选需求（{chosen.selected.length}/{items.length + chosen.added.length}）
        </Button>
      </div>
    </div>
  )
}

/**
 * Shared by offered and added rows. A row holds no state of its own, so it must pass a complete
 * pick to setPick, not just the changed part.
 */
interface RowProps<Item> {
  item: Item
  pick: RequirementPick
  setPick(pick: RequirementPick): void
}

function Offered({ item, pick, setPick }: RowProps<PromptRequirementItem>) {
  const { id, label, tags = [], sub, desc, acc } = item
  // Undefined means that the original still applies. The checks below compare with undefined
  // instead of testing for truth, so they depend on the presence of a replacement and not on its
  // text.
  const replacement = pick.replaced[id]
  // React would write false as data-changed="false", and a style for the bare attribute would
  // still match. Undefined leaves the attribute out. A replaced row hides the original details and
  // offers restoring in place of the pencil. Its editor starts from label and description on
  // separate lines, without an empty line if the description is missing.
  return (
    <li data-changed={replacement !== undefined || undefined}>
      <Tick
        isOn={pick.selected.includes(id)}
        label={
          <>
            <code>{id}</code>
            <strong>{replacement ?? label}</strong>
            {replacement !== undefined && <em>已替换</em>}
            {tags.map((tag) => (
              <small key={tag}>{tag}</small>
            ))}
          </>
        }
        onChange={() => setPick(withToggled(pick, id))}
      />
      {replacement === undefined ? (
        <IconButton
          icon="Pencil"
          size={14}
          label="更换该需求"
          onClick={() => setPick({ ...pick, edit: { id } })}
        />
      ) : (
        <IconButton
          icon="RotateCcw"
          size={14}
          label="恢复原需求"
          onClick={() => setPick(withOriginal(pick, id))}
        />
      )}
      {replacement === undefined && (
        <div className="requirement-details">
          {sub && <p>{sub}</p>}
          {desc && <p>{desc}</p>}
          {acc && <p>验收：{acc}</p>}
        </div>
      )}
      <Editor
        id={id}
        text={[label, desc].filter(Boolean).join('\n')}
        pick={pick}
        setPick={setPick}
        saveLabel="保存替换"
        placeholder="输入该需求的新描述（将替换原需求执行）"
      />
    </li>
  )
}

/**
 * An added requirement has no original to return to, so it is edited in place or deleted, and it
 * is marked as changed from the start.
 */
function Added({ item: { id, text }, pick, setPick }: RowProps<{ id: string; text: string }>) {
  return (
    <li data-changed>
      <Tick
        isOn={pick.selected.includes(id)}
        label={
          <>
            <code>{id}</code>
            <strong>{text}</strong>
            <em>补充</em>
          </>
        }
        onChange={() => setPick(withToggled(pick, id))}
      />
      <IconButton
        icon="Pencil"
        size={14}
        label="修改该补充需求"
        onClick={() => setPick({ ...pick, edit: { id } })}
      />
      <IconButton
        icon="Trash2"
        size={14}
        label="删除该补充需求"
        onClick={() => setPick(withoutAdded(pick, id))}
      />
      <Editor id={id} text={text} pick={pick} setPick={setPick} saveLabel="保存" />
    </li>
  )
}

/**
 * The text is what the editor shows until the user types. What is typed goes into the pick.
 */
interface EditorProps {
  id: string
  text: string
  pick: RequirementPick
  setPick(pick: RequirementPick): void
  saveLabel: string
  placeholder?: string
}

/** A text field below the requirement that is being edited. */
function Editor({ id, text, pick, setPick, saveLabel, placeholder }: EditorProps) {
  // The pick holds a single edit, so at most one requirement is being edited, and opening another
  // one drops the unsaved text of the first.
  if (pick.edit?.id !== id) return null
  // The pencil sets an edit without a text, so the field first shows the given one. After that an
  // emptied field stays empty, because ?? doesn't replace an empty string. Cancelling removes the
  // edit and leaves the requirement unchanged.
  return (
    <div className="requirement-editor">
      <TextArea
        rows={3}
        autoFocus
        aria-label="需求描述"
        value={pick.edit.text ?? text}
        placeholder={placeholder}
        onChange={(text) => setPick({ ...pick, edit: { id, text } })}
      />
      <div className="card-buttons">
        <Button onClick={() => setPick({ ...pick, edit: undefined })}>取消</Button>
        <Button onClick={() => setPick(withEditSaved(pick))}>{saveLabel}</Button>
      </div>
    </div>
  )
}

/**
 * The label encloses the checkbox, so a click on the text toggles it too. The state comes from
 * outside, and the box changes only when the parent passes a new isOn.
 */
function Tick({ isOn, label, onChange }: { isOn: boolean; label: React.ReactNode; onChange(): void }) {
  return (
    <label className="requirement-tick">
      <input type="checkbox" checked={isOn} onChange={onChange} />
      <span>{label}</span>
    </label>
  )
}
