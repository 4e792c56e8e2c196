/*
 * Checks that a file read gets through while password hashes still queue for their two places.
 */
import { readFile } from 'node:fs/promises'
import { expect, test } from 'vitest'
import { hashPassword } from './passwords'

test('many sign-ins at once don’t keep the server from its other work', async () => {
  let done = 0
  const hashes = Array.from({ length: 30 }, () => hashPassword('correct horse', 2 ** 13).then(() => done++))
  await readFile(import.meta.filename)
  // Without that limit, the read would wait in Node's thread pool behind nearly all 30 hashes.
  expect(done).toBeLessThan(15)
  await Promise.all(hashes)
})
