import { fileProblem } from './fileProblem'

/** The result of most bridge operations: data, or a Chinese error message. */
export type OperationResult<Data = void> = Success<Data> | Failure
type Success<Data> = [Data] extends [void] ? { success: true } : { success: true; data: Data }
export interface Failure {
  success: false
  error: string
}
/** Like `OperationResult`, but with the data's fields directly beside `success`. */
export type ResultWith<Fields = unknown> = ({ success: true } & Fields) | Failure

export type Unsubscribe = () => void
export type Subscribe<Values extends unknown[]> = (listener: (...values: Values) => void) => Unsubscribe

/** Returns the error's message, or any other thrown value as text. */
export function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error)
}

/** Returns the innermost cause of an error: a failed request itself only says "fetch failed". */
export function causeOf(error: unknown): unknown {
  const hasCause = error instanceof Error && error.cause instanceof Error && error.cause.message !== ''
  return hasCause ? causeOf(error.cause) : error
}

export function failure(error: unknown, fallback = '操作失败'): Failure {
  const text =
    error instanceof Error ? (fileProblem(error) ?? error.message) : typeof error === 'string' ? error : ''
  return { success: false, error: text || fallback }
}

/** Runs an action. Returns its fields with `success`, or the reason of the failure. */
export async function resultWith<Fields extends object>(
  action: () => Promise<Fields>,
): Promise<ResultWith<Fields>> {
  try {
    return { success: true, ...(await action()) }
  } catch (error) {
    return failure(error)
  }
}

/** Runs an action. Returns only whether it succeeded, or the reason of the failure. */
export const operationResult = (action: () => unknown): Promise<OperationResult> =>
  resultWith(async () => {
    await action()
    return {}
  })
