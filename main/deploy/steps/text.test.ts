/*
 * Checks that `tail` drops Docker's help hint and blank lines before it counts, and how `sizeText`
 * rounds and where it changes from MB to GB.
 */
import { expect, test } from 'vitest'
import { sizeText, tail } from './text'

test('the reason is told, not what Docker says behind each', () => {
  const why = 'docker: Error response from daemon: No such image: shop:v1'
  expect(tail(`Starting\n${why}.\nSee 'docker run --help'.\n`, 1)).toBe(`${why}.`)
  expect(tail(`${why}\n\nRun 'docker run --help' for more information\n`, 1)).toBe(why)
})

test.each([
  [0, '1 MB'],
  [12_400_000, '12 MB'],
  [999_999_999, '1000 MB'],
  [1e9, '1.0 GB'],
])('%d bytes of an image are %s', (bytes, size) => expect(sizeText(bytes)).toBe(size))
