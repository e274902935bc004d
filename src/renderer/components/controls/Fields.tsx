/*
 * Form rows and the controls that go in them. FormRow settles on one id, puts it on its label and
 * hands it down through a context, from which the fields take it, so a click on the label reaches
 * the field without the caller passing an id. Since the whole row shares that id, it should hold
 * just one such field. The fields report the plain new value through onChange, not a DOM event.
 */
import { createContext, use, useId, useState, type ComponentProps, type ReactNode } from 'react'
import { Button } from './buttons/Button'
import './fields.css'

/** The id that connects a row's label with its field. */
const FieldId = createContext<string | undefined>(undefined)

interface FormRowProps {
  label: string
  hint?: ReactNode
  /** The id of the field, if it must be found from outside. */
  id?: string
  /** Places the label above the field instead of beside it. */
  isStacked?: boolean
  children: ReactNode
}

export function FormRow({ label, hint, id, isStacked, children }: FormRowProps) {
  // Called even if an id is given, because a hook may not depend on a condition.
  const ownId = useId()
  const fieldId = id ?? ownId
  return (
    <div className="form-row" data-stacked={isStacked || undefined}>
      <label htmlFor={fieldId}>{label}</label>
      <div>
        <FieldId value={fieldId}>{children}</FieldId>
        {hint && <small className="form-hint">{hint}</small>}
      </div>
    </div>
  )
}

type TextProps<Element extends 'input' | 'textarea'> = Omit<ComponentProps<Element>, 'onChange'> & {
  onChange?(text: string): void
}

interface TextFieldProps extends TextProps<'input'> {
  /** Suggestions that the browser shows while the user types. */
  suggestions?: string[]
}

/**
 * The rest is spread last, so a caller's id or className replaces the one set here. onChange is
 * taken out first, or it would replace the handler that unpacks the text.
 */
export function TextField({ suggestions = [], onChange, ...rest }: TextFieldProps) {
  const listId = useId()
  return (
    <>
      <input
        id={use(FieldId)}
        className="field"
        list={suggestions.length > 0 ? listId : undefined}
        onChange={({ target }) => onChange?.(target.value)}
        {...rest}
      />
      {suggestions.length > 0 && (
        <datalist id={listId}>
          {suggestions.map((suggestion) => (
            <option key={suggestion} value={suggestion} />
          ))}
        </datalist>
      )}
    </>
  )
}

/** Moves the cursor to the end of the existing text. */
const goToEnd = (field: HTMLTextAreaElement | null) =>
  field?.setSelectionRange(field.value.length, field.value.length)

/**
 * goToEnd is the same function on every render, so React calls it when the textarea appears and
 * not after each keystroke, which would throw the cursor to the end while the user edits the
 * middle.
 */
export function TextArea({ onChange, ...rest }: TextProps<'textarea'>) {
  return (
    <textarea
      id={use(FieldId)}
      ref={goToEnd}
      className="field"
      onChange={({ target }) => onChange?.(target.value)}
      {...rest}
    />
  )
}

/**
 * The type follows the spread props, so a caller's own can't override it.
 */
export function PasswordField(props: TextProps<'input'>) {
  const [isShown, setShown] = useState(false)
  return (
    <span className="field-password">
      <TextField {...props} type={isShown ? 'text' : 'password'} />
      <Button kind="quiet" onClick={() => setShown(!isShown)}>
        {isShown ? '隐藏' : '显示'}
      </Button>
    </span>
  )
}

interface SelectProps<Id extends string> {
  options: readonly { id: Id; label: string }[]
  value: Id
  /**
   * NoInfer leaves Id to be settled by the options and the value; the handler is only checked
   * against it.
   */
  onChange(id: NoInfer<Id>): void
}

export function Select<Id extends string>({ options, value, onChange }: SelectProps<Id>) {
  return (
    <select
      id={use(FieldId)}
      className="field"
      value={value}
      onChange={({ target }) => onChange(target.value as Id)}
    >
      {options.map(({ id, label }) => (
        <option key={id} value={id}>
          {label}
        </option>
      ))}
    </select>
  )
}

interface SwitchProps {
  isOn: boolean
  /** The accessible name, if there is no visible label. */
  label?: string
  title?: string
  onChange(isOn: boolean): void
}

/**
 * A click only reports the opposite of isOn; the switch moves once the caller passes the new state
 * back.
 */
export function Switch({ isOn, label, title, onChange }: SwitchProps) {
  return (
    <button
      id={use(FieldId)}
      type="button"
      role="switch"
      className="switch"
      title={title}
      aria-label={label}
      aria-checked={isOn}
      onClick={() => onChange(!isOn)}
    />
  )
}
