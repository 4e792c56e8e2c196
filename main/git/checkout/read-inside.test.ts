import { execFileSync } from 'node:child_process'
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { lstat } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { gitProject } from '../for-tests'
import { readInside } from './read-inside'

vi.mock('node:fs/promises', async original => {
  const fs = await original<typeof import('node:fs/promises')>()
  return { ...fs, lstat: vi.fn(fs.lstat) }
})

test('reads what is in the checkout, and nothing that its links or paths lead to elsewhere', async () => {
  const own = gitProject()
  const outside = join(dirname(own.path), 'outside')
  mkdirSync(outside)
  writeFileSync(join(outside, 'key'), 'private')
  own.write('docs/plan.md', 'the plan')
  own.write('.env.local', 'KEY=1')

  const links = {
    'within.md': 'docs/plan.md',
    'more-docs': 'docs',
    'key.md': '../outside/key',
    'absolute.md': join(outside, 'key'),
    'twice.md': 'key.md',
    'docs/folder': '../../outside',
    'config.md': '.git/config',
    'env.md': '.env.local',
  }
  for (const [path, target] of Object.entries(links)) symlinkSync(target, join(own.path, path))

  const { path } = own
  execFileSync('mkfifo', [join(path, 'pipe')])

  for (const file of ['docs/plan.md', 'within.md', 'more-docs/plan.md', './docs/../within.md']) {
    expect(await readInside(path, file), file).toBe('the plan')
  }

  const outsideOrNoFile = [
    'key.md',
    'absolute.md',
    'twice.md',
    'docs/folder/key',
    '../outside/key',
    'config.md',
    'env.md',
    '.git/config',
    'pipe',
    'docs',
    'missing',
    '',
  ]
  for (const file of outsideOrNoFile) {
    expect(await readInside(path, file), file).toBe(null)
  }
  expect(await readInside(path, '.env.local')).toBe('KEY=1')

  // The user may keep their checkouts behind a link.
  symlinkSync(path, join(outside, 'checkout'))
  expect(await readInside(join(outside, 'checkout'), 'docs/plan.md')).toBe('the plan')
})

test('a disk whose number is told in two lengths, as on Windows, is one disk', async () => {
  const own = gitProject()
  own.write('docs/plan.md', 'the plan')
  const { lstat: real } = await vi.importActual<typeof import('node:fs/promises')>('node:fs/promises')
  /** The next file that is looked at seems to be on another disk. */
  const changeDisk = (change: (disk: bigint) => bigint) =>
    vi.mocked(lstat).mockImplementationOnce(async path => {
      const found = await real(path, { bigint: true })
      return Object.assign(found, { dev: change(found.dev) }) as never
    })

  // Only what lies above the lower 32 bits is different.
  changeDisk(disk => disk + (0x5a3cn << 32n))
  expect(await readInside(own.path, 'docs/plan.md')).toBe('the plan')

  changeDisk(disk => disk + 1n)
  expect(await readInside(own.path, 'docs/plan.md')).toBe(null)
})
