// How the base branch with what was approved gets to the remote, also where nobody may push to it.

import { renameSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { mergePullRequest as mergeOnPage } from '../../../test/doubles/github/pull-requests'
import { ensureCheckout } from '..'
import { fetch } from '../commands/fetch'
import { gitProject, workTree } from '../for-tests'
import { testGitHub } from '../github/for-tests'
import { mergePullRequest } from '../github/pull-requests'
import { setToken } from '../github/token-store'
import { noteApproved, ownWork } from '../phase-branches/own-work'
import { registerReposHandlers } from '../repositories/handlers'
import { setCloneRoot } from '../repositories/settings'
import { commitStage } from '../stage-branches/commit'
import { enterStage } from '../stage-branches/enter'
import { landCommitOnBase } from '../stage-branches/land'
import { mergeStage } from '../stage-branches/merge'
import { noteOf } from '../stage-branches/notes'
import type { GitStage } from '../stage-branches/records'
import { describe } from '../stage-branches/state'
import { newestOfBase } from './newest-base'
import { lockedGit } from './queue'

/**
 * Takes stages from writing to approval and checks what arrives on the remote's base branch or in
 * a pull request. With `testShop`, `write` enters a stage and commits a file on its branch, and
 * `approve` then marks the stage as done, notes its work as approved and merges it. The tests that
 * don't need GitHub use `gitProject` with a plain remote. The computers of one test share the
 * `stages` objects, so an approval on one of them counts for the others too. Their clones,
 * however, learn of commits only through git.
 */
const SPEC = '.vask/specs/SPEC.md'
const FEATURES = '.vask/specs/features.json'

/** A project on GitHub, with clones of it on several computers. */
async function testShop() {
  const github = await testGitHub()
  const doNothing = async () => {}
  registerReposHandlers({ catchUp: doNothing, mirrorConnected: doNothing, mirrorDisconnected: doNothing })
  const repository = await github.addRepository('acme/shop')
  const env = { ...process.env, ...github.env }
  // Numbers start at 1 and the list at 0: premise is stage 1, features 2 and validation 3, and
  // `target(3)` reads `stages[2]`.
  const stages = (['premise', 'features', 'validation'] as const).map(
    (kind, index): GitStage => ({
      number: index + 1,
      name: kind,
      kind,
      artifactName: '',
      status: 'running',
      gate: { approvedAt: null },
    }),
  )
  const project = { id: 'p1', facts: { branch: 'main' }, stages }

  /**
   * Clones the repository as another person's computer would. A test has one list of checkouts, by the ids of projects: in place of
   * such an id, it has the computer's name.
   */
  async function addComputer(name: string) {
    // The root is a setting for the whole process, so it has to be set before the clone is made.
    // That puts the clones of `p1` and `p2` into different folders.
    await setCloneRoot(join(github.folder, name))
    const cloned = await ensureCheckout(name, 'acme/shop', env)
    if (!cloned.ok) throw new Error(cloned.message)
    const { checkout } = cloned
    const own = workTree(checkout.path)
    // Without `--global`, git writes this into the clone alone, so two computers in one test can
    // commit as different people.
    own.git('config', 'user.name', name)
    own.git('config', 'user.email', `${name}@example.com`)
    const target = (number: number) => ({ project, stage: stages[number - 1]!, checkout })
    // The stage is entered before the file is made, so that the file is written on the stage's
    // branch and not on the one that was there before.
    const write = async (number: number, path: string, text: string) => {
      await enterStage(target(number), { env })
      own.make(path, text)
      await commitStage(target(number), { subject: `docs: ${text}` }, { env })
    }
    // Gives what `mergeStage` answers: null when it went well, else a text that tells what didn't.
    // It can be called again for the same stage, which is how the tests make another attempt.
    const approve = async (number: number) => {
      Object.assign(stages[number - 1]!, { status: 'done', gate: { approvedAt: '2026-03-04T10:00:00.000Z' } })
      await noteApproved(target(number), await ownWork(target(number)))
      return mergeStage(target(number), { env })
    }
    return { ...own, target, write, approve }
  }
  return { github, repository, env, project, stages, addComputer }
}

test('what is approved waits in one pull request where the base branch is protected', async () => {
  const { repository, addComputer, project, stages, env } = await testShop()
  repository.protectedBranches.add('main')
  const ana = await addComputer('p1')
  await ana.write(1, SPEC, 'A spec')
  // Null although `main` takes no push: waiting in a pull request counts as success.
  expect(await ana.approve(1)).toBeNull()
  expect(noteOf('p1', 1).error).toBeNull()

  const [pull] = repository.pullRequests
  expect(pull).toMatchObject({ base: 'main', draft: false, title: 'Merge stage 01 · premise into main' })

  // `merged` and `unpushed` don't wait for the remote's `main`, which still lacks the file. The
  // address searches for the branch instead of naming the request's number, and its slash is
  // encoded: `plovin/for-main` becomes `plovin%2Ffor-main`.
  expect(await describe(project, stages[0]!)).toMatchObject({
    merged: true,
    unpushed: 0,
    waitsAt: `https://github.com/acme/shop/pulls?q=is%3Apr+head%3A${encodeURIComponent(pull!.head)}`,
  })

  // A colleague, who has the approval from the stage's branch, adds the next one.
  const bruno = await addComputer('p2')
  // His is a clone of a single branch.
  bruno.git('config', 'remote.origin.fetch', '+refs/heads/main:refs/remotes/origin/main')
  // The narrower setting only affects later fetches. What the clone has already brought stays
  // until it is deleted, so the ref of the pull request's branch is removed by hand.
  bruno.git('update-ref', '-d', `refs/remotes/origin/${pull?.head}`)
  bruno.commit('own.md', 'Approved with the rest')

  await bruno.write(2, FEATURES, '[]')
  expect(await bruno.approve(2)).toBeNull()

  await ana.write(3, 'page.html', 'Mended')
  const onWaiting = vi.fn()
  // Stage 3 is never approved here. Only its newest commit is landed, and it joins the two
  // approvals that already wait.
  const fix = await landCommitOnBase(ana.target(3), ana.git('rev-parse', 'HEAD'), { env, onWaiting })
  expect(onWaiting).toHaveBeenCalledWith(expect.stringContaining('waits in a pull request'))
  expect(repository.pullRequests).toHaveLength(1)
  // `pull` was taken before the fix was made, so this also shows that the open request is changed
  // and not replaced.
  expect(pull?.body).toContain('- docs: Mended')

  const readFromPull = (path: string) => repository.git('show', `${pull?.head}:${path}`)
  expect(await Promise.all([SPEC, FEATURES, 'page.html'].map(readFromPull))).toEqual([
    'A spec',
    '[]',
    'Mended',
  ])
  // The id that `landCommitOnBase` gives is that of a commit on the pull request's branch, so it
  // can be looked up on GitHub.
  expect(await repository.git('branch', '--contains', fix)).toContain(pull?.head)
  // Git fails for a path that the commit doesn't have: nothing has reached `main` itself.
  await expect(repository.git('show', `main:${SPEC}`)).rejects.toThrow()
  // What Bruno has approved with the rest isn't asked for again here.
  expect(ana.subjects('main')).toContain('Change own.md')
  expect(await ownWork(ana.target(3))).toEqual([])
})

test('a pull request that GitHub didn’t open is opened by the next attempt', async () => {
  const { github, repository, addComputer } = await testShop()
  repository.protectedBranches.add('main')
  const ana = await addComputer('p1')
  await ana.write(1, SPEC, 'A spec')
  // The failure is planned for one request only. The first `approve` meets it, and the second one
  // gets through.
  github.plan('POST /repos/acme/shop/pulls', { status: 502 })

  expect(await ana.approve(1)).toContain('none could be opened for plovin/for-main')
  expect(repository.pullRequests).toHaveLength(0)
  expect(await ana.approve(1)).toBeNull()
  expect(repository.pullRequests).toHaveLength(1)

  // Somebody has closed the pull request. That counts until there is something new to merge.
  Object.assign(repository.pullRequests[0]!, { state: 'closed' })
  expect(await ana.approve(1)).toBeNull()
  expect(repository.pullRequests).toHaveLength(1)
})

test('a deployment has what waits in a pull request, also when others have gone on without it', async () => {
  const { repository, addComputer, project, env } = await testShop()
  repository.protectedBranches.add('main')
  const ana = await addComputer('p1')
  await ana.write(1, SPEC, 'A spec')
  await ana.approve(1)

  const { checkout } = ana.target(1)
  const readNewest = async () => {
    // The fetch comes first, so that the clone knows of commits that were made on GitHub, like the
    // one below.
    await lockedGit(checkout, fetch, { env })
    return newestOfBase(checkout, project, env)
  }

  await repository.commit({ 'page.html': 'Theirs' })
  const newestCommit = await readNewest()
  expect(ana.git('show', `${newestCommit}:${SPEC}`)).toBe('A spec')
  expect(ana.git('show', `${newestCommit}:page.html`)).toBe('Theirs')
  // The commit with both files is new, so it has to be on the pull request's branch as well before
  // its id is of use to GitHub.
  expect(await repository.sha('plovin/for-main')).toBe(newestCommit)

  // A commit that only this computer has can't be deployed by GitHub.
  repository.mergeMethods = ['squash']
  await mergePullRequest('acme/shop', 1, { title: 'Merge', message: '' })
  // A squash puts the same content on `main` under another id. The answer has to be that commit,
  // not one that joins it with the old branch again.
  expect(await readNewest()).toBe(await repository.sha('main'))
  await enterStage(ana.target(2), { env })
  expect(await readNewest()).toBe(await repository.sha('main'))
})

test('a deployment has what was approved, and nothing that somebody has committed themselves', async () => {
  const shop = gitProject()
  const newest = () => newestOfBase(shop.checkout, shop.project)
  // Taken before `wip.txt` is committed, this is the last state of `main` that the remote has too.
  const approved = shop.git('rev-parse', 'main')
  shop.commit('wip.txt', 'not for anybody yet')
  expect(await newest()).toBe(approved)

  // A fix doesn't wait for that commit either.
  await enterStage(shop.stage(9))
  shop.make('page.html', 'Mended')
  await commitStage(shop.stage(9), { subject: 'fix: the page' })
  const fixed = await landCommitOnBase(shop.stage(9), shop.git('rev-parse', 'HEAD'))
  expect([await newest(), shop.remote.git('rev-parse', 'main')]).toEqual([fixed, fixed])
  // The stage's branch has `wip.txt` in its history, but the remote gets the fix without it.
  expect(shop.remote.git('ls-tree', '--name-only', 'main').split('\n')).toEqual(['README.md', 'page.html'])
  expect([shop.at('main', 'page.html'), shop.at('main', 'wip.txt')]).toEqual([
    'Mended',
    'not for anybody yet',
  ])

  // The stage had begun with that commit, so its approval names it.
  const own = await ownWork(shop.stage(9))
  shop.approve(9, await noteApproved(shop.stage(9), own))
  await mergeStage(shop.stage(9))
  // The common ancestor of two commits is the first of them just when the second contains it. So
  // the one commit that was approved, `wip.txt`, is now part of what gets deployed.
  expect([own.length, shop.git('merge-base', own[0]!.sha, await newest())]).toEqual([1, own[0]?.sha])
})

test('a fix lands with all that was approved, whatever somebody has committed above it', async () => {
  const shop = gitProject()
  await enterStage(shop.stage(9))
  shop.make('page.html', 'Mended')
  await commitStage(shop.stage(9), { subject: 'fix: the page' })
  const fix = shop.git('rev-parse', 'HEAD')
  await enterStage(shop.stage(1))
  shop.make(SPEC, 'A spec')
  await commitStage(shop.stage(1), { subject: 'docs: the spec' })
  // With its folder renamed, the remote can't be reached. The merge then stays in the local `main`
  // until the folder is back.
  const away = `${shop.remote.path}-away`
  renameSync(shop.remote.path, away)
  shop.approve(1)

  expect(await mergeStage(shop.stage(1))).toMatch(/^Couldn’t push main: /)
  // Changes the same file as the fix, and differently, so the fix can't simply be put on top of
  // the local branch.
  shop.commit('page.html', 'Half written')
  renameSync(away, shop.remote.path)
  const colleague = shop.colleague()
  colleague.commit('theirs.txt', 'Theirs')
  // Now the remote's `main` has a commit that the local one lacks, and the other way round.
  colleague.git('push', '--quiet')

  // The answer may have been lost, so a second try gets the same one.
  const landed = await landCommitOnBase(shop.stage(9), fix)
  expect(await landCommitOnBase(shop.stage(9), fix)).toBe(landed)
  // Had the second call made another commit, the remote would be ahead of `landed`.
  expect(shop.remote.git('rev-parse', 'main')).toBe(landed)
  expect([SPEC, 'page.html', 'theirs.txt'].map(file => shop.remote.at('main', file))).toEqual([
    'A spec',
    'Mended',
    'Theirs',
  ])
  // Landing leaves the folder alone: the user is still on `main` with their own text, while the
  // remote has `Mended`.
  expect([shop.branch(), shop.read('page.html')]).toEqual(['main', 'Half written'])
})

test.each(['merge', 'squash'] as const)('after a %s there is nothing left to wait for', async method => {
  const { github, repository, addComputer, project, stages } = await testShop()
  repository.protectedBranches.add('main')
  repository.mergeMethods = [method]
  const ana = await addComputer('p1')
  await ana.write(1, SPEC, 'A spec')
  await ana.approve(1)
  // Requests are numbered from 1, so the length of the list is the newest one's number. It is read
  // at each call: 1 the first time, 2 the second.
  const merge = () =>
    mergePullRequest('acme/shop', repository.pullRequests.length, { title: 'Merge', message: '' })

  expect(await merge()).toMatchObject({ ok: true })
  expect(await repository.git('show', `main:${SPEC}`)).toBe('A spec')
  await ana.write(2, FEATURES, '[]')
  // After a squash, `main` doesn't contain the stage's commits, only their content. The stage has
  // to count as merged all the same.
  expect(await describe(project, stages[0]!)).toMatchObject({ merged: true, unpushed: 0, waitsAt: null })
  expect(repository.pullRequests).toHaveLength(1)

  await ana.approve(2)
  expect(repository.pullRequests).toHaveLength(2)
  expect(await merge()).toMatchObject({ ok: true })
  expect(await repository.git('show', `main:${FEATURES}`)).toBe('[]')
  // Comparing the list itself, not its length, makes a failure print the requests in question.
  expect(github.log().filter(({ unknown }) => unknown)).toEqual([])
})

// Both methods give the commits on `main` new ids, so a clone can't find the stages' own commits
// there. The rows differ in how much a squash commit's message says about them. For the rebase,
// that setting plays no part.
test.each([
  ['rebase', 'BLANK'],
  ['squash', 'COMMIT_MESSAGES'],
  ['squash', 'PR_BODY'],
] as const)('a fresh clone knows what a %s has brought (%s)', async (method, squashMessage) => {
  const { repository, addComputer, project, stages, env } = await testShop()
  repository.protectedBranches.add('main')
  repository.squashMessage = squashMessage
  const ana = await addComputer('p1')
  // The second round starts when the first request is already merged, so stage 2 replaces the line
  // that stage 1 has brought to `main`.
  for (const number of [1, 2]) {
    // Each stage changes the same lines.
    await enterStage(ana.target(number), { env })
    ana.commit('page.html', `By stage ${number}`)
    await ana.write(number, number === 1 ? SPEC : FEATURES, 'A document')
    expect(await ana.approve(number)).toBeNull()
    // Merges in the GitHub double directly, past the application's `mergePullRequest`, as when
    // somebody presses the button on the page.
    await mergeOnPage(repository, repository.pullRequests.at(-1)!, { method })
  }
  const onMain = await repository.sha('main')

  const bruno = await addComputer('p2')
  await enterStage(bruno.target(3), { env })
  expect(noteOf('p1', 3).error).toBeNull()
  // Entering the stage has added no merge to `main`. If stage 1's branch were merged once more,
  // its line would clash with the one of stage 2.
  expect(bruno.git('rev-parse', 'main')).toBe(onMain)
  expect(bruno.git('show', 'HEAD:page.html')).toBe('By stage 2')
  expect(await describe(project, stages[0]!)).toMatchObject({ merged: true, unpushed: 0 })

  // What came to the branch since then is new.
  const second = 'plovin/stage-02-features'
  bruno.git('switch', '--quiet', second)
  bruno.commit('late.md', 'More')
  // Brings the late commit to GitHub's copy of the branch. Without a plus sign before the branch,
  // git only takes this if it continues what is there.
  await repository.git('fetch', '--quiet', bruno.path, `${second}:${second}`)
  await enterStage(bruno.target(3), { env })
  expect(bruno.git('show', 'HEAD:late.md')).toBe('More')
})

test('what GitHub doesn’t take is told with what helps', async () => {
  const { github, repository, addComputer, env } = await testShop()
  const ana = await addComputer('p1')
  await enterStage(ana.target(3), { env })
  // One step back drops the commit with the file, else the next attempt would be refused for the
  // same file again. The note outlasts the reset, so it can be read afterwards.
  const refusal = async (path: string, text: string) => {
    ana.commit(path, text)
    await commitStage(ana.target(3), { subject: 'feat: more' }, { env })
    ana.git('reset', '--quiet', '--hard', 'HEAD~1')
    return noteOf('p1', 3).error
  }
  repository.private = false
  // 2 ** 20 bytes are 1,048,576, which the message calls 1 MB. The file below has three times
  // that.
  repository.largestFile = 2 ** 20

  expect(await refusal('big.txt', 'x'.repeat(3 * 2 ** 20))).toContain('takes no files over 1 MB: big.txt.')
  // `ghp_` and 18 times `a1` make 4 + 36 = 40 characters, the form of a GitHub token. The 1 in the
  // message is the line in the file.
  expect(await refusal('key.txt', `ghp_${'a1'.repeat(18)}`)).toContain('found a secret in key.txt:1.')

  const connect = (...scopes: string[]) =>
    setToken('github', { accessToken: github.issueToken(scopes).access_token })
  // `as const` makes this a pair of fixed length. A plain array of strings couldn't be spread into
  // the two parameters of `refusal`.
  const workflow = ['.github/workflows/deploy.yml', 'on: workflow_dispatch\n'] as const
  await connect('repo')
  expect(await refusal(...workflow)).toContain(
    'GitHub doesn’t take .github/workflows/deploy.yml over this connection. Connect GitHub again',
  )
  // The same file is tried with one more scope, so the scope alone decides between the refusal
  // above and the null below.
  await connect('repo', 'workflow')
  expect(await refusal(...workflow)).toBeNull()
})
