/*
 * Checks how typed text becomes an address, from blank input to local servers and file paths.
 */
import { expect, test } from 'vitest'
import { addressOf } from './addressOf'

// `localhost.example.com` guards the end of the host pattern: a name that merely begins with
// `localhost` is on the web and gets `https`.
test.each([
  ['  ', ''],
  ['example.com/a b', 'https://example.com/a b'],
  ['HTTP://Example.com', 'HTTP://Example.com'],
  ['localhost:5173/app', 'http://localhost:5173/app'],
  ['shop.localhost', 'http://shop.localhost'],
  ['127.0.0.1:8080', 'http://127.0.0.1:8080'],
  ['[::1]:3000', 'http://[::1]:3000'],
  ['localhost.example.com', 'https://localhost.example.com'],
  ['/home/me/商店/index.html', '/home/me/商店/index.html'],
  ['C:\\shop\\index.htm', 'C:\\shop\\index.htm'],
])('completes %j to %j', (typed, address) => expect(addressOf(typed)).toBe(address))
