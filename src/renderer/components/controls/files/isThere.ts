/** Whether something lies at the path; undefined when nobody can tell. */
export async function isThere(path: string): Promise<boolean | undefined> {
  const found = await hostApi.fsBridge.exists(path)
  return 'exists' in found ? found.exists : undefined
}
