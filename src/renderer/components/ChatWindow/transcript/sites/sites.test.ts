/*
 * Checks the displayed name and the initial, including a domain that is empty without its www
 * prefix.
 */
import { expect, it } from 'vitest'
import { displayDomain, domainInitial } from './sites'

it('names a site by its host', () => {
  expect(displayDomain('https://www.example.com/a?b')).toBe('example.com')
  expect(displayDomain('example')).toBe('example')
  expect([domainInitial('www.example.com'), domainInitial('www.')]).toEqual(['E', '?'])
})
