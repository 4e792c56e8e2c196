/*
 * Builds a Git project with edited, deleted, new and ignored files, then checks that the copy from
 * asMerged holds just the product's part of them and is gone once the work has ended.
 */
import { readdirSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { answerForFiles, enterStage, hold } from '../../../git'
import { gitProject } from '../../../git/for-tests'
import { asMerged } from './as-merged'

test('a build gets all that an approval would merge, and nothing that only this computer has', async () => {
  const shop = gitProject()
  shop.commit('.gitignore', 'node_modules\n')
  shop.commit('src/old.ts', 'old\n')
  shop.git('push', '--quiet')
  const target = shop.stage(7)
  await enterStage(target)
  shop.write('node_modules/pay/index.js', '')
  shop.write('.env', 'KEY=1\n')
  shop.write('src/new/pay.ts', 'pay()\n')
  shop.write('src/new/notes.ts', 'Mine\n')
  shop.write('README.md', 'Mine\n')
  rmSync(join(shop.path, 'src/old.ts'))
  // Of their new files, only those that the user has picked belong to the product.
  await answerForFiles(target.checkout, { 'src/new/pay.ts': true })
  // Kept outside the callback, since the folder is looked up again after asMerged has returned.
  let copy = ''
  const seen = await hold(target, {}, tree =>
    asMerged(target, { env: process.env }, tree, async folder => {
      copy = folder
      const names = readdirSync(folder, { recursive: true, encoding: 'utf8' }).sort()
      return { names, readme: readFileSync(join(folder, 'README.md'), 'utf8') }
    }),
  )
  // src/old.ts is committed but deleted in the checkout: asMerged removes it from the copy, then
  // finds no file to put back. .env and notes.ts are new but weren't picked, and node_modules is
  // ignored.
  expect(seen.names).toEqual(['.git', '.gitignore', 'README.md', 'src', 'src/new', 'src/new/pay.ts'])
  expect(seen.readme).toBe('Mine\n')
  expect(() => readdirSync(copy)).toThrow()
})
