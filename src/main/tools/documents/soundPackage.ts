import JSZip from 'jszip'

/** Mends the parts of an office file that its writer leaves in a form that office programs may want to repair. */
export async function soundPackage(
  bytes: Uint8Array,
  mend: (parts: PackageParts) => Promise<void>,
): Promise<Uint8Array> {
  const file = await JSZip.loadAsync(bytes)
  await mend({
    has: (name) => file.file(name) !== null,
    change: async (names, change) => {
      for (const part of file.file(names)) file.file(part.name, change(await part.async('string')))
    },
  })
  return file.generateAsync({ type: 'uint8array', compression: 'DEFLATE' })
}

export interface PackageParts {
  has(name: string): boolean
  /** Changes the XML of all parts whose names fit. */
  change(names: RegExp, change: (xml: string) => string): Promise<void>
}
