/*
 * Gives `readPlugin` a manifest full of wrong types and checks what is left of it, then searches
 * the result.
 */
import { expect, test } from 'vitest'
import type { PluginSummary } from '../../../shared/hostApi/plugin'
import { matches, readPlugin } from './readPlugin'

test('accepts manifests with values of the wrong type', () => {
  const invalid = {
    ...{ id: 'a', name: null, version: 2, description: 7, author: { name: 'Lin' }, categories: 'x' },
    ...{ contributes: { tools: [null, { name: 'draw' }] }, status: 'installed' },
  }
  const plugin = readPlugin(invalid as unknown as PluginSummary)
  expect(plugin).toMatchObject({
    ...{ name: 'a', version: '2', description: '7', author: 'Lin', categories: [] },
    tools: [{ name: 'draw', description: '' }],
  })
  // "LIN" is found in the author regardless of case; a blank finds nothing, because `matches`
  // doesn't trim the query.
  expect([matches(plugin, 'LIN'), matches(plugin, ' ')]).toEqual([true, false])
})
