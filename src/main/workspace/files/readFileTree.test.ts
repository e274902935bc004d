/*
 * Checks readFileTree against real folders and links in a temporary directory, made afresh before
 * each test and deleted after it.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import type { FileTreeNode } from '../../../shared/hostApi/workspace'
import { readFileTree } from './readFileTree'

let root: string
beforeEach(() => (root = mkdtempSync(join(tmpdir(), 'tree-'))))
afterEach(() => rmSync(root, { recursive: true, force: true }))

it('lists folders first, skips generated folders, and stops at links and at the sixth level', async () => {
  for (const name of [
    'b.txt',
    'A.txt',
    '.env',
    '.quorvel-output/x',
    'node_modules/x',
    'l1/l2/l3/l4/l5/l6/l7/x',
  ]) {
    // The recursive option also keeps this from failing where the parent is the root, which
    // already exists.
    mkdirSync(dirname(join(root, name)), { recursive: true })
    writeFileSync(join(root, name), '')
  }
  // The link leads back to the root, so following it would repeat the tree inside itself.
  symlinkSync(root, join(root, 'loop'))
  const tree = await readFileTree(root)
  expect(tree.map(({ name, type }) => [name, type])).toEqual([
    ['.quorvel-output', 'directory'],
    ['l1', 'directory'],
    ['loop', 'directory'],
    ['A.txt', 'file'],
    ['b.txt', 'file'],
  ])
  expect(tree[2]?.children).toEqual([])
  const names: string[] = []
  // Follows first children down: depth 0 lists l1 and depth 5 lists l6, which is never read
  // itself, so l7 is missing.
  for (let node: FileTreeNode | undefined = tree[1]; node; node = node.children?.[0]) names.push(node.name)
  expect(names).toEqual(['l1', 'l2', 'l3', 'l4', 'l5', 'l6'])
  expect(await readFileTree(join(root, 'missing'))).toEqual([])
})

it('lists at most 500 entries of a folder', async () => {
  for (let index = 0; index < 510; index++) writeFileSync(join(root, `${index}`), '')
  expect(await readFileTree(root)).toHaveLength(500)
})
