/*
 * Checks how addresses are turned into a site's name, initial and icon address.
 */
import { expect, it } from 'vitest'
import { displayDomain, domainInitial, faviconUrl } from './sites'

it('a site is named by its host', () => {
  expect(displayDomain('https://www.example.com/a?b')).toBe('example.com')
  expect(displayDomain('example')).toBe('example')
  expect([domainInitial('www.example.com'), domainInitial('www.')]).toEqual(['E', '?'])
})

// Empty hosts, names without a dot, .local names and IP addresses must give no icon address.
it.each([
  ['example.com', 'https://example.com/favicon.ico'],
  ...['', 'localhost', 'printer', 'nas.local', '192.168.0.1', '[::1]', '2130706433'].map((host) => [
    host,
    '',
  ]),
])('the icon of "%s" lies at "%s"', (host, address) => expect(faviconUrl(host)).toBe(address))
