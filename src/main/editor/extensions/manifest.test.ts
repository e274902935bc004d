/*
 * Writes a manifest and an icon theme into a temporary folder and compares the hasFileIcons that
 * readManifest gives with the expected value, once for a picture and once for a font letter.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { readManifest } from './manifest'

test.each([
  ['pictures', { iconPath: './a.svg' }, true],
  ['letters of a font, which are never drawn', { fontCharacter: '\\E001' }, undefined],
])('an icon theme of %s', async (_, icon, hasFileIcons) => {
  const folder = mkdtempSync(join(tmpdir(), 'extension-'))
  // Registered before the files are written, so the folder goes even if a later step fails.
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const contributes = { iconThemes: [{ id: 'icons', path: './icons.json' }] }
  writeFileSync(join(folder, 'package.json'), JSON.stringify({ name: 'icons', publisher: 'p', contributes }))
  writeFileSync(join(folder, 'icons.json'), JSON.stringify({ iconDefinitions: { a: icon }, file: 'a' }))
  expect((await readManifest(folder))?.extension.hasFileIcons).toBe(hasFileIcons)
})
