import { expect, test } from 'vitest'
import { tail } from './text'

test('the reason is told, not what Docker says behind each', () => {
  const why = 'docker: Error response from daemon: No such image: shop:v1'
  expect(tail(`Starting\n${why}.\nSee 'docker run --help'.\n`, 1)).toBe(`${why}.`)
  expect(tail(`${why}\n\nRun 'docker run --help' for more information\n`, 1)).toBe(why)
})
