export type Variables = Record<string, unknown>

/** Merges variables into an object without a prototype, because their names can be any text. */
export const variablesOf = (...sources: (Variables | undefined)[]): Variables =>
  Object.assign(Object.create(null) as Variables, ...sources)

/** Inserts variables into a template such as "${user.name}". Unknown names stay unchanged. */
export function interpolate(template: unknown, variables: Variables): string {
  if (typeof template !== 'string') throw new TypeError(`模板应是一段文字: ${textOf(template)}`)
  return template.replace(/\$\{([^}]+)\}/g, (written, path: string) => {
    const value = valueAt(path, variables)
    return value === undefined ? written : textOf(value)
  })
}

/**
 * Inserts variables into all texts in a value. A text that consists of a single variable is replaced by its value,
 * which can have any type.
 */
export function interpolateAll(value: unknown, variables: Variables): unknown {
  if (typeof value === 'string') {
    const [, path] = /^\$\{([^}]+)\}$/.exec(value) ?? []
    const whole = path === undefined ? undefined : valueAt(path, variables)
    return whole === undefined ? interpolate(value, variables) : whole
  }
  if (Array.isArray(value)) return value.map((item) => interpolateAll(item, variables))
  if (typeof value !== 'object' || value === null) return value
  return Object.fromEntries(
    Object.entries(value).map(([name, item]) => [name, interpolateAll(item, variables)]),
  )
}

const valueAt = (path: string, variables: Variables) => path.trim().split('.').reduce(ownValue, variables)

const ownValue = (value: unknown, name: string): unknown =>
  typeof value === 'object' && value !== null && Object.hasOwn(value, name)
    ? (value as Variables)[name]
    : undefined

export const textOf = (value: unknown): string =>
  typeof value === 'object' && value !== null ? JSON.stringify(value) : String(value)
