/*
 * Fills folders of a test repository with files, then checks which of them ignoreMasses adds to
 * the .gitignore and announces.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { hold } from '../../../git'
import { gitProject } from '../../../git/for-tests'
import { ignoreMasses } from './ignored'

test('what a tool has installed or built by the thousand gets into no commit, and is told', async () => {
  const shop = gitProject()
  shop.commit('.gitignore', '*.log')
  shop.commit('kept/target/a.js', 'The repository has this one.\n')
  const fill = (folder: string, files: number) => {
    mkdirSync(join(shop.path, folder), { recursive: true })
    for (let at = 0; at < files; at++) writeFileSync(join(shop.path, folder, `${at}.js`), '')
  }
  // Published from the repository.
  shop.commit('site/.gitignore', '!dist/')
  // Only the first is expected to be ignored: kept/target has a committed file, and
  // site/.gitignore takes dist back in.
  const folders = ['web [a]/node_modules/x/dist', 'kept/target', 'src/pages', 'site/dist']
  for (const folder of folders) fill(folder, 1000)
  fill('build', 3)
  const said: string[] = []
  const say = (text: string) => {
    said.push(text)
  }
  await hold(shop.stage(7), {}, async tree => {
    // Each folder has changed files by now, so exceptFor spares them all.
    await ignoreMasses(tree, { say, exceptFor: await tree.changedFiles() })
    expect(said).toEqual([])
    await ignoreMasses(tree, { say })
    await ignoreMasses(tree, { say })
  })
  expect(said).toEqual([expect.stringContaining('web [a]/node_modules/ has 1,000 new files')])
  // The old text had no line end, so one comes before the title. Unescaped, git would read [a] as
  // a pattern.
  expect(shop.read('.gitignore')).toBe('*.log\n# Installed or built\n/web \\[a\\]/node_modules/\n')
  expect(shop.status()).not.toContain('node_modules')
})
