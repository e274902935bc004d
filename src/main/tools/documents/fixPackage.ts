import JSZip from 'jszip'

/**
 * Fixes the parts of an office file that its writer leaves invalid, because office programs would offer to repair the
 * file.
 */
export async function fixPackage(
  bytes: Uint8Array,
  fix: (parts: PackageParts) => Promise<void>,
): Promise<Uint8Array> {
  const file = await JSZip.loadAsync(bytes)
  await fix({
    has: (name) => file.file(name) !== null,
    change: async (names, change) => {
      for (const part of file.file(names)) file.file(part.name, change(await part.async('string')))
    },
  })
  return file.generateAsync({ type: 'uint8array', compression: 'DEFLATE' })
}

export interface PackageParts {
  has(name: string): boolean
  /** Changes the XML of all parts whose names match. */
  change(names: RegExp, change: (xml: string) => string): Promise<void>
}
