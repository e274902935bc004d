/** A range of operands, as in `Array.slice`. */
export type Operands = [from: number, to?: number]

/** How a program uses the files in its arguments. */
export interface FileRule {
  writes?: Operands
  deletes?: Operands
  changes?: Operands
  /** Options whose value is the output file or folder. If one is given, `writes` doesn't apply. */
  into?: string
  /** Other options that take a value. */
  valued?: string
  /** The operands are only read unless one of these options is given. */
  only?: string
  /** Nothing is changed if one of these options is given. */
  not?: string
  /** The first operand is a script unless one of these options is given. */
  script?: string
}

/** For programs that change none of the files in their arguments, or whose arguments aren't files. */
export const noFiles: FileRule = {}
