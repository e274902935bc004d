import JSZip from 'jszip'

/** Whether the bytes are a whole package, as all office files of today are. */
export async function opens(bytes: Uint8Array): Promise<boolean> {
  const file = await JSZip.loadAsync(bytes).catch(() => undefined)
  return Object.keys(file?.files ?? {}).length > 0
}
