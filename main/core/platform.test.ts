/*
 * Checks how the key signs of macOS are spelled for other systems, and which words a platform such
 * as FreeBSD gets.
 */
import { expect, test } from 'vitest'
import { pcShortcut } from './bridge/platform-words'
import { osFamily, platformCopy } from './platform'

test.each([
  ['⌘⇧P', 'Ctrl+Shift+P'],
  ['⌥⌫', 'Alt+Backspace'],
  ['⏎', 'Enter'],
  ['⌘F5', 'Ctrl+F5'],
])('%s reads %s outside macOS', (keys, shown) => {
  expect(pcShortcut(keys)).toBe(shown)
  expect(platformCopy('win32').shortcut(keys)).toBe(shown)
  // On macOS the signs come back just as they were given.
  expect(platformCopy('darwin').shortcut(keys)).toBe(keys)
})

test('an unknown platform is spoken of as Linux', () => {
  expect(osFamily('freebsd')).toBe('linux')
  expect(platformCopy('freebsd')).toMatchObject({ thisDevice: 'this computer', keychain: 'system keyring' })
})
