import { expect, test } from 'vitest'
import { isUntouched } from './task-end'

test.each([
  [['.vask/specs/SPEC.md', 'mine.js'], true],
  [['pay.js'], false],
  // A commit leaves it out, unless it was in one before.
  [['.env'], true],
  [['shared/.env'], false],
])('whether a task has something to show with %j', async (files, untouched) => {
  const was = async (path: string) => (path === 'shared/.env' ? 'PORT=1' : null)
  expect(await isUntouched({ changedFiles: async () => files, contentAt: was }, 'abc', ['mine.js'])).toBe(
    untouched,
  )
})
