export type Variables = Record<string, unknown>

/** Without a prototype: a workflow may name its variables as it likes. */
export const variablesOf = (...sources: (Variables | undefined)[]): Variables =>
  Object.assign(Object.create(null) as Variables, ...sources)

/** Puts in the variables that a template names, as in "${user.name}". Unknown ones stay as they are written. */
export function interpolate(template: unknown, variables: Variables): string {
  if (typeof template !== 'string') throw new TypeError(`模板应是一段文字: ${textOf(template)}`)
  return template.replace(/\$\{([^}]+)\}/g, (written, path: string) => {
    const value = valueAt(path, variables)
    return value === undefined ? written : textOf(value)
  })
}

/** The same for all texts in a value. A text that is nothing but one variable becomes its value, whatever that is. */
export function fillIn(value: unknown, variables: Variables): unknown {
  if (typeof value === 'string') {
    const [, path] = /^\$\{([^}]+)\}$/.exec(value) ?? []
    const whole = path === undefined ? undefined : valueAt(path, variables)
    return whole === undefined ? interpolate(value, variables) : whole
  }
  if (Array.isArray(value)) return value.map((item) => fillIn(item, variables))
  if (typeof value !== 'object' || value === null) return value
  return Object.fromEntries(Object.entries(value).map(([name, item]) => [name, fillIn(item, variables)]))
}

const valueAt = (path: string, variables: Variables) => path.trim().split('.').reduce(ownValue, variables)

const ownValue = (value: unknown, name: string): unknown =>
  typeof value === 'object' && value !== null && Object.hasOwn(value, name)
    ? (value as Variables)[name]
    : undefined

export const textOf = (value: unknown): string =>
  typeof value === 'object' && value !== null ? JSON.stringify(value) : String(value)
