// The test makes a small disk, which only root can.

import { execFileSync } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { testContext, testProduct } from '../for-tests'
import { unitTests } from '../kinds/unit-tests'
import { withFullDisk } from './full-disk'

test('a full disk is no fault of the product, but what fails for another reason is', async context => {
  const root = testProduct({
    'package.json': { name: 'shop', scripts: { test: 'node --test' } },
    'pay.test.js': `require('node:test').test('pays', () => { throw new Error('ENOSPC: too many files are watched') })`,
  })
  // The thrown error puts ENOSPC into the printed lines both times, so only the free space that
  // `withFullDisk` measures can make the two calls differ.
  const checked = async () => {
    const scene = await testContext(root)
    return withFullDisk(await unitTests.run(scene.context), root, scene.lines)
  }
  expect(await checked()).toMatchObject({ findings: [{ title: 'pays failed' }] })

  const disk = mkdtempSync(join(tmpdir(), 'disk-'))
  onTestFinished(() => rmSync(disk, { recursive: true, force: true }))
  try {
    // At most 8192 bytes can be free here, far below the 16 MiB (16,777,216 bytes) under which a
    // disk counts as full.
    execFileSync('mount', ['-t', 'tmpfs', '-o', 'size=8k', 'tmpfs', disk], { stdio: 'ignore' })
  } catch {
    return context.skip()
  }
  // Registered only once the mount has succeeded. Vitest runs these hooks in reverse order, so the
  // unmount comes before the folder's removal.
  onTestFinished(() => void execFileSync('umount', ['--lazy', disk]))
  // `tmpdir()` reads this variable at each call, so the small disk is measured although `root`
  // lies elsewhere.
  vi.stubEnv('TMPDIR', disk)
  onTestFinished(() => void vi.unstubAllEnvs())
  expect(await checked()).toMatchObject({ hasLooked: false, findings: [{ rule: 'plovin.setup.disk' }] })
})
