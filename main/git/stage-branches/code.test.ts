// The state of the code, with real git: what changes it, what doesn't, and what an approval commits.

import { rmSync, utimesSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { hold } from '../checkout/hold'
import { gitProject } from '../for-tests'
import { checkCode, commitCode, currentCode } from './code'
import { commitFiles, commitStage } from './commit'
import { enterStage } from './enter'
import { mergeStage } from './merge'
import { noteOf } from './notes'
import type { StageTarget } from './records'

const wording = { subject: 'fix: a thing' }

const nameOfCode = async (target: StageTarget) => (await currentCode(target)).code

/** The testing stage's branch is checked out, with a file that a check stamps and one that the user hasn't committed. */
async function testProduct() {
  const shop = gitProject()
  shop.commit('src/version.ts', 'v0\n')
  shop.git('push', '--quiet')
  const target = shop.stage(7)
  await enterStage(target)
  shop.make('src/new/pay.ts', 'pay()\n')
  // `checkCode` needs the folder to itself, so it runs inside `hold`.
  const check = (...files: string[]) =>
    hold(target, {}, () =>
      checkCode(target, async () => {
        // Random content makes a repeated check change the file again. `checkCode` compares the
        // folder before and after, so a fixed text would drop out of `wrote` the second time.
        for (const file of files) shop.write(file, `written ${Math.random()}\n`)
      }),
    )
  return { shop, target, check }
}

test('what a check writes, a document and a key are no part of the code, and everything else is', async () => {
  const { shop, target, check } = await testProduct()
  const code = await nameOfCode(target)
  expect((await currentCode(target)).pending).toEqual(['src/new/pay.ts'])

  const staged = shop.git('diff', '--cached', '--name-only')
  const { wrote } = await check(
    'src/version.ts',
    'coverage/lib/a.html',
    'src/new/pay.snap',
    '.vask/testing/x.md',
  )
  // Nothing was below coverage before, so coverage/lib/a.html folds to the topmost new folder.
  // src/new already had pay.ts, so pay.snap keeps its own path. What lies in .vask/testing is a
  // result and isn't reported.
  expect(wrote).toEqual(['coverage', 'src/new/pay.snap', 'src/version.ts'])
  // The second attempt of a check judges the same code, also where it finds what the first has left.
  expect(await check('src/version.ts', 'coverage/lib/b.html')).toMatchObject({ code })

  await commitFiles(target, wording, [{ path: '.vask/testing/Build-result.md', content: 'fine\n' }])
  shop.make('.vask/specs/SPEC.md', 'edited\n')
  shop.write('.env.local', 'KEY=1\n')

  expect(await nameOfCode(target)).toBe(code)
  expect(shop.git('diff', '--cached', '--name-only')).toBe(staged)

  const states = [code]
  const changes = [
    () => shop.write('README.md', 'Mine\n'),
    () => rmSync(join(shop.path, 'src/new/pay.ts')),
    // What a fix commits is the product's, whoever had written there before.
    () => {
      // The path is still on the list of what checks wrote. Once v1 is committed that no longer
      // matters: the folder and the last commit both have v1, so the digest changes either way.
      shop.make('src/version.ts', 'v1\n')
      return commitStage(target, wording, { paths: ['src/version.ts'] })
    },
  ]
  for (const change of changes) {
    await change()
    states.push(await nameOfCode(target))
  }
  // The first digest and one for each of three changes. A change that went unnoticed would repeat
  // a digest and make the set smaller.
  expect(new Set(states).size).toBe(4)
})

test('a commit of what was there already changes nothing, nor does another branch in the folder', async () => {
  const { shop, target } = await testProduct()
  const code = await nameOfCode(target)
  // The digest covers paths and contents, not commits, so pay.ts counts the same before and after
  // it is committed.
  await commitStage(target, wording)
  expect(await nameOfCode(target)).toBe(code)
  // With another branch checked out, `readCode` takes only the last commit of the stage's branch.
  // The edit of README.md below therefore can't count.
  shop.git('switch', '--quiet', 'main')
  shop.write('README.md', 'Mine\n')
  expect(await nameOfCode(target)).toBe(code)
})

test('an edit right after the checkout is seen, though the file is as long and as old as before', async () => {
  const { shop, target } = await testProduct()
  const code = await nameOfCode(target)
  const oldTime = new Date('2026-03-05T14:00:00Z')
  const makeOld = (path: string) => utimesSync(join(shop.path, path), oldTime, oldTime)
  // By default git also looks at a time that nobody can set, and would notice the edit by that alone.
  shop.git('config', 'core.trustctime', 'false')
  makeOld('README.md')
  // Stores the old time in the index entry. This rewrites the index, so it has to come before the
  // index file itself is made old.
  shop.git('update-index', '--refresh')
  // Git compares contents when a file's time isn't earlier than that of the index. Equal times
  // bring this about here; with a later time on the index, the same size and time would pass for
  // an unchanged file.
  makeOld('.git/index')
  shop.write('README.md', 'B shop\n')
  makeOld('README.md')

  expect(await nameOfCode(target)).not.toBe(code)
})

test('who goes on with a file while a check runs, or afterwards, has written it, and not the check', async () => {
  const { shop, target, check } = await testProduct()
  // Has to come before the check, since `checkCode` notes the user's uncommitted files before the
  // work starts. README.md then stays the user's although the check writes it too.
  shop.write('README.md', 'Half a thought\n')
  expect(await check('README.md', 'src/version.ts')).toMatchObject({
    wrote: ['src/version.ts'],
    changedByUser: ['README.md'],
  })
  const state = async () => {
    const { writtenByChecks, usersFiles } = await currentCode(target)
    return [writtenByChecks, usersFiles.map(({ path }) => path)]
  }
  expect(await state()).toEqual([['src/version.ts'], ['README.md']])
  // The path stays on the list of what checks wrote, but this content isn't a check's, so the list
  // no longer covers it.
  shop.write('src/version.ts', 'v1\n')
  expect(await state()).toEqual([[], ['README.md', 'src/version.ts']])
})

test('who mends what was found while another check runs has mended the product', async () => {
  const { shop, target } = await testProduct()
  const mend = async () => {
    shop.write('README.md', 'Mended\n')
    shop.write('src/version.ts', 'v1\n')
  }
  // README.md has no changes when the check begins. Only `foundIn` makes its change the user's;
  // src/version.ts isn't named there and is put down to the check.
  const options = { failedSince: new Date().toISOString(), foundIn: ['README.md'] }
  const { code, wrote } = await hold(target, {}, () => checkCode(target, mend, options))
  expect(wrote).toEqual(['src/version.ts'])
  const now = await currentCode(target)
  const users = [{ path: 'README.md', belongs: true, asks: true }]
  expect(now).toMatchObject({ writtenByChecks: ['src/version.ts'], usersFiles: users })
  // The check has seen the code without that.
  expect(now.code).not.toBe(code)
})

test('an approval merges what was checked, and leaves what the checks wrote', async () => {
  const { shop, target, check } = await testProduct()
  const { code } = await check('test-results/trace.json', 'src/version.ts', 'src/new/pay.snap')
  const ofChecks = ['src/new/pay.snap', 'src/version.ts', 'test-results']

  const committed = await commitCode(target, code!, wording)
  // `differs` is true because src/version.ts is also in the last commit, with v0. The other two
  // were never committed.
  expect({ ...committed, writtenByChecks: committed.writtenByChecks.sort() }).toEqual({
    code,
    writtenByChecks: ofChecks,
    differs: true,
    pending: [],
    usersFiles: [],
  })

  // What changes from now on isn't approved.
  shop.make('README.md', 'Half a fix\n')
  shop.approve(7)
  await mergeStage(target)
  expect(noteOf('p1', 7)).toEqual({ busy: null, error: null })

  const merged = shop.remote.git('ls-tree', '-r', '--name-only', 'main').split('\n')
  expect(merged).toEqual(['README.md', 'src/new/pay.ts', 'src/version.ts'])
  // The stamped src/version.ts was left out of the commit, so the merge brings v0.
  expect([shop.at('main', 'README.md'), shop.at('main', 'src/version.ts')]).toEqual(['A shop', 'v0'])
  expect(shop.read('README.md')).toBe('Half a fix\n')
})

test('other code than was checked isn’t committed, whoever has changed it', async () => {
  const { shop, target, check } = await testProduct()
  const { code } = await check()
  shop.write('README.md', 'Mine\n')

  // A different digest doesn't throw: `commitCode` gives the current state and commits nothing, so
  // the caller has to compare `code`.
  const refused = await commitCode(target, code!, wording)
  expect(refused.code).not.toBe(code)
  expect(shop.subjects('HEAD')).not.toContain(wording.subject)

  shop.git('checkout', '--quiet', 'README.md')
  await commitStage(target, wording)

  const colleague = shop.colleague()
  colleague.git('switch', '--quiet', 'plovin/stage-07-testing')
  colleague.commit('README.md', 'Theirs\n')
  colleague.git('push', '--quiet')
  // `commitCode` fetches and merges the remote branch before it reads the code. The colleague's
  // README.md is thus in the folder by then, and the digest is another one.
  expect((await commitCode(target, code!, wording)).code).not.toBe(code)
  expect(shop.read('README.md')).toBe('Theirs\n')
})

test('code that a colleague has pushed is the newest, but not over what was changed here', async () => {
  const { shop, target } = await testProduct()
  await commitStage(target, wording)
  const before = await nameOfCode(target)
  const branch = shop.git('branch', '--show-current')
  shop.git('push', '--quiet', 'origin', branch)
  shop.commit('src/fix.ts', 'fixed\n')
  const fixed = await nameOfCode(target)
  shop.git('push', '--quiet', 'origin', branch)
  // Leaves the local branch one commit behind the remote one and none ahead, the only case in
  // which the remote's code is taken.
  shop.git('reset', '--quiet', '--hard', 'HEAD~1')

  expect(await nameOfCode(target)).toBe(before)
  expect((await currentCode(target, { shouldFetch: true })).code).toBe(fixed)

  // An uncommitted change that counts keeps the remote from being looked at, so the result is
  // neither digest but that of the folder with this edit.
  shop.write('README.md', 'Mine\n')
  expect([before, fixed]).not.toContain((await currentCode(target, { shouldFetch: true })).code)
})
