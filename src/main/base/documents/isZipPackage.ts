import JSZip from 'jszip'

/** Whether the bytes are a complete zip package, as all modern office files are. */
export async function isZipPackage(bytes: Uint8Array): Promise<boolean> {
  const file = await JSZip.loadAsync(bytes).catch(() => undefined)
  return Object.keys(file?.files ?? {}).length > 0
}
