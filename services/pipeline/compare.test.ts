import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { ensureBuild } from '../../scripts/prepare.mjs'
import { compare } from './compare'
import { compareApart, setCompareWorker } from './compare-apart'

test('the built server compares in a thread', async () => {
  setCompareWorker(join(ensureBuild(), 'main'))
  onTestFinished(() => setCompareWorker(null))
  const texts = ['a.pen', '{\n}\n'.repeat(1000), '{\n"id": 1\n}\n'] as const
  expect(await compareApart(...texts)).toBe(compare(...texts))
  setCompareWorker('/nowhere')
  await expect(compareApart(...texts)).rejects.toThrow('compare-worker.js')
})
