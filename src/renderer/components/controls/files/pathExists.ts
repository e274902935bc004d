import { failure } from '../../../../shared/result'

/** Returns whether something exists at the path; undefined if that can't be checked. */
export async function pathExists(path: string): Promise<boolean | undefined> {
  const found = await hostApi.fsBridge.exists(path).catch(failure)
  return 'exists' in found ? found.exists : undefined
}
