/*
 * Commits links of several kinds and expects back only those that end outside the checkout or in
 * its git folder, whether or not their target exists.
 */
import { mkdirSync, symlinkSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { gitProject } from '../for-tests'
import { linksOut } from './links-out'

test('names the committed links that lead out of the checkout, and leaves what was installed there alone', async () => {
  const { path, write, git, folder } = gitProject()
  const env = process.env as Record<string, string>
  const link = (place: string, target: string) => {
    mkdirSync(dirname(join(path, place)), { recursive: true })
    symlinkSync(target, join(path, place))
  }

  write('docs/plan.md', 'the plan')
  expect(await linksOut(path, env)).toEqual([])

  link('within', 'docs/plan.md')
  link('broken', 'docs/none')
  link('été/home', '../..')
  link('not yet', '../new/keys')
  // It leads out only by way of the link before it, so each hop has to be followed.
  link('chain', 'not yet')
  link('config', '.git/config')

  git('add', '--all')
  // This link comes after "git add", so it isn't in the index and isn't named.
  link('node_modules/store', folder)
  expect((await linksOut(path, env)).sort()).toEqual(['chain', 'config', 'not yet', 'été/home'])
  expect(await linksOut(folder, env)).toEqual([])
})
