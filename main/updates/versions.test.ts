/*
 * Checks the order of versions against a rising list, and the limits of what counts as a version.
 */
import { expect, test } from 'vitest'
import { compareVersions, isNewerVersion, isVersion } from './versions'

test('versions rank as people number them', () => {
  const rising = [
    '1.0.0-alpha',
    '1.0.0-alpha.1',
    '1.0.0-alpha.beta',
    '1.0.0-beta',
    '1.0.0-beta.2',
    '1.0.0-beta.11',
    '1.0.0-rc.1',
    '1.0.0',
    '1.9.0',
    '1.10.0',
    '2.0.0',
  ]
  for (const [index, version] of rising.entries()) {
    // Compares with every older entry, not just the neighbour.
    for (const older of rising.slice(0, index)) {
      expect([version, older, isNewerVersion(version, older), isNewerVersion(older, version)]).toEqual([
        version,
        older,
        true,
        false,
      ])
    }
  }
  // Outer spaces, a leading v and build metadata don't count.
  expect(compareVersions(' v1.2.3+build.7', '1.2.3+5')).toBe(0)
  expect([compareVersions('1.2.3', 'unknown'), isNewerVersion('1.2.3', 'unknown')]).toEqual([null, false])
})

test('what only looks like a version is none', () => {
  // The last text has 6 + 252 = 258 characters, over the limit of 256.
  const texts = [
    'V1.2.3',
    '1.2',
    '01.2.3',
    '1.2.3-01',
    '1.2.3-',
    '9007199254740992.0.0',
    `1.2.3-${'a'.repeat(252)}`,
  ]
  expect([...texts, 123].filter(isVersion)).toEqual([])
  // The greatest safe integer; one more is refused above.
  expect(isVersion('9007199254740991.0.0')).toBe(true)
})
