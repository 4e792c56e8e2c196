// What others have pushed stays, and what stands in the way of a push or merge is told in a sentence.

import { chmodSync, existsSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { newestOfBase } from '../checkout/newest-base'
import { lockedGit } from '../checkout/queue'
import { howToMerge } from '../commands/how-to-merge'
import { MARKS_AGENT } from '../commands/whose-commits'
import { type GitProject, gitProject, startAnew, workTree } from '../for-tests'
import { commitPhase } from '../phase-branches/commit'
import { enterPhase } from '../phase-branches/enter'
import { mergePhaseLocally } from '../phase-branches/merge'
import { noteApproved, ownWork } from '../phase-branches/own-work'
import { commitFiles, commitStage } from './commit'
import { enterStage } from './enter'
import { landCommitOnBase } from './land'
import { mergeStage } from './merge'
import { describeMissingWork } from './not-here'
import { noteOf } from './notes'
import { followBase } from './prepare-base'
import { publishApproved } from './publish'
import { readStageFile } from './read-file'
import { describe } from './state'

/**
 * What `branchName` makes of FALLBACK_PATTERN for stage 1: `pad2` gives 01, and the slug is
 * premise. It is written out here, so a change to the naming of branches fails in these tests
 * instead of passing unseen.
 */
const PREMISE_BRANCH = 'plovin/stage-01-premise'
const SPEC = '.vask/specs/SPEC.md'
/**
 * For commits whose wording doesn’t matter to the test. Expected lists of subjects contain it as
 * `docs: the spec`.
 */
const wording = { subject: 'docs: the spec' }

/** The end of a commit's message by which the application knows its own commits again, here those of stage 1. */
const PREMISE_MARKS = 'Plovin-Project: p1\nPlovin-Stage: 01 · premise'

/** Merges a branch as another computer's application does when stage 1 is approved there. */
function mergePremise(colleague: ReturnType<GitProject['colleague']>, branch: string): void {
  // `--no-ff` forces a merge commit even where main could just move forward, since the marks need
  // a commit of their own to stand in. The two messages become two paragraphs, so the marks are
  // the last one, where trailers belong.
  colleague.git('merge', '--quiet', '--no-ff', '--message', 'Merge', '--message', PREMISE_MARKS, branch)
}

/** Commits the document of stage 1 as its agent's work. */
async function workOn(shop: GitProject, content: string) {
  // The stage is entered before the file is written, so that the text lands on the stage’s branch
  // and not on whatever was checked out. A push that fails doesn’t make this throw: tests read the
  // reason from `noteOf`.
  await enterStage(shop.stage(1))
  shop.write(SPEC, content)
  await commitStage(shop.stage(1), wording)
}

/** Approves a stage, and with it all that somebody has committed themselves: they were shown it. */
async function approveAll(shop: GitProject, number: number) {
  // The order matters: `ownWork` lists what the user would be shown, `noteApproved` turns that
  // into the commits that the approval names, and `mergeStage` goes by those. The result of the
  // merge is dropped here, so a test that cares has to look at `noteOf` or at the remote.
  shop.approve(number, await noteApproved(shop.stage(number), await ownWork(shop.stage(number))))
  await mergeStage(shop.stage(number))
}

/** Approves stage 1 with what colleagues have pushed until now. The merge is left to the test. */
async function approvePushedWork(shop: GitProject) {
  // Without `shouldFetch`, `ownWork` knows of the remote what was fetched last, and a colleague’s
  // newest commits would be missing from the approval.
  const commits = await ownWork(shop.stage(1), { shouldFetch: true })
  shop.approve(1, await noteApproved(shop.stage(1), commits))
}

/** Commits with a time to come. Otherwise they may have the same one as what was committed before: git counts in seconds. */
function withClockAhead(ms: number, commit: () => unknown): void {
  // Git takes the committer’s time from this variable, while the author’s time stays the real one.
  // It is removed right after, so `commit` has to do its work synchronously: what runs after an
  // `await` in it would get the real time again. A negative `ms` gives a clock that lags behind.
  vi.stubEnv('GIT_COMMITTER_DATE', new Date(Date.now() + ms).toISOString())
  commit()
  vi.stubEnv('GIT_COMMITTER_DATE', undefined)
}

/** The remote runs this for each branch that is pushed: before it takes the push, which it may refuse, or after. */
function onPush(shop: GitProject, when: 'pre-receive' | 'post-receive', script: string) {
  // Git hands the hook one line for each pushed ref, with the old commit, the new one and the
  // ref’s name, so scripts can use `$old`, `$new` and `$ref`. A `pre-receive` script that exits
  // with 1 refuses the push. A second call for the same hook replaces the first, which is how a
  // test lifts a refusal.
  const hook = join(shop.remote.path, 'hooks', when)
  writeFileSync(hook, `#!/bin/sh\nwhile read old new ref; do ${script}; done\n`)
  // Git skips a hook that isn’t executable, and the test would then pass or fail for the wrong
  // reason.
  chmodSync(hook, 0o755)
}

test('a stage begins with and ends on the base branch as others have moved it', async () => {
  const shop = gitProject()
  const colleague = shop.colleague()
  colleague.commit('before.txt', '')
  colleague.git('push', '--quiet')
  await workOn(shop, 'a spec\n')
  expect(shop.subjects('HEAD')).toEqual(['docs: the spec', 'Change before.txt', 'Change README.md'])

  // Both sides move on while the stage is under way: the colleague on the remote’s main, the user
  // on their own. The approval has to merge onto the first without publishing the second, which is
  // why own.txt is absent from the list of files below.
  colleague.commit('meanwhile.txt', '')
  colleague.git('push', '--quiet')
  shop.git('switch', '--quiet', 'main')
  shop.commit('own.txt', '')
  await approveAll(shop, 1)
  expect(noteOf('p1', 1).error).toBeNull()
  expect(shop.remote.git('ls-tree', '--name-only', 'main').split('\n')).toEqual([
    '.vask',
    'README.md',
    'before.txt',
    'meanwhile.txt',
  ])
  // What the user has committed there meanwhile goes along with the next stage, which begins on it.
  await enterStage(shop.stage(2))
  // Stage 2 has begun on the user’s own main, so its branch contains own.txt, and its approval has
  // to show it.
  expect(await ownWork(shop.stage(2))).toMatchObject([{ subject: 'Change own.txt' }])
})

test.each<[string, (shop: GitProject, files: string[]) => void]>([
  [
    'a commit',
    (shop, files) => {
      // This way involves no merge: the branch simply gets the colleague’s text, so that both
      // sides agree and the next attempt finds nothing to conflict.
      for (const file of files) shop.write(file, 'theirs\n')
      shop.commit('e.txt', '')
    },
  ],
  [
    'a rebase',
    (shop, files) => {
      // The rebase stops at the conflict, and so the command fails. It can run onto the local main
      // because the failed merge has already moved that to the colleague’s commit, as the test
      // checks before it resolves anything.
      expect(() => shop.git('rebase', 'main')).toThrow()
      for (const file of files) shop.write(file, 'both\n')
      shop.git('add', '--all')
      // With `true` as its editor, git accepts the prepared message at once. Otherwise
      // `--continue` would wait for somebody to close an editor.
      shop.git('-c', 'core.editor=true', 'rebase', '--continue')
    },
  ],
])(
  'a conflict is told, the base branch is as before, and %s resolves it, also after a restart',
  async (_, resolve) => {
    const shop = gitProject()
    // Four files, since the message names three and ends with “…” for the rest. The name with a
    // blank and an accent is there because git by default prints such paths quoted and escaped,
    // and the user should read it as it is.
    const files = ['a.txt', 'b é.txt', 'c.txt', 'd.txt']
    await enterStage(shop.stage(7))
    for (const file of files) shop.make(file, 'ours\n')
    await commitStage(shop.stage(7), wording)
    const colleague = shop.colleague()
    for (const file of files) colleague.write(file, 'theirs\n')
    colleague.commit('README.md', 'Theirs\n')
    colleague.git('push', '--quiet')
    const theirs = colleague.git('rev-parse', 'HEAD')

    shop.approve(7)
    await mergeStage(shop.stage(7))
    expect(noteOf('p1', 7).error).toBe(
      `plovin/stage-07-testing conflicts with main in a.txt, b é.txt, c.txt…. Resolve it in ~/Plovin/shop, then retry. ${howToMerge('origin/main', 'plovin/stage-07-testing')}`,
    )
    // A failed merge leaves the user on the stage’s branch in a folder without changes. Their main
    // has still followed the remote, so it is at the colleague’s commit and has nothing of the
    // stage.
    expect([shop.branch(), shop.status(), shop.git('rev-parse', 'main')]).toEqual([
      'plovin/stage-07-testing',
      '',
      theirs,
    ])
    expect(shop.remote.git('rev-parse', 'main')).toBe(theirs)

    await startAnew(shop)
    // Imported once more, since the `mergeStage` from the top of the file belongs to the time
    // before the restart, with all that its modules keep in memory, such as the map of notes. What
    // is needed to go on has to be found in the repository.
    const restarted = await import('./merge')
    resolve(shop, files)
    const resolved = shop.read('a.txt').trim()
    expect(await restarted.mergeStage(shop.stage(7))).toBeNull()
    expect([shop.remote.at('main', 'a.txt'), shop.remote.subjects('main')[0]]).toEqual([
      resolved,
      'Merge stage 07 · testing into main',
    ])
  },
)

test.each([
  ['their own main into the branch', ['main', 'plovin/stage-07-testing']],
  ['the branch into their own main, and that back', ['plovin/stage-07-testing', 'main']],
])('whoever resolves a conflict by merging %s publishes nothing else of that', async (_, [other, into]) => {
  // The second file, uses-a.txt, doesn’t conflict, but is changed along with the resolution. It
  // stands for what has to be adapted so that both sides fit, and must arrive with the merge
  // though git never asked about it.
  const shop = gitProject()
  await enterStage(shop.stage(7))
  for (const file of ['a.txt', 'uses-a.txt']) shop.make(file, 'ours\n')
  await commitStage(shop.stage(7), wording)
  const colleague = shop.colleague()
  colleague.commit('a.txt', 'theirs\n')
  colleague.git('push', '--quiet')
  shop.git('switch', '--quiet', 'main')
  // This commit is in the history of the resolving merge whichever way that is made, so the
  // application has to take the resolution without its ancestors.
  shop.commit('own.txt', 'not for anybody yet\n')
  await approveAll(shop, 7)

  shop.git('switch', '--quiet', into!)
  // Conflicts in a.txt, because the failed approval has already brought the colleague’s commit to
  // the user’s main.
  expect(() => shop.git('merge', other!)).toThrow()
  shop.write('uses-a.txt', 'fits both\n')
  shop.commit('a.txt', 'both\n')
  shop.git('switch', '--quiet', 'plovin/stage-07-testing')
  // Brings something in the second case only: there the resolution was made on main, and the
  // branch moves forward to it. In the first case the branch has main already.
  shop.git('merge', '--quiet', 'main')

  expect(await mergeStage(shop.stage(7))).toBeNull()
  // An empty pattern matches each line, so `git grep` lists the files of main with their contents.
  // Own.txt would show up here if it had come along, and so would a conflict that was resolved
  // wrongly.
  expect(shop.remote.git('grep', '', 'main').split('\n')).toEqual([
    'main:README.md:A shop',
    'main:a.txt:both',
    'main:uses-a.txt:fits both',
  ])
  expect(shop.remote.subjects('main')).not.toContain('Change own.txt')
  expect([noteOf('p1', 7).error, shop.at('main', 'own.txt')]).toEqual([null, 'not for anybody yet'])

  // It is named by the next approval.
  await enterStage(shop.stage(9))
  expect(await ownWork(shop.stage(9))).toMatchObject([{ subject: 'Change own.txt' }])
})

test('what somebody commits on the branch while a conflict waits there is named by the next approval, and not published before', async () => {
  const shop = gitProject()
  await workOn(shop, 'ours\n')
  const colleague = shop.colleague()
  colleague.commit(SPEC, 'theirs\n')
  colleague.git('push', '--quiet')
  await approveAll(shop, 1)

  // Committed after the approval and before the resolution, so the merge that resolves the
  // conflict stands on top of it. README.md is changed within that merge and belongs to the
  // resolution, while this commit doesn’t.
  shop.commit('diary.txt', 'private')
  expect(() => shop.git('merge', 'origin/main')).toThrow()
  shop.write('README.md', 'fits both\n')
  shop.commit(SPEC, 'both\n')
  expect(await mergeStage(shop.stage(1))).toBeNull()
  expect(shop.remote.git('grep', '', 'main').split('\n')).toEqual([
    `main:${SPEC}:both`,
    'main:README.md:fits both',
  ])

  // Opens the stage again: with this status and no time of approval it no longer counts as
  // approved. The diary, which was held back until now, is then listed by `ownWork` and goes along
  // with the next approval.
  Object.assign(shop.stage(1).stage, { status: 'running', gate: { approvedAt: null } })
  await workOn(shop, 'the next round\n')
  expect(await ownWork(shop.stage(1))).toMatchObject([{ subject: 'Change diary.txt' }])
  await approveAll(shop, 1)
  expect(shop.remote.git('grep', '', 'main').split('\n')).toEqual([
    `main:${SPEC}:the next round`,
    'main:README.md:fits both',
    'main:diary.txt:private',
  ])
})

test('whoever copies the commands that resolve a conflict publishes nothing that they haven’t committed', async () => {
  const shop = gitProject()
  shop.commit('notes.txt', 'for everybody\n')
  shop.git('push', '--quiet')
  await enterStage(shop.stage(7))
  shop.make('a.txt', 'ours\n')
  await commitStage(shop.stage(7), wording)
  const colleague = shop.colleague()
  colleague.commit('a.txt', 'theirs\n')
  colleague.git('push', '--quiet')
  // Changed but not committed, in a file that git already tracks. A command that commits all
  // changes would take it along, so those in the message must leave it out.
  shop.write('notes.txt', 'private\n')
  await approveAll(shop, 7)

  // The commands are read from the message itself, so the test runs what a user would copy. They
  // are split at blanks, which works as long as no argument contains one.
  const [, first, merge, commit] = /“git (.+?)”.+“git (.+?)”.+“git (.+?)”/.exec(noteOf('p1', 7).error!)!
  shop.git(...first!.split(' '))
  expect(() => shop.git(...merge!.split(' '))).toThrow()
  shop.write('a.txt', 'both\n')
  shop.git(...commit!.split(' '))
  expect(await mergeStage(shop.stage(7))).toBeNull()
  expect([shop.remote.at('main', 'a.txt'), shop.remote.at('main', 'notes.txt')]).toEqual([
    'both',
    'for everybody',
  ])
  // The private text is back in the folder, and nothing is left in the stash that the user would
  // have to know about.
  expect([shop.read('notes.txt'), shop.git('stash', 'list')]).toEqual(['private\n', ''])
})

test('whoever resolves a conflict publishes nothing that they had committed on the branch since its approval', async () => {
  const shop = gitProject()
  await workOn(shop, 'a spec\n')
  const colleague = shop.colleague()
  colleague.commit(SPEC, 'theirs\n')
  colleague.git('push', '--quiet')
  await approvePushedWork(shop)
  // The approval names the commit before this one. The resolution below is nevertheless made on
  // the branch’s tip, so late.txt is one of its ancestors and has to be told apart from it.
  shop.commit('late.txt', 'not for anybody yet\n')
  expect(await mergeStage(shop.stage(1))).toContain(`${PREMISE_BRANCH} conflicts with main in ${SPEC}.`)

  expect(() => shop.git('merge', '--quiet', 'origin/main')).toThrow()
  shop.write(SPEC, 'both\n')
  shop.git('commit', '--quiet', '--all', '--no-edit')
  expect(await mergeStage(shop.stage(1))).toBeNull()
  expect([shop.remote.at('main', SPEC), shop.remote.subjects('main')]).toEqual([
    'both',
    expect.not.arrayContaining(['Change late.txt']),
  ])
  // Held back doesn’t mean lost: the commit is still on the stage’s branch here.
  expect(shop.at(PREMISE_BRANCH, 'late.txt')).toBe('not for anybody yet')
})

test('whoever has merged a conflict themselves approves nothing of the stage’s next round by that', async () => {
  const shop = gitProject()
  await workOn(shop, 'ours\n')
  const colleague = shop.colleague()
  colleague.commit(SPEC, 'theirs\n')
  colleague.git('push', '--quiet')
  shop.approve(1)

  expect(await mergeStage(shop.stage(1))).toContain(`${PREMISE_BRANCH} conflicts with main in ${SPEC}.`)
  // The user settles the conflict outside the application, on main, and keeps the colleague’s text
  // there: `--strategy-option=ours` prefers the side that is checked out where the two conflict.
  // After the push, the first round counts as merged.
  shop.git('switch', '--quiet', 'main')
  shop.git('merge', '--quiet', '--strategy-option=ours', '--no-edit', PREMISE_BRANCH)
  shop.git('push', '--quiet')

  await workOn(shop, 'the next round\n')
  Object.assign(shop.stage(1).stage, { status: 'running' })
  await workOn(shop, 'the next round\n')
  shop.commit('wip.txt', 'not for anybody yet\n')
  shop.approve(1)
  // `conflictRef` has the time of the approval in its name. This one gives
  // `refs/plovin/conflict/1775383200000/` and the branch, so what was remembered for the first
  // approval isn’t taken for the second. With the same time, wip.txt could pass as part of a
  // resolution.
  shop.stage(1).stage.gate.approvedAt = '2026-04-05T10:00:00.000Z'

  expect(await mergeStage(shop.stage(1))).toBeNull()
  expect([shop.remote.at('main', SPEC), shop.remote.subjects('main')]).toEqual([
    'the next round',
    expect.not.arrayContaining(['Change wip.txt']),
  ])
})

test('a work tree that the user has made for the base branch keeps no approval from arriving, and is named', async () => {
  const shop = gitProject()
  await workOn(shop, 'a spec\n')
  // Git lets a branch be checked out in one work tree at a time, so the user’s main can’t be moved
  // or entered from the project’s folder while it is open here.
  const place = join(shop.folder, 'theirs')
  shop.git('worktree', 'add', '--quiet', place, 'main')
  shop.approve(1)

  // In `mergeStage`, `leaveBranch` fails, but its reason is only kept in `following`. The base
  // branch is pushed all the same, and the reason ends up among the notices. That is why the
  // result is null although the note has a sentence for the user.
  expect(await mergeStage(shop.stage(1))).toBeNull()
  expect(noteOf('p1', 1).error).toContain(
    `main is checked out in ${place}. Switch to another branch there, then retry.`,
  )
  expect(shop.remote.at('main', SPEC)).toBe('a spec')

  // Detached, the work tree keeps its files but no longer holds main. The second call has nothing
  // left to publish; it lets the user’s main catch up and clears the note.
  shop.git('-C', place, 'switch', '--quiet', '--detach')
  await mergeStage(shop.stage(1))
  expect([noteOf('p1', 1).error, shop.at('main', SPEC)]).toEqual([null, 'a spec'])
})

test('a stage’s next round moves no branch that the user has in a work tree of their own', async () => {
  const shop = gitProject()
  await workOn(shop, 'a spec\n')
  await approveAll(shop, 1)
  const place = join(shop.folder, 'theirs')
  shop.git('worktree', 'add', '--quiet', place, PREMISE_BRANCH)
  const before = shop.git('rev-parse', PREMISE_BRANCH)
  Object.assign(shop.stage(1).stage, { status: 'running' })

  // Here the stage can’t go on at all, so entering it throws. If the branch were moved regardless,
  // the other work tree would suddenly show changes that nobody has made there, which is what the
  // status below would reveal.
  await expect(enterStage(shop.stage(1))).rejects.toThrow(`${PREMISE_BRANCH} is checked out in ${place}.`)
  expect([shop.git('rev-parse', PREMISE_BRANCH), shop.git('-C', place, 'status', '--porcelain')]).toEqual([
    before,
    '',
  ])
})

test('whoever resolves a conflict has all that was approved there, also what only the remote had', async () => {
  const shop = gitProject()
  await workOn(shop, 'a spec\n')
  const colleague = shop.colleague()
  colleague.commit('README.md', 'meanwhile\n')
  colleague.git('push', '--quiet')
  colleague.git('switch', '--quiet', PREMISE_BRANCH)
  colleague.commit('README.md', 'with the stage\n')
  colleague.commit('seen.txt', 'shown with the approval\n')
  colleague.git('push', '--quiet')
  // The approval covers two commits that were only on the remote’s branch when the user was asked.
  // One of them, in README.md, is what conflicts with main.
  await approvePushedWork(shop)
  expect(await mergeStage(shop.stage(1))).toContain(`${PREMISE_BRANCH} conflicts with main in README.md.`)

  // This can only conflict in README.md if the colleague’s commits are on the user’s branch by
  // now. Otherwise the user would resolve something without seeing a part of what was approved,
  // and seen.txt would be missing afterwards.
  expect(() => shop.git('merge', '--quiet', 'origin/main')).toThrow()
  shop.write('README.md', 'both\n')
  shop.git('commit', '--quiet', '--all', '--no-edit')
  expect(await mergeStage(shop.stage(1))).toBeNull()
  expect([shop.remote.at('main', 'README.md'), shop.remote.at('main', 'seen.txt')]).toEqual([
    'both',
    'shown with the approval',
  ])
})

test('a conflict that was resolved on the base branch lets nothing else through', async () => {
  const shop = gitProject()
  await enterStage(shop.stage(7))
  shop.make('a.txt', 'ours\n')
  await commitStage(shop.stage(7), wording)
  const colleague = shop.colleague()
  colleague.commit('a.txt', 'theirs\n')
  colleague.git('push', '--quiet')
  shop.approve(7)

  expect(await mergeStage(shop.stage(7))).toContain('conflicts with main')

  colleague.git('fetch', '--quiet')
  // The colleague merges the stage on main and keeps their own text of a.txt. The approved commit
  // is thereby an ancestor of main, and the approval is settled without anything from this
  // computer.
  colleague.git('merge', '--quiet', '--strategy-option=ours', '--no-edit', 'origin/plovin/stage-07-testing')
  colleague.git('push', '--quiet')
  shop.commit('early.txt', 'not for anybody yet\n')

  expect(await mergeStage(shop.stage(7))).toBeNull()
  shop.git('switch', '--quiet', 'plovin/stage-07-testing')
  shop.commit('wip.txt', 'not for anybody yet\n')
  await enterStage(shop.stage(8))
  // Retrying a merge that is long settled has to do nothing. The branch has moved on by two
  // commits since the approval, and neither may be taken for approved work that still waits.
  await mergeStage(shop.stage(7))
  const arrived = shop.remote.subjects('main')
  expect(arrived.filter(subject => /early|wip/.test(subject))).toEqual([])
  expect(shop.git('log', '--branches', '--format=%s')).toContain('Change wip.txt')
})

test('what somebody has committed on the base branch themselves waits for an approval that names it', async () => {
  const shop = gitProject()
  // Made on main before the stage begins, so the stage’s branch contains it from the start.
  // Pushing that branch or main would publish it, yet nobody has been shown it so far.
  shop.commit('wip.txt', 'not for anybody yet\n')
  await enterStage(shop.stage(1))
  shop.write(SPEC, 'a spec\n')
  await commitStage(shop.stage(1), wording)
  expect(shop.remote.subjects('main')).toEqual(['Change README.md'])
  expect(await ownWork(shop.stage(1))).toMatchObject([{ subject: 'Change wip.txt' }])

  // `approveAll` lists the commit by `ownWork` and approves it with the stage. From then on it
  // counts as approved, and the next stage has nothing more to name.
  await approveAll(shop, 1)
  expect(shop.remote.at('main', 'wip.txt')).toBe('not for anybody yet')
  await enterStage(shop.stage(2))
  expect([noteOf('p1', 2).error ?? null, await ownWork(shop.stage(2))]).toEqual([null, []])
})

// The two ways leave different traces. With `--no-ff`, main gets a merge commit. With `--ff-only`,
// main just points at the stage’s own commit, and nothing on main tells that somebody has merged.
test.each([['--no-ff'], ['--ff-only']])(
  'a stage that somebody has merged themselves to try it out waits for its approval (%s)',
  async how => {
    const shop = gitProject()
    await workOn(shop, 'a draft\n')
    shop.git('switch', '--quiet', 'main')
    shop.git('merge', '--quiet', '--no-edit', how, PREMISE_BRANCH)

    await enterStage(shop.stage(2))
    expect(shop.remote.subjects('main')).toEqual(['Change README.md'])
    // The approved base is still what the remote has. The draft is on the user’s main, but isn’t
    // counted as part of it.
    expect(await newestOfBase(shop.checkout, shop.project)).toBe(shop.remote.git('rev-parse', 'main'))

    // The approval of another stage has to name that draft. The stage's own approval is for it anyway.
    shop.write('.vask/specs/features.json', '[]')
    await commitStage(shop.stage(2), wording)
    // The draft is named for stage 2 because that has begun on it, and is marked as a draft since
    // it is a stage’s work and not the user’s own. Stage 1 doesn’t name it, as approving that
    // stage is about this very text.
    expect(await ownWork(shop.stage(2))).toEqual([
      { sha: shop.git('rev-parse', PREMISE_BRANCH), subject: 'docs: the spec', isDraft: true },
    ])
    expect(await ownWork(shop.stage(1))).toEqual([])

    await approveAll(shop, 1)
    expect([noteOf('p1', 1).error, shop.remote.at('main', SPEC)]).toEqual([null, 'a draft'])

    // What was approved is published also once its stage is open again.
    renameSync(shop.remote.path, `${shop.remote.path}-away`)
    await approveAll(shop, 2)
    // The approval of stage 2 was merged here while the remote was out of reach, and now its stage
    // is open again before anything could be pushed. Going by the stage’s present status would
    // hold back what was rightly approved; entering stage 3 has to publish it.
    Object.assign(shop.stage(2).stage, { status: 'running' })
    renameSync(`${shop.remote.path}-away`, shop.remote.path)

    await enterStage(shop.stage(3))
    expect([noteOf('p1', 3).error, shop.remote.at('main', '.vask/specs/features.json')]).toEqual([null, '[]'])
  },
)

test('what a colleague has approved is published from here, too, where somebody had merged it before', async () => {
  const shop = gitProject()
  await workOn(shop, 'a spec\n')
  const colleague = shop.colleague()
  colleague.git('switch', '--quiet', PREMISE_BRANCH)
  colleague.commit('seen.txt', 'shown with the approval\n')
  colleague.git('push', '--quiet')
  shop.git('switch', '--quiet', 'main')
  // The user’s own merge puts the colleague’s commits on the local main without any mark of an
  // approval. Being merged already must not make the application think that they are published,
  // nor that they are the user’s own.
  shop.git('pull', '--quiet', '--no-rebase', '--no-ff', '--no-edit', 'origin', PREMISE_BRANCH)

  // The first of these commits was never pushed, and so is unknown here.
  shop.approve(1, ['1'.repeat(40), colleague.git('rev-parse', 'HEAD')])
  // Of the two commits in the approval, the second is the one that the remote has. As the first
  // can’t be found here, that second one is merged.
  expect(await mergeStage(shop.stage(1))).toBeNull()
  expect([shop.remote.at('main', 'seen.txt'), await ownWork(shop.stage(2))]).toEqual([
    'shown with the approval',
    [],
  ])
})

test.each([
  ['is approved', async () => ''],
  ['goes on', (shop: GitProject) => enterStage(shop.stage(1))],
  [
    'follows the base branch',
    async (shop: GitProject) => {
      await lockedGit(shop.checkout, handle => followBase(handle, shop.stage(1), PREMISE_BRANCH))
      return PREMISE_BRANCH
    },
  ],
  [
    'is approved after a second trial',
    async (shop: GitProject) => {
      // `HEAD` is another commit in each turn: the first revert takes back the revert and so
      // restores the draft, the second removes it again. A search that stops at the first revert
      // of the merge would take the draft for present.
      for (const _ of ['again', 'and back']) shop.git('revert', '--no-edit', 'HEAD')
      return ''
    },
  ],
])('a stage whose merge somebody has reverted after a trial is whole when it %s', async (_, goOn) => {
  const shop = gitProject()
  await workOn(shop, 'a draft\n')
  shop.git('switch', '--quiet', 'main')
  shop.git('merge', '--quiet', '--no-ff', '--no-edit', PREMISE_BRANCH)
  // Reverting a merge needs `--mainline` to tell which parent to return to. Afterwards main lacks
  // the text, but the stage’s commits are still its ancestors. For git they are merged, and
  // merging the branch again would bring nothing.
  shop.git('revert', '--no-edit', '--mainline', '1', 'HEAD')
  if (await goOn(shop)) expect(shop.read(SPEC)).toBe('a draft\n')
  await approveAll(shop, 1)
  expect([noteOf('p1', 1).error, shop.remote.at('main', SPEC)]).toEqual([null, 'a draft'])

  // Once it was approved, a revert counts: they take it back.
  shop.git('revert', '--no-edit', '--mainline', '1', 'HEAD')
  // The same revert means something else now. The stage was approved and published before, so this
  // is a decision about approved work, and neither a retry nor the next stage may restore the
  // file.
  shop.git('push', '--quiet')
  await mergeStage(shop.stage(1))
  await enterStage(shop.stage(2))
  expect([noteOf('p1', 2).error, existsSync(join(shop.path, SPEC))]).toEqual([null, false])
})

test('also when they had merged it by way of a branch of their own', async () => {
  const shop = gitProject()
  await workOn(shop, 'a draft\n')
  shop.git('switch', '--quiet', '--create', 'trial', 'main')
  shop.commit('trial.txt', '')
  // The stage’s branch goes into `trial`, and that into main. The merge that is reverted therefore
  // names `trial` in its message, and the stage’s commits are found only among its ancestors.
  shop.git('merge', '--quiet', '--no-edit', PREMISE_BRANCH)
  shop.git('switch', '--quiet', 'main')
  shop.git('merge', '--quiet', '--no-ff', '--no-edit', 'trial')
  shop.git('revert', '--no-edit', '--mainline', '1', 'HEAD')

  await approveAll(shop, 1)
  expect([noteOf('p1', 1).error, shop.remote.at('main', SPEC)]).toEqual([null, 'a draft'])
})

test('a landed fix that somebody has reverted stays away from the stage’s branch, which had followed it', async () => {
  const shop = gitProject()
  const follow = () =>
    lockedGit(shop.checkout, handle => followBase(handle, shop.stage(7), 'plovin/stage-07-testing'))
  await enterStage(shop.stage(7))
  for (const file of ['other.html', 'page.html']) {
    shop.make(file, 'Mended')
    await commitStage(shop.stage(7), { subject: `fix: ${file}` })
  }
  // `HEAD` is the commit of page.html, the later of the two, so that one is brought to the base
  // branch. The other fix stays the branch’s own and must survive what follows.
  await landCommitOnBase(shop.stage(7), shop.git('rev-parse', 'HEAD'))
  await follow()
  const colleague = shop.colleague()
  // Main ends with the landed fix, so this takes back page.html. No `--mainline` is needed, as
  // what landed isn’t a merge.
  colleague.git('revert', '--no-edit', 'HEAD')
  colleague.git('push', '--quiet')
  shop.git('fetch', '--quiet')

  await follow()
  // The branch still has its original commit of page.html. Following main has to take the file
  // away regardless, while other.html, which nobody has reverted, stays.
  expect(['other.html', 'page.html'].map(file => existsSync(join(shop.path, file)))).toEqual([true, false])
})

test('a revert of a commit that never came here is in nobody’s way', async () => {
  const shop = gitProject()
  await workOn(shop, 'a spec\n')
  const colleague = shop.colleague()
  // Worded as git words a revert, but with the id of a commit that doesn’t exist in this
  // repository. Looking that commit up finds nothing, which must not stop the approval.
  const text = `Revert "Try"\n\nThis reverts commit ${'1'.repeat(40)}.`
  colleague.git('commit', '--quiet', '--allow-empty', '--message', text)
  colleague.git('push', '--quiet')
  shop.git('fetch', '--quiet')
  // Git refuses this for the branch that is checked out. It works here because `workOn` has left
  // the user on the stage’s branch.
  shop.git('branch', '--quiet', '--force', 'main', 'origin/main')

  await approveAll(shop, 1)
  expect([noteOf('p1', 1).error, shop.remote.at('main', SPEC)]).toEqual([null, 'a spec'])
})

test('what somebody has taken back of a stage stays away when its next round is approved', async () => {
  const shop = gitProject()
  // The first turn approves first.ts. In the second, `at` is 1: second.ts is committed, the merge
  // of the first round is reverted on main and pushed, and then the second round is approved. The
  // branch contains both files, yet only the new one may arrive.
  for (const [at, file] of ['first.ts', 'second.ts'].entries()) {
    Object.assign(shop.stage(7).stage, { status: 'running' })
    await enterStage(shop.stage(7))
    shop.make(file, 'x')
    await commitStage(shop.stage(7), { subject: `feat: ${file}` })
    if (at) {
      shop.git('switch', '--quiet', 'main')
      shop.git('revert', '--no-edit', '--mainline', '1', 'HEAD')
      shop.git('push', '--quiet')
    }
    await approveAll(shop, 7)
  }
  expect(shop.remote.git('ls-tree', '--name-only', 'main').split('\n')).toEqual(['README.md', 'second.ts'])
})

test.each<[string, (shop: GitProject) => Promise<unknown>]>([
  [
    'a fix that had landed',
    async shop => {
      await landCommitOnBase(shop.stage(7), shop.git('rev-parse', 'HEAD'))
    },
  ],
  [
    'what was approved once somebody had merged it',
    async shop => {
      shop.git('switch', '--quiet', 'main')
      shop.git('merge', '--quiet', '--ff-only', 'plovin/stage-07-testing')
      await approveAll(shop, 7)
    },
  ],
])('%s stays away when it was taken back', async (_, bring) => {
  const shop = gitProject()
  await enterStage(shop.stage(7))
  shop.make('page.html', 'Mended')
  await commitStage(shop.stage(7), { subject: 'fix: the page' })
  await bring(shop)

  const colleague = shop.colleague()
  // `%P` lists the parents with blanks between them, so a blank tells a merge. One of the two ways
  // may leave a merge at the end of main and the other a plain commit, and git wants `--mainline`
  // for a merge alone.
  const isMerge = colleague.git('log', '-1', '--format=%P').includes(' ')
  const ofMerge = isMerge ? ['--mainline', '1'] : []
  // The revert gets a later time than the approval, even if both are made within the same second.
  // Otherwise it could pass for one that the approval has overruled.
  withClockAhead(60_000, () => colleague.git('revert', '--no-edit', ...ofMerge, 'HEAD'))
  colleague.git('push', '--quiet')

  // Three occasions on which the file could come back: beginning the next stage, retrying the
  // merge, and returning to the stage whose branch still has the commit.
  await enterStage(shop.stage(8))
  await mergeStage(shop.stage(7))
  await enterStage(shop.stage(7))
  expect([
    existsSync(join(shop.path, 'page.html')),
    shop.remote.git('ls-tree', '--name-only', 'main'),
  ]).toEqual([false, 'README.md'])
})

test('a draft that the next stage has begun on is named with that one, also once it is off the base branch', async () => {
  const shop = gitProject()
  await workOn(shop, 'a draft\n')
  shop.git('switch', '--quiet', 'main')
  shop.git('merge', '--quiet', PREMISE_BRANCH)
  await enterStage(shop.stage(2))
  // Main is set back to what the remote has, so the draft is only on the branches of the two
  // stages. It still has to be named with stage 2, since approving that would publish it.
  shop.git('branch', '--quiet', '--force', 'main', 'origin/main')

  expect(await ownWork(shop.stage(2))).toMatchObject([{ subject: 'docs: the spec', isDraft: true }])
  expect(await ownWork(shop.stage(1))).toEqual([])
})

test('what an agent has committed itself is a draft, too', async () => {
  const shop = gitProject()
  await enterStage(shop.stage(7))
  // With these variables set, a plain `git commit` leaves the traces of an agent. They are removed
  // before the merge, which is the user’s own doing.
  for (const [name, value] of Object.entries(MARKS_AGENT)) vi.stubEnv(name, value)
  shop.commit('a.ts', 'by an agent\n')
  for (const name of Object.keys(MARKS_AGENT)) vi.stubEnv(name, undefined)
  shop.git('switch', '--quiet', 'main')
  shop.git('merge', '--quiet', 'plovin/stage-07-testing')

  await enterStage(shop.stage(9))
  expect(await ownWork(shop.stage(9))).toMatchObject([{ subject: 'Change a.ts', isDraft: true }])
  expect(shop.remote.subjects('main')).toEqual(['Change README.md'])

  await approveAll(shop, 7)
  expect([noteOf('p1', 7).error, shop.remote.at('main', 'a.ts')]).toEqual([null, 'by an agent'])
})

test('what somebody has added to the merge of an approval waits for the next one', async () => {
  const shop = gitProject()
  await workOn(shop, 'a spec\n')
  await approveAll(shop, 1)
  shop.write('wip.txt', 'not for anybody yet\n')
  shop.git('add', '--all')
  // The amended commit keeps the message of the approval’s merge, with its marks, but has one more
  // file. The message alone can’t prove that a commit is the application’s own.
  withClockAhead(60_000, () => shop.git('commit', '--quiet', '--amend', '--no-edit'))

  await enterStage(shop.stage(2))
  // The user is shown the merge under its usual subject, because it is that commit which now
  // carries their file. The remote keeps the merge as it was approved until the next approval.
  expect(await ownWork(shop.stage(2))).toMatchObject([{ subject: 'Merge stage 01 · premise into main' }])
  expect(shop.remote.git('ls-tree', '-r', '--name-only', 'main').split('\n')).toEqual([SPEC, 'README.md'])

  await approveAll(shop, 2)
  expect([noteOf('p1', 2).error, shop.remote.at('main', 'wip.txt')]).toEqual([null, 'not for anybody yet'])
})

test.each([
  ['with what they hadn’t committed', true],
  ['with its conflicts resolved', false],
])('a merge that somebody has committed %s is named with the approval: %s', async (_, isNamed) => {
  const shop = gitProject()
  await workOn(shop, 'ours\n')
  const colleague = shop.colleague()
  colleague.git('switch', '--quiet', PREMISE_BRANCH)
  colleague.commit(SPEC, 'theirs\n')
  colleague.git('push', '--quiet')
  shop.write(SPEC, 'ours again\n')
  await commitStage(shop.stage(1), wording)

  // README.md is changed by neither side, so git starts the merge in spite of the open change, and
  // `--all` then commits it within the merge. In the other case the merge has nothing but the
  // resolution of the conflict, and isn’t worth naming.
  if (isNamed) shop.write('README.md', 'A private shop\n')
  shop.git('fetch', '--quiet')
  expect(() => shop.git('merge', `origin/${PREMISE_BRANCH}`)).toThrow()
  shop.write(SPEC, 'both\n')
  shop.git('commit', '--quiet', '--all', '--no-edit')

  const theirs = { subject: `Change ${SPEC}` }
  const merge = { subject: `Merge remote-tracking branch 'origin/${PREMISE_BRANCH}' into ${PREMISE_BRANCH}` }
  expect(await ownWork(shop.stage(1))).toMatchObject(isNamed ? [merge, theirs] : [theirs])
})

test('what was approved is merged as it was, though somebody has amended it since', async () => {
  const shop = gitProject()
  const away = `${shop.remote.path}-away`
  renameSync(shop.remote.path, away)
  await workOn(shop, 'a spec\n')
  shop.approve(1, await noteApproved(shop.stage(1), []))
  shop.write('wip.txt', 'not for anybody yet\n')
  shop.git('add', '--all')
  // The amended commit replaces the approved one as the branch’s tip, so the approved one is on no
  // branch any more. The merge has to find it by the id in the approval and not by the branch’s
  // name.
  withClockAhead(60_000, () => shop.git('commit', '--quiet', '--amend', '--no-edit'))
  renameSync(away, shop.remote.path)

  expect(await mergeStage(shop.stage(1))).toBeNull()
  expect(shop.remote.git('ls-tree', '-r', '--name-only', 'main').split('\n')).toEqual([SPEC, 'README.md'])
  expect(shop.read('wip.txt')).toBe('not for anybody yet\n')
})

test.each([
  ['mergeStage', async (shop: GitProject) => void (await mergeStage(shop.stage(1)))],
  ['the next stage', async (shop: GitProject) => void (await enterStage(shop.stage(2)))],
])('what was approved elsewhere takes no commits along that somebody has made here: %s', async (_, bring) => {
  const shop = gitProject()
  await workOn(shop, 'a spec\n')
  shop.git('switch', '--quiet', 'main')
  shop.commit('wip.txt', 'not for anybody yet\n')
  shop.approve(1)

  await bring(shop)
  // The user’s main gets the approved text and keeps their commit, so it is ahead of the remote by
  // the latter. Stage 2 begins on it and then has to name it.
  expect([shop.at('main', SPEC), shop.at('main', 'wip.txt')]).toEqual(['a spec', 'not for anybody yet'])
  expect([shop.remote.at('main', SPEC), shop.remote.subjects('main')]).toEqual([
    'a spec',
    expect.not.arrayContaining(['Change wip.txt']),
  ])
  await enterStage(shop.stage(2))
  expect(await ownWork(shop.stage(2))).toMatchObject([{ subject: 'Change wip.txt' }])
})

test.each([
  ['mergeStage', async (shop: GitProject) => void (await mergeStage(shop.stage(1)))],
  ['the next stage', async (shop: GitProject) => void (await enterStage(shop.stage(2)))],
])('nor those that they have made on its branch: %s', async (_, bring) => {
  const shop = gitProject()
  await workOn(shop, 'a spec\n')
  // Here the commit is on top of the approved work on the same branch, and the approval names no
  // commits. What belongs to the stage has to be told from the commits themselves.
  shop.commit('wip.txt', 'not for anybody yet\n')
  const wip = shop.git('rev-parse', 'HEAD')
  shop.write('notes.txt', 'half written\n')
  shop.approve(1)
  await bring(shop)

  expect([shop.remote.at('main', SPEC), shop.remote.subjects('main')]).toEqual([
    'a spec',
    expect.not.arrayContaining(['Change wip.txt']),
  ])
  // Neither the branch nor the unfinished file is touched. The stage still counts as merged,
  // although its branch has a commit that main lacks.
  expect([shop.git('rev-parse', PREMISE_BRANCH), shop.read('notes.txt')]).toEqual([wip, 'half written\n'])
  expect((await describe(shop.project, shop.stage(1).stage)).merged).toBe(true)
})

test.each([
  ['here', (shop: GitProject) => shop],
  ['by a colleague', (shop: GitProject) => shop.colleague()],
])(
  'what is committed on a stage’s branch once that was merged isn’t approved by that: %s',
  async (_, cloneOf) => {
    const shop = gitProject()
    await workOn(shop, 'a spec\n')
    shop.approve(1)
    await mergeStage(shop.stage(1))
    const clone = cloneOf(shop)
    clone.git('switch', '--quiet', PREMISE_BRANCH)
    // Stamped a minute after the approval, as it would be in practice. Within the same second,
    // git’s times couldn’t tell it from the approved work.
    withClockAhead(60_000, () => clone.commit('late.txt', 'not for anybody yet\n'))
    clone.git('push', '--quiet')

    await mergeStage(shop.stage(1))
    expect(await describe(shop.project, shop.stage(1).stage)).toMatchObject({
      merged: true,
      error: null,
    })
    // The next stage begins from main with the approval’s merge at its end, and the late file
    // isn’t even in the folder.
    await enterStage(shop.stage(2))
    expect([shop.remote.subjects('main')[0], existsSync(join(shop.path, 'late.txt'))]).toEqual([
      'Merge stage 01 · premise into main',
      false,
    ])

    // The stage's next round goes on with it, and with what was approved since.
    shop.write('.vask/specs/features.json', '[]')
    await commitStage(shop.stage(2), wording)
    shop.approve(2)
    await mergeStage(shop.stage(2))
    Object.assign(shop.stage(1).stage, { status: 'running' })

    // Entering the stage again has to join two lines: its own branch with the late commit, and
    // main with stage 2. The late commit is then listed, so that the next approval can name it.
    await enterStage(shop.stage(1))
    expect([shop.read('late.txt'), shop.read('.vask/specs/features.json')]).toEqual([
      'not for anybody yet\n',
      '[]',
    ])
    expect(await ownWork(shop.stage(1))).toMatchObject([{ subject: 'Change late.txt' }])
  },
)

test.each([true, false])(
  'nor does it go along with a text that is approved anew (branch here: %s)',
  async isHere => {
    const shop = gitProject()
    await workOn(shop, 'a spec\n')
    shop.approve(1)
    await mergeStage(shop.stage(1))
    const colleague = shop.colleague()
    colleague.git('switch', '--quiet', PREMISE_BRANCH)
    withClockAhead(60_000, () => {
      colleague.write('late.txt', 'not for anybody yet\n')
      colleague.commit(SPEC, 'a late spec\n')
    })
    colleague.git('push', '--quiet')
    // The user is on main after the merge, so their branch can be deleted. What is left is the
    // remote’s branch with the late commits, and the approved text must not be built on those.
    if (!isHere) shop.git('branch', '--quiet', '-D', PREMISE_BRANCH)

    expect(
      await mergeStage(shop.stage(1), { files: [{ path: SPEC, content: 'approved anew\n' }] }),
    ).toBeNull()
    expect([shop.remote.at('main', SPEC), shop.remote.subjects('main')]).toEqual([
      'approved anew',
      expect.not.arrayContaining([`Change ${SPEC}`]),
    ])
  },
)

test.each<[string, (shop: GitProject) => Promise<unknown>]>([
  ['mergeStage', shop => mergeStage(shop.stage(1))],
  ['the next stage', shop => enterStage(shop.stage(2))],
  [
    'once the user has pulled it',
    shop => {
      // The user is on the stage’s branch here, so this brings the late commit into it. That it is
      // on this computer now doesn’t make it part of an approval given before.
      shop.git('pull', '--quiet')
      return mergeStage(shop.stage(1))
    },
  ],
])(
  'what a colleague pushes between an approval and its merge waits for the next one: %s',
  async (_, bring) => {
    const shop = gitProject()
    await workOn(shop, 'a spec\n')
    const colleague = shop.colleague()
    colleague.git('switch', '--quiet', PREMISE_BRANCH)
    colleague.commit('seen.txt', 'shown with the approval\n')
    colleague.git('push', '--quiet')
    await approvePushedWork(shop)
    colleague.commit('late.txt', 'not for anybody yet\n')
    colleague.git('push', '--quiet')

    await bring(shop)
    expect([shop.remote.at('main', SPEC), shop.remote.at('main', 'seen.txt')]).toEqual([
      'a spec',
      'shown with the approval',
    ])
    expect(shop.remote.subjects('main')).not.toContain('Change late.txt')

    // The late commit isn't lost: the stage's next round goes on with it.
    await mergeStage(shop.stage(1))
    Object.assign(shop.stage(1).stage, { status: 'running' })
    await enterStage(shop.stage(1))
    shop.write(SPEC, 'a better spec\n')

    await commitStage(shop.stage(1), wording)
    expect([shop.read('late.txt'), noteOf('p1', 1).error]).toEqual(['not for anybody yet\n', null])
    expect(await ownWork(shop.stage(1))).toMatchObject([{ subject: 'Change late.txt' }])
    expect(shop.remote.subjects('main')).not.toContain('Change late.txt')
  },
)

test('an approval elsewhere counts for all that it has merged, though an earlier one here never arrived', async () => {
  const shop = gitProject()
  await workOn(shop, 'a spec\n')
  // An approval that was only noted: nothing is merged, and the stage isn’t marked as approved.
  // The list that was kept for it ends at the first text, and must not limit what a later approval
  // elsewhere covers.
  await noteApproved(shop.stage(1), await ownWork(shop.stage(1), { shouldFetch: true }))
  const colleague = shop.colleague()
  colleague.git('switch', '--quiet', PREMISE_BRANCH)
  // The line with the project’s id makes this look like the application’s own commit of a new
  // round. The commit after it has no such mark and still belongs to what the colleague approved.
  colleague.git('commit', '--quiet', '--allow-empty', '--message', 'The next round\n\nPlovin-Project: p1')
  colleague.commit('theirs.txt', 'shown with their approval\n')
  colleague.git('push', '--quiet')
  shop.approve(1)

  expect(await mergeStage(shop.stage(1))).toBeNull()
  expect([noteOf('p1', 1).error, shop.remote.at('main', 'theirs.txt')]).toEqual([
    null,
    'shown with their approval',
  ])
})

test('so it does when that round was made here, and stands on what a colleague had pushed', async () => {
  const shop = gitProject()
  await workOn(shop, 'a spec\n')
  await noteApproved(shop.stage(1), await ownWork(shop.stage(1), { shouldFetch: true }))
  const colleague = shop.colleague()
  colleague.git('switch', '--quiet', PREMISE_BRANCH)
  colleague.commit('theirs.txt', 'shown with their approval\n')
  colleague.git('push', '--quiet')
  shop.git('switch', '--quiet', 'main')
  // The new round is committed here, on a branch that takes in what the colleague has pushed.
  // Their commit therefore lies beneath the application’s own newest one, and arrives with it.
  await workOn(shop, 'the next round\n')
  shop.approve(1)

  expect(await mergeStage(shop.stage(1))).toBeNull()
  expect([noteOf('p1', 1).error, shop.remote.at('main', SPEC), shop.remote.at('main', 'theirs.txt')]).toEqual(
    [null, 'the next round', 'shown with their approval'],
  )
})

test.each([
  ['mergeStage', 'a branch of their own', (shop: GitProject) => mergeStage(shop.stage(1))],
  ['mergeStage', 'none', (shop: GitProject) => mergeStage(shop.stage(1))],
  ['the next stage', 'a branch of their own', (shop: GitProject) => enterStage(shop.stage(2))],
  ['the next stage', 'none', (shop: GitProject) => enterStage(shop.stage(2))],
])(
  'so it does when they have approved it, and their computer never merged it: %s, with %s here',
  async (_, branch, bring) => {
    const shop = gitProject()
    await workOn(shop, 'a spec\n')
    const colleague = shop.colleague()
    colleague.git('switch', '--quiet', PREMISE_BRANCH)
    colleague.commit('seen.txt', 'shown with the approval\n')
    colleague.git('push', '--quiet')
    // The first of these commits was never pushed, and so is unknown here.
    shop.approve(1, ['1'.repeat(40), colleague.git('rev-parse', 'HEAD')])
    // Comes after the commit that the approval names. The remote’s branch can’t simply be merged
    // up to its tip: main gets the named commit, and this one stays where it was pushed.
    colleague.commit('late.txt', 'not for anybody yet\n')
    colleague.git('push', '--quiet')
    if (branch === 'none') {
      shop.git('switch', '--quiet', 'main')
      // Without a local branch, the approved commit is only reachable through the remote’s one.
      shop.git('branch', '--quiet', '-D', PREMISE_BRANCH)
    }

    await bring(shop)
    expect([shop.remote.at('main', SPEC), shop.remote.at('main', 'seen.txt')]).toEqual([
      'a spec',
      'shown with the approval',
    ])
    expect(shop.remote.subjects('main')).not.toContain('Change late.txt')
    expect(shop.remote.subjects(PREMISE_BRANCH)).toContain('Change late.txt')
  },
)

test.each([
  ['all of it', async () => {}],
  [
    'as much as the application',
    async (shop: GitProject) => {
      shop.write('more.txt', 'added to their merge\n')
      // The user’s own merge is amended by one more file and then followed by a commit of the
      // application. The approval names the last commit, and so covers what lies beneath.
      shop.git('add', '--all')
      withClockAhead(60_000, () => shop.git('commit', '--quiet', '--amend', '--no-edit'))
      await workOn(shop, 'the second round\n')
    },
  ],
])('nor does it wait in a later round when somebody has made %s themselves', async (_, goOn) => {
  const shop = gitProject()
  await workOn(shop, 'the first round\n')
  await approveAll(shop, 1)
  Object.assign(shop.stage(1).stage, { status: 'running' })
  await enterStage(shop.stage(1))
  shop.git('switch', '--quiet', '--create', 'theirs')
  // Committed on a side branch and merged with `--no-ff`, so it is reached through the second
  // parent of that merge. Following first parents alone would miss it.
  shop.commit('seen.txt', 'shown with the approval\n')
  shop.git('switch', '--quiet', PREMISE_BRANCH)
  shop.git('merge', '--quiet', '--no-ff', '--no-edit', 'theirs')
  await goOn(shop)
  shop.approve(1, [shop.git('rev-parse', 'HEAD')])

  expect(await mergeStage(shop.stage(1))).toBeNull()
  expect(shop.remote.at('main', 'seen.txt')).toBe('shown with the approval')
})

test('what was approved without a network arrives though a colleague’s computer has merged the rest before', async () => {
  const shop = gitProject()
  await workOn(shop, 'a spec\n')
  const colleague = shop.colleague()
  shop.commit('seen.txt', 'shown with the approval\n')
  shop.approve(1, await noteApproved(shop.stage(1), await ownWork(shop.stage(1))))
  // The colleague’s merge has the marks of the same stage, but contains the branch only as it was
  // pushed, without seen.txt. Finding such a merge on main therefore doesn’t prove that this
  // computer’s approval has arrived.
  mergePremise(colleague, `origin/${PREMISE_BRANCH}`)
  colleague.git('push', '--quiet')
  shop.commit('late.txt', 'not for anybody yet\n')

  await enterStage(shop.stage(2))
  expect(shop.remote.at('main', 'seen.txt')).toBe('shown with the approval')
  expect(shop.remote.subjects('main')).not.toContain('Change late.txt')
})

test('what a colleague has approved and couldn’t push is missed here until it has arrived in some form', async () => {
  const shop = gitProject()
  // A minute in the past, so that this commit is older than the approval. `sinceApproval` searches
  // with `--since`, and an equal time could make the first text pass for the missing one.
  vi.stubEnv('GIT_COMMITTER_DATE', new Date(Date.now() - 60_000).toISOString())
  await workOn(shop, 'a spec\n')
  vi.stubEnv('GIT_COMMITTER_DATE', undefined)
  const colleague = shop.colleague()
  colleague.git('switch', '--quiet', PREMISE_BRANCH)
  colleague.write(SPEC, 'a better spec\n')
  colleague.git('commit', '--quiet', '--all', '--message', 'docs: better', '--message', PREMISE_MARKS)
  const pushed = colleague.git('rev-parse', 'HEAD~1')
  shop.approve(1, [pushed])

  // A single commit in the approval means that the remote had it, so there is nothing to look for
  // and the result is null before anything is fetched.
  expect(await describeMissingWork(shop.stage(1))).toBeNull()
  // With a second commit, the first one still had to be pushed. `sha` doesn’t find it here, and
  // main has no commit of the stage since the approval, which gives the sentence below.
  shop.approve(1, [colleague.git('rev-parse', 'HEAD'), pushed])
  await enterStage(shop.stage(2))
  expect(await describeMissingWork(shop.stage(1))).toBe(
    'The last of stage 01 · premise isn’t on main yet: it was approved on another computer, which hasn’t pushed it. What is done now goes on without it.',
  )

  colleague.git('switch', '--quiet', 'main')
  colleague.git('pull', '--quiet')
  // The copy has another id, so `sha` still finds nothing. It keeps the message with its marks,
  // though, and gets a new committer’s time, so the search of main since the approval finds it.
  colleague.git('cherry-pick', PREMISE_BRANCH)
  colleague.git('push', '--quiet')

  expect(await describeMissingWork(shop.stage(1))).toBeNull()
})

test('what a colleague pushes before a failed merge is tried again waits, too', async () => {
  const shop = gitProject()
  await workOn(shop, 'a spec\n')
  await approvePushedWork(shop)
  const away = `${shop.remote.path}-away`
  renameSync(shop.remote.path, away)

  const files = [{ path: SPEC, content: 'as approved\n' }]
  // The approved text is merged here, but can’t leave. The second attempt gets the same files and
  // has to publish what is waiting instead of starting over from the remote’s branch, which has
  // moved meanwhile.
  expect(await mergeStage(shop.stage(1), { files })).toContain('Couldn’t push main')
  renameSync(away, shop.remote.path)

  const colleague = shop.colleague()
  colleague.git('switch', '--quiet', PREMISE_BRANCH)
  colleague.commit('late.txt', 'not for anybody yet\n')
  colleague.git('push', '--quiet')

  expect(await mergeStage(shop.stage(1), { files })).toBeNull()
  expect(shop.remote.at('main', SPEC)).toBe('as approved')
  expect(shop.remote.subjects('main')).not.toContain('Change late.txt')
})

test('nor does it go along when they push it at the very moment of the merge', async () => {
  const shop = gitProject()
  await workOn(shop, 'a spec\n')
  const colleague = shop.colleague()
  colleague.git('switch', '--quiet', PREMISE_BRANCH)
  colleague.commit('late.txt', 'not for anybody yet\n')
  // The commit is put on the remote under another ref first, so that the hook can move the branch
  // to it without receiving anything.
  colleague.git('push', '--quiet', 'origin', 'HEAD:refs/tmp/late')
  // Git refuses to change refs while a push is still in quarantine, and knows that from this
  // variable. Without it, the branch moves in the middle of the push, and the push is refused
  // because the remote’s branch isn’t where it was.
  const move = `env -u GIT_QUARANTINE_PATH git update-ref refs/heads/${PREMISE_BRANCH} refs/tmp/late`
  onPush(shop, 'pre-receive', `[ $ref != refs/heads/${PREMISE_BRANCH} ] || ${move}`)
  shop.approve(1)

  const files = [{ path: SPEC, content: 'as approved\n' }]
  // The refused push of the stage’s branch is no trouble: `pushStageBranch` gives null when the
  // remote has moved, since main has the approved text already.
  expect([await mergeStage(shop.stage(1), { files }), noteOf('p1', 1).error]).toEqual([null, null])
  expect([shop.remote.at('main', SPEC), shop.remote.subjects(PREMISE_BRANCH)[0]]).toEqual([
    'as approved',
    'Change late.txt',
  ])
  expect(shop.remote.subjects('main')).not.toContain('Change late.txt')
})

test.each(['--no-edit', '--reset-author'])(
  'what somebody has added to a stage’s own commit is named before an approval, too (%s)',
  async how => {
    const shop = gitProject()
    await workOn(shop, 'a spec\n')
    expect(await ownWork(shop.stage(1))).toEqual([])

    shop.write('wip.txt', 'not for anybody yet\n')
    shop.git('add', '--all')
    withClockAhead(60_000, () => shop.git('commit', '--quiet', '--amend', '--no-edit', how))

    expect(await ownWork(shop.stage(1))).toMatchObject([{ subject: wording.subject }])

    // A colleague is shown it as well, once the stage has gone on.
    shop.git('push', '--quiet', '--force', 'origin', `HEAD~1:${PREMISE_BRANCH}`)
    shop.write(SPEC, 'a better spec\n')
    await commitStage(shop.stage(1), { subject: 'docs: better' })
    const { path } = shop.colleague()
    // The same stage, seen from the colleague’s clone. There nothing is known of the amending but
    // the commits themselves.
    const theirs = { ...shop.stage(1), checkout: { path, display: path } }
    expect(await ownWork(theirs)).toMatchObject([{ subject: wording.subject }])
  },
)

test('what was added to a commit that had been pushed is named on other computers, also when git has pushed it', async () => {
  const shop = gitProject()
  await workOn(shop, 'a spec\n')
  shop.write('wip.txt', 'not for anybody yet\n')
  shop.git('add', '--all')
  const times = ['GIT_AUTHOR_DATE', 'GIT_COMMITTER_DATE']
  const later = new Date(Date.now() + 60_000).toISOString()
  for (const time of times) vi.stubEnv(time, later)
  // `--reset-author` takes the author’s time anew as well, so both times are the same, as in a
  // commit that was never amended. Comparing the two therefore tells nothing here.
  shop.git('commit', '--quiet', '--amend', '--no-edit', '--reset-author')
  for (const time of times) vi.stubEnv(time, undefined)
  // The first version is on the remote, so git has to merge it before it can push. Both versions
  // are then in the history that the colleague gets, and the changed one has to be named.
  shop.git('pull', '--quiet', '--no-rebase', '--no-edit', 'origin', PREMISE_BRANCH)
  shop.git('push', '--quiet', 'origin', PREMISE_BRANCH)

  const { path } = shop.colleague()
  const theirs = { ...shop.stage(1), checkout: { path, display: path } }
  expect(await ownWork(theirs)).toMatchObject([{ subject: wording.subject }])
})

test('a commit or merge that the repository’s own check refuses says so, and where to mend it', async () => {
  const shop = gitProject()
  await enterStage(shop.stage(1))
  // As ESLint says it.
  const check = `#!/bin/sh
echo
echo src/pay.js
echo "  3:7  error  'price' is never used  no-unused-vars"
echo
echo "✖ 1 problem (1 error, 0 warnings)"
exit 1
`
  const told =
    "src/pay.js 3:7 error 'price' is never used no-unused-vars ✖ 1 problem (1 error, 0 warnings). Mend that in ~/Plovin/shop, then retry."
  writeFileSync(join(shop.path, '.git/hooks/pre-commit'), check, { mode: 0o755 })
  shop.write(SPEC, 'a spec\n')
  await commitStage(shop.stage(1), wording)
  expect(noteOf('p1', 1).error).toBe(
    `The repository’s own check (pre-commit) has refused the commit: ${told}`,
  )

  // Git runs `pre-merge-commit` for a merge and `pre-commit` for an ordinary commit. Renaming the
  // file lets the document through and makes the same check stop the merge.
  renameSync(join(shop.path, '.git/hooks/pre-commit'), join(shop.path, '.git/hooks/pre-merge-commit'))
  await approveAll(shop, 1)
  expect(noteOf('p1', 1).error).toBe(
    `The repository’s own check has refused to merge ${PREMISE_BRANCH} into main: ${told}`,
  )
})

test('a check of the repository that adds all files publishes none of the user’s', async () => {
  const shop = gitProject()
  await enterStage(shop.stage(1))
  // The check changes app.ts and then stages whatever is in the folder. The files below cover the
  // cases: a tracked one with changes, an untracked one, one that is staged, and the work itself.
  const check = '#!/bin/sh\ngrep -q formatted app.ts || echo "// formatted" >> app.ts\ngit add --all\n'
  writeFileSync(join(shop.path, '.git/hooks/pre-commit'), check, { mode: 0o755 })
  shop.write('README.md', 'Half a thought\n')
  shop.write('salaries.txt', 'private\n')
  shop.write('prices.txt', 'staged\n')
  shop.git('add', 'prices.txt')
  shop.make('app.ts', 'app\n')

  await commitStage(shop.stage(1), wording, { paths: ['app.ts'] })
  await commitFiles(shop.stage(1), wording, [{ path: SPEC, content: 'a spec\n' }])
  expect(shop.remote.at(shop.branch(), 'app.ts')).toBe('app\n// formatted')
  const committed = shop.remote.git('diff', '--name-only', 'main', shop.branch())
  expect(committed.split('\n')).toEqual([SPEC, 'app.ts'])
  // The user’s index and folder are as before: prices.txt is still staged, README.md still
  // changed. The formatted app.ts is in neither list, as it was committed the way the check left
  // it.
  expect(shop.git('diff', '--cached', '--name-only')).toBe('prices.txt')
  expect(shop.git('diff', '--name-only')).toBe('README.md')
})

test('what a check of the repository formats in the folder only is in the next commit', async () => {
  const shop = gitProject()
  await enterStage(shop.stage(1))
  const check = '#!/bin/sh\ngrep -q formatted app.ts || echo "// formatted" >> app.ts\n'
  writeFileSync(join(shop.path, '.git/hooks/pre-commit'), check, { mode: 0o755 })
  shop.make('app.ts', 'app\n')
  // The check formats the file but doesn’t stage it, so the first commit has the text as it was
  // handed over. The second turn finds the formatted file in the folder and commits that.
  for (const text of ['app', 'app\n// formatted']) {
    await commitStage(shop.stage(1), wording, { paths: ['app.ts'] })
    expect(shop.remote.at(shop.branch(), 'app.ts')).toBe(text)
  }
})

test('whose own main conflicts with what was approved reads what to merge, also while that waits for its push', async () => {
  const shop = gitProject()
  await workOn(shop, 'approved\n')
  shop.git('switch', '--quiet', 'main')
  shop.commit(SPEC, 'mine\n')
  const away = `${shop.remote.path}-away`
  renameSync(shop.remote.path, away)
  await approveAll(shop, 1)
  const how = howToMerge('plovin/base/main', 'main')
  // Two reasons in one message: `following` tells why the user’s main couldn’t follow, and then
  // comes the failed push. `mergeStage` joins them by a blank, and drops one if both are the same.
  const sentence = `changed ${SPEC}, too. Merge plovin/base/main into main in ~/Plovin/shop, then retry. ${how} Couldn’t push main: `
  expect(noteOf('p1', 1).error).toContain(sentence)

  // The approved state waits on a branch of its own, `plovin/base/main`. The user merges it and
  // keeps their own text, which settles their main but must not change what is published.
  shop.git('merge', '--quiet', '--strategy-option=ours', '--no-edit', 'plovin/base/main')
  renameSync(away, shop.remote.path)
  expect(await mergeStage(shop.stage(1))).toBeNull()
  expect([noteOf('p1', 1).error, shop.remote.at('main', SPEC), shop.at('main', SPEC)]).toEqual([
    null,
    'approved',
    'mine',
  ])
})

test('what waits for its push and conflicts with what others have pushed arrives once the user has merged the two', async () => {
  const shop = gitProject()
  await workOn(shop, 'ours\n')
  const away = `${shop.remote.path}-away`
  renameSync(shop.remote.path, away)
  await approveAll(shop, 1)
  renameSync(away, shop.remote.path)
  const colleague = shop.colleague()
  colleague.commit(SPEC, 'theirs\n')
  colleague.git('push', '--quiet')

  const sentence = `both have changed ${SPEC}. Merge origin/main into main in ~/Plovin/shop, then retry.`
  expect(await mergeStage(shop.stage(1))).toContain(sentence)
  shop.git('switch', '--quiet', 'main')
  shop.commit('wip.txt', 'not for anybody yet\n')
  // The user resolves the conflict on their main, on top of a commit of their own. The result for
  // the conflicting file is taken over, and wip.txt is left out.
  shop.git('merge', '--quiet', '--strategy-option=ours', '--no-edit', 'origin/main')

  expect(await mergeStage(shop.stage(1))).toBeNull()
  expect([noteOf('p1', 1).error, shop.remote.at('main', SPEC)]).toEqual([null, 'ours'])
  expect(shop.remote.subjects('main')).not.toContain('Change wip.txt')
})

test('nor does that publish what the user has committed in the same file, unless everybody may have it', async () => {
  const shop = gitProject()
  const text = (first: string, last: string) => `${first}${'\n'.repeat(9)}${last}\n`
  shop.commit('a.txt', text('', ''))
  shop.git('push', '--quiet')
  const colleague = shop.colleague()
  colleague.commit('a.txt', text('', 'theirs'))
  await enterStage(shop.stage(7))
  shop.make('a.txt', text('', 'ours'))
  await commitStage(shop.stage(7), wording)
  shop.git('switch', '--quiet', 'main')
  shop.commit('a.txt', text('private', ''))
  const away = `${shop.remote.path}-away`
  renameSync(shop.remote.path, away)
  await approveAll(shop, 7)
  renameSync(away, shop.remote.path)
  colleague.git('push', '--quiet')

  expect(await mergeStage(shop.stage(7))).toContain(howToMerge('origin/main', 'main'))
  expect(() => shop.git('merge', 'origin/main')).toThrow()
  // The resolved file also has the user’s private first line. It can’t be published as it is, nor
  // split for sure, so the merge stops and says so, and the remote keeps the colleague’s version.
  shop.commit('a.txt', text('private', 'both'))
  expect(await mergeStage(shop.stage(7))).toContain('a.txt has your own changes from main, too')
  expect(shop.remote.at('main', 'a.txt')).toContain('theirs')

  // By pushing main themselves, the user gives the private line to everybody. After that nothing
  // stands in the way.
  shop.git('push', '--quiet', 'origin', 'main')
  expect(await mergeStage(shop.stage(7))).toBeNull()
})

test('a remote that was made with files of its own, and is added later, gets what was approved once the user has merged the two', async () => {
  const shop = gitProject()
  const website = shop.colleague()
  // An orphan branch has no parent, so this main has no commit in common with the shop’s. It is
  // what a hosting service leaves when it creates a repository with a license in it.
  website.git('switch', '--quiet', '--orphan', 'new')
  website.commit('LICENSE', 'MIT')
  website.git('push', '--quiet', '--force', 'origin', 'new:main')
  shop.git('remote', 'remove', 'origin')
  await workOn(shop, 'a spec\n')
  await approveAll(shop, 1)

  shop.git('remote', 'add', 'origin', '../remote.git')
  const advice = await mergeStage(shop.stage(1))
  expect(advice).toContain('main on the remote has begun on its own, without what is in ~/Plovin/shop.')
  const [, merge] = /“git (merge .+?)”/.exec(advice!)!
  // Git refuses to merge unrelated histories unless it is told to. The command from the message
  // has to allow that, or this line throws.
  shop.git(...merge!.split(' '))
  expect(await mergeStage(shop.stage(1))).toBeNull()
  const files = ['.vask', 'LICENSE', 'README.md']
  expect(shop.remote.git('ls-tree', '--name-only', 'main').split('\n')).toEqual(files)
})

test('a stage’s files stay in the folder while they are merged', async () => {
  const shop = gitProject()
  await workOn(shop, 'a spec\n')
  const hook = join(shop.path, '.git/hooks/post-checkout')
  // Git runs this after each checkout. If the document were missing from the folder at such a
  // moment, the hook would write a log beside itself, and no such log may exist in the end. A
  // running editor or agent would notice a file that vanishes briefly.
  writeFileSync(hook, `#!/bin/sh\n[ -e ${SPEC} ] || echo gone >> "$0.log"\n`, { mode: 0o755 })
  shop.approve(1)
  await mergeStage(shop.stage(1))
  expect([shop.branch(), shop.read(SPEC), existsSync(`${hook}.log`)]).toEqual(['main', 'a spec\n', false])
})

test('a protected base branch keeps the merge here until it may be pushed', async () => {
  const shop = gitProject()
  await workOn(shop, 'a spec\n')
  onPush(
    shop,
    'pre-receive',
    '[ $ref != refs/heads/main ] || { echo "error: main is protected: open a pull request" >&2; exit 1; }',
  )
  shop.approve(1)

  await mergeStage(shop.stage(1))
  // The hook’s text reaches the user without its leading “error:”, so the sentence reads on from
  // “Couldn’t push main”.
  expect(noteOf('p1', 1).error).toBe('Couldn’t push main: main is protected: open a pull request')
  // The stage counts as merged, since the user has it on their main. The two commits that wait are
  // the stage’s own and the merge.
  expect(await describe(shop.project, shop.stage(1).stage)).toMatchObject({ merged: true, unpushed: 2 })
  expect(shop.at('main', SPEC)).toBe('a spec')

  // The shell’s command that does nothing. It replaces the script that refused main.
  onPush(shop, 'pre-receive', ':')
  await mergeStage(shop.stage(1))
  expect(noteOf('p1', 1).error).toBeNull()
  expect(shop.remote.at('main', SPEC)).toBe('a spec')
})

test('what a colleague has pushed to the stage’s branch is approved with the rest, or stops the approval', async () => {
  const shop = gitProject()
  await workOn(shop, 'a spec\n')
  const colleague = shop.colleague()
  colleague.git('switch', '--quiet', PREMISE_BRANCH)
  colleague.commit('review.md', 'theirs\n')
  colleague.git('push', '--quiet')

  // Nothing was fetched since the colleague’s push, so nothing is listed. With `shouldFetch` their
  // commit shows up.
  expect(await ownWork(shop.stage(1))).toEqual([])
  expect(await ownWork(shop.stage(1), { shouldFetch: true })).toMatchObject([{ subject: 'Change review.md' }])

  shop.write(SPEC, 'a better spec\n')
  await commitStage(shop.stage(1), wording)
  expect(noteOf('p1', 1).error).toBeNull()
  expect([shop.remote.at(PREMISE_BRANCH, SPEC), shop.remote.at(PREMISE_BRANCH, 'review.md')]).toEqual([
    'a better spec',
    'theirs',
  ])

  colleague.git('pull', '--quiet')
  colleague.commit(SPEC, 'their spec\n')
  colleague.git('push', '--quiet')
  const theirs = colleague.git('rev-parse', 'HEAD')
  shop.write(SPEC, 'our spec\n')
  await commitStage(shop.stage(1), wording)
  const how = howToMerge(`origin/${PREMISE_BRANCH}`, PREMISE_BRANCH)
  const message = `What others have pushed to ${PREMISE_BRANCH} conflicts with the work here in ${SPEC}. Merge origin/${PREMISE_BRANCH} into it in ~/Plovin/shop, then retry. ${how}`
  expect(noteOf('p1', 1).error).toBe(`Couldn’t push ${PREMISE_BRANCH}: ${message}`)

  // The approval stops with the sentence that the failed push gave before. It stops before
  // anything is merged: the folder has no half-done merge, main has nothing new, and the remote’s
  // branch still ends with the colleague’s commit.
  await expect(noteApproved(shop.stage(1), await ownWork(shop.stage(1)))).rejects.toThrow(message)
  expect([shop.status(), shop.read(SPEC), shop.remote.subjects('main')]).toEqual([
    '',
    'our spec\n',
    ['Change README.md'],
  ])
  expect(shop.remote.git('rev-parse', PREMISE_BRANCH)).toBe(theirs)
})

test('two designs are never merged line by line', async () => {
  const shop = gitProject()
  const branch = 'plovin/stage-04-screen-flow'
  const file = '.vask/design/design.pen'
  // Ten lines: the first, the letters a to h, and the last. Git would merge a change to the first
  // with one to the last without a word, which is what must not happen to a design.
  const drawn = (first: string, last: string) => [first, ...'abcdefgh', last].join('\n')
  const commit = async (text: string) => {
    shop.make(file, text)
    await commitStage(shop.stage(4), wording)
  }
  await enterStage(shop.stage(4))
  await commit(drawn('one', 'last'))
  const colleague = shop.colleague()
  colleague.git('switch', '--quiet', branch)
  colleague.commit('notes.md', 'Only theirs')
  colleague.git('push', '--quiet')

  // The colleague has touched another file only, so the two sides are joined as usual.
  await commit(drawn('ours', 'last'))
  expect([noteOf('p1', 4).error, shop.remote.at(branch, 'notes.md')]).toEqual([null, 'Only theirs'])

  colleague.git('pull', '--quiet')
  colleague.commit(file, drawn('ours', 'theirs'))
  colleague.git('push', '--quiet')
  shop.write('mine.txt', 'Not committed')

  // One side changes the first line, the other the last, and still it is a conflict. The commit
  // itself is made here and stays; only the joining with the remote fails, and the user’s open
  // file is left alone.
  await commit(drawn('ours again', 'last'))
  expect(noteOf('p1', 4).error).toContain(`conflicts with the work here in ${file}. Merge`)
  expect([shop.read(file), shop.read('mine.txt')]).toEqual([drawn('ours again', 'last'), 'Not committed'])
  expect(shop.subjects('HEAD')[0]).toBe('docs: the spec')
})

test('a colleague’s approved text reaches the base branch though an older draft is here', async () => {
  const shop = gitProject()
  await workOn(shop, 'a draft\n')
  const colleague = shop.colleague()
  colleague.git('switch', '--quiet', PREMISE_BRANCH)
  colleague.commit(SPEC, 'as approved\n')
  colleague.git('push', '--quiet')
  // Approved elsewhere, so no commits are named. The branch here ends with the draft, and the
  // newer text is only on the remote’s branch. Entering stage 2 has to prefer the latter.
  shop.approve(1)

  await enterStage(shop.stage(2))
  expect(shop.remote.at('main', SPEC)).toBe('as approved')
})

test.each([
  ['goes on with what was approved', 1, 2, 2, 'from here'],
  ['is of a later run than what was approved', 0, 2, 1, 'from here'],
  ['is of an earlier run than what was approved', 0, 1, 2, 'approved'],
])('work that %s is taken for that, whatever clocks say', async (_, shared, run, theirRun, expected) => {
  const shop = gitProject()
  const commit = async (text: string, number: number) => {
    await enterStage(shop.stage(1))
    shop.make(SPEC, `${text}\n`)
    await commitStage(shop.stage(1), { subject: 'docs: the spec', run: { id: '', number } })
  }
  if (shared) await commit('approved', shared)
  const colleague = shop.colleague()
  // Whoever has the later work has a clock that lags behind.
  const isLater = expected === 'from here'
  // Two hours, against whoever is later: when the work here is, the approved merge gets a time
  // ahead of it, and otherwise one behind. Choosing by time would give the wrong text in each of
  // the three cases.
  withClockAhead(isLater ? 7_200_000 : -7_200_000, () => {
    const marks = `${PREMISE_MARKS}\nPlovin-Run: ${theirRun}`
    colleague.git('switch', '--quiet', '--create', 'theirs', shared ? `origin/${PREMISE_BRANCH}` : 'main')
    if (!shared) {
      colleague.write(SPEC, 'approved\n')
      colleague.git('add', '--all')
      colleague.git('commit', '--quiet', '--message', 'docs: the spec', '--message', marks)
    }
    colleague.git('switch', '--quiet', 'main')
    mergePremise(colleague, 'theirs')
  })
  await commit('from here', run)
  shop.git('switch', '--quiet', 'main')
  // Pushed only now, so the commit here was made without knowing of the approved merge, and
  // entering the stage is what brings the two together.
  colleague.git('push', '--quiet', 'origin', 'main')

  await enterStage(shop.stage(1))
  expect(shop.read(SPEC)).toBe(`${expected}\n`)
})

test('what is approved arrives though the clock of whoever approved the last round is ahead', async () => {
  const shop = gitProject()
  await workOn(shop, 'the first round\n')
  const colleague = shop.colleague()
  // The merge of the first round is dated two hours ahead, so the second round seems older than
  // it. A search for work since that merge must not conclude from the times that there is nothing
  // new.
  withClockAhead(7_200_000, () => {
    mergePremise(colleague, `origin/${PREMISE_BRANCH}`)
  })
  colleague.git('push', '--quiet')
  await workOn(shop, 'the second round\n')
  await approveAll(shop, 1)
  expect([noteOf('p1', 1).error, shop.remote.at('main', SPEC)]).toEqual([null, 'the second round'])
})

test('what others have brought to the base branch as it was approved is left as it is', async () => {
  const shop = gitProject()
  await workOn(shop, 'a draft\n')
  shop.approve(1)
  await mergeStage(shop.stage(1))
  const colleague = shop.colleague()
  colleague.commit(SPEC, 'approved again\n')
  colleague.git('push', '--quiet')
  // Both refs are compared, since neither may move: main has the approved text already, and so a
  // merge or a push of the stage’s branch would only add empty commits.
  const before = shop.remote.git('rev-parse', 'main', PREMISE_BRANCH)

  await mergeStage(shop.stage(1), { files: [{ path: SPEC, content: 'approved again\n' }] })
  expect([noteOf('p1', 1).error, shop.remote.git('rev-parse', 'main', PREMISE_BRANCH)]).toEqual([
    null,
    before,
  ])
})

test('a stage’s next round arrives where the remote takes no push by force', async () => {
  const shop = gitProject()
  // The remote now refuses a push that isn’t a plain step forward, as many protected ones do. The
  // next round can’t just replace the old branch there.
  shop.remote.git('config', 'receive.denyNonFastForwards', 'true')
  await workOn(shop, 'the first draft\n')
  const draft = shop.git('rev-parse', 'HEAD')
  // Another machine’s work was approved in its place.
  const other = shop.colleague()
  other.git('switch', '--quiet', '--create', 'theirs')
  other.commit(SPEC, 'as approved\n')
  other.git('switch', '--quiet', 'main')
  mergePremise(other, 'theirs')
  other.git('push', '--quiet')

  shop.approve(1)
  await enterStage(shop.stage(2))
  await enterStage(shop.stage(1))
  expect(shop.read(SPEC)).toBe('as approved\n')

  Object.assign(shop.stage(1).stage, { status: 'running' })
  shop.write(SPEC, 'the next round\n')
  await commitStage(shop.stage(1), wording)
  expect(noteOf('p1', 1).error).toBeNull()
  expect(shop.remote.at(PREMISE_BRANCH, SPEC)).toBe('the next round')
  // The common ancestor of the draft and the branch is the draft itself, so the new round contains
  // it in its history. That is what makes the push a step forward, though the draft’s text isn’t
  // used.
  expect(shop.remote.git('merge-base', draft, PREMISE_BRANCH)).toBe(draft)
})

test('what is approved without a network arrives though somebody has tried it out on main meanwhile and taken it off', async () => {
  const shop = gitProject()
  await workOn(shop, 'a spec\n')
  const colleague = shop.colleague()
  const away = `${shop.remote.path}-away`
  renameSync(shop.remote.path, away)
  await approveAll(shop, 1)
  renameSync(away, shop.remote.path)
  // The stage’s commits are on main by this, and the revert takes their content off again. For git
  // the approved work is merged, so it would bring nothing, though the approval was given and
  // still waits.
  colleague.git('merge', '--quiet', '--ff', `origin/${PREMISE_BRANCH}`)
  colleague.git('revert', '--no-edit', 'HEAD')
  colleague.git('push', '--quiet')

  await publishApproved(shop.project)
  expect([shop.remote.at('main', SPEC), shop.at('main', SPEC)]).toEqual(['a spec', 'a spec'])
})

test('what a colleague has approved is on the user’s main though they had tried it out there and taken it off', async () => {
  const shop = gitProject()
  await workOn(shop, 'a spec\n')
  shop.git('switch', '--quiet', 'main')
  shop.git('merge', '--quiet', '--no-ff', '--no-edit', PREMISE_BRANCH)
  // The trial and its revert are on the user’s own main. When the approved main is merged into
  // that, the stage’s commits are known there and the revert would win, so the text has to be
  // restored for it.
  shop.git('revert', '--no-edit', '--mainline', '1', 'HEAD')
  shop.commit('own.txt', '')
  const colleague = shop.colleague()
  mergePremise(colleague, `origin/${PREMISE_BRANCH}`)
  colleague.git('push', '--quiet')

  shop.approve(1)
  await enterStage(shop.stage(2))
  expect(shop.read(SPEC)).toBe('a spec\n')
})

test('a new project doesn’t go on with the draft of an older one on the same repository', async () => {
  const shop = gitProject()
  await workOn(shop, 'the old project’s draft\n')
  const target = { ...shop.stage(1), project: { ...shop.project, id: 'prj_0123456789' } }
  // `ownBranch` drops the underscore from the id and takes the last eight characters, which gives
  // 23456789. It does so because the commits on the shared name belong to another project, `p1`,
  // and aren’t on the base branch.
  expect(await enterStage(target)).toBe(`${PREMISE_BRANCH}-23456789`)

  await commitFiles(target, wording, [{ path: SPEC, content: 'the new one’s\n' }])
  shop.approve(1)
  await mergeStage(target)
  expect(shop.remote.at('main', SPEC)).toBe('the new one’s')
  expect(shop.remote.at(PREMISE_BRANCH, SPEC)).toBe('the old project’s draft')
  expect(await readStageFile(target, SPEC)).toBe('the new one’s\n')

  // The new project's branch keeps its name, also when the one of the older project is gone.
  shop.git('branch', '--quiet', '-D', PREMISE_BRANCH)
  // The project’s own branch exists, and `ownBranch` returns that name before it looks at the
  // shared one. Otherwise the project would lose sight of its work once the old branch is deleted.
  expect((await describe(target.project, target.stage)).branch).toBe(`${PREMISE_BRANCH}-23456789`)
})

test('nor does it publish that draft where somebody has merged it to try it out, but what was approved of it', async () => {
  const shop = gitProject()
  const next = { ...shop.stage(2), project: { ...shop.project, id: 'prj_0123456789' } }
  await workOn(shop, 'the old project’s draft\n')
  shop.git('switch', '--quiet', 'main')
  shop.git('merge', '--quiet', '--no-ff', '--no-edit', PREMISE_BRANCH)

  await enterStage(next)
  expect(shop.remote.subjects('main')).toEqual(['Change README.md'])

  shop.git('switch', '--quiet', 'main')
  // Takes the trial off the user’s main again, so the old project’s stage can be approved
  // properly. That approval happens without the remote, and is left for the new project to
  // publish.
  shop.git('reset', '--quiet', '--hard', 'HEAD~1')
  renameSync(shop.remote.path, `${shop.remote.path}-away`)
  await approveAll(shop, 1)
  renameSync(`${shop.remote.path}-away`, shop.remote.path)
  await enterStage(next)
  expect([noteOf(next.project.id, 2).error, shop.remote.at('main', SPEC)]).toEqual([
    null,
    'the old project’s draft',
  ])
})

test('a merged branch is deleted when the user wants that, unless somebody has gone on with it', async () => {
  const shop = gitProject({ deleteBranchAfterMerge: true })
  await workOn(shop, 'a spec\n')
  shop.approve(1)
  await mergeStage(shop.stage(1))
  // `--all` includes the remote’s branches as known here, so the pattern finds none on either
  // side.
  expect(shop.git('branch', '--all', '--list', `*${PREMISE_BRANCH}`)).toBe('')
  expect(await describe(shop.project, shop.stage(1).stage)).toMatchObject({
    merged: true,
    exists: false,
  })

  const second = 'plovin/stage-02-features'
  await enterStage(shop.stage(2))
  await commitStage(shop.stage(2), wording)
  // As soon as main arrives, the remote’s branch is moved to a newer commit, as if somebody had
  // gone on with it at that moment. The local branch may be deleted after the merge, but the one
  // on the remote has to stay.
  onPush(shop, 'post-receive', `[ $ref != refs/heads/main ] || git update-ref refs/heads/${second} $new`)
  shop.commit('more.txt', '')

  await approveAll(shop, 2)
  expect(noteOf('p1', 2).error).toBeNull()
  expect(shop.git('branch', '--list', second)).toBe('')
  expect(shop.remote.git('branch', '--list', second).trim()).toBe(second)
})

test('a stage goes on with what another machine has pushed, and settles what was approved there', async () => {
  const shop = gitProject()
  const other = shop.colleague()
  other.git('switch', '--quiet', '--create', PREMISE_BRANCH)
  other.commit(SPEC, 'from the other machine\n')
  other.git('push', '--quiet', 'origin', PREMISE_BRANCH)
  await enterStage(shop.stage(1))
  expect(shop.read(SPEC)).toBe('from the other machine\n')

  shop.git('switch', '--quiet', 'main')
  // The work is now on the remote’s branch alone. Entering the next stage has to merge it from
  // there and to publish main, although this computer hasn’t done the approval.
  shop.git('branch', '--quiet', '-D', PREMISE_BRANCH)
  shop.approve(1)
  await enterStage(shop.stage(2))
  expect(shop.read(SPEC)).toBe('from the other machine\n')
  expect(shop.remote.at('main', SPEC)).toBe('from the other machine')
})

test.each([
  [
    'never left this machine',
    async (shop: GitProject) => {
      await enterStage(shop.stage(1))
      shop.commit(SPEC, 'from this machine\n')
    },
  ],
  ['was pushed', (shop: GitProject) => workOn(shop, 'from this machine\n')],
  [
    'was tried out on main, and taken off again',
    async (shop: GitProject) => {
      await workOn(shop, 'from this machine\n')
      shop.git('switch', '--quiet', 'main')
      shop.git('merge', '--quiet', '--no-ff', '--no-edit', PREMISE_BRANCH)
      shop.git('revert', '--no-edit', '--mainline', '1', 'HEAD')
      // The next stage has begun there.
      shop.git('branch', 'plovin/stage-02-architecture')
    },
  ],
  [
    'was tried out and taken off again, and went along with the next stage in that state,',
    async (shop: GitProject) => {
      await workOn(shop, 'from this machine\n')
      shop.git('switch', '--quiet', 'main')
      shop.git('merge', '--quiet', '--no-ff', '--no-edit', PREMISE_BRANCH)
      shop.git('revert', '--no-edit', '--mainline', '1', 'HEAD')
      shop.commit('own.txt', '')
    },
  ],
])('work that %s keeps a name when another machine’s was approved instead', async (_, work) => {
  const shop = gitProject()
  await work(shop)
  const ours = shop.git('rev-parse', PREMISE_BRANCH)
  const other = shop.colleague()
  other.git('switch', '--quiet', '--create', PREMISE_BRANCH)
  other.commit(SPEC, 'from the other machine\n')
  other.git('switch', '--quiet', 'main')
  // The stage has another name in this merge. `stageMarks` ends after the number and the dot, so
  // the merge is found also after a renaming.
  const marks = 'Plovin-Project: p1\nPlovin-Stage: 01 · an earlier name'
  other.git('merge', '--quiet', '--no-ff', '--message', 'Merge', '--message', marks, PREMISE_BRANCH)
  other.git('push', '--quiet')

  shop.approve(1)
  await enterStage(shop.stage(2))
  await approveAll(shop, 2)
  await enterStage(shop.stage(1))
  expect([shop.branch(), shop.read(SPEC)]).toEqual([PREMISE_BRANCH, 'from the other machine\n'])
  // The work here was left out, but not thrown away: it can be reached by a name with the first
  // ten digits of its commit’s id, so git won’t clean it up.
  expect(shop.git('rev-parse', `plovin-kept-${ours.slice(0, 10)}`)).toBe(ours)
})

test('work that another machine has begun anew without keeps a name on this one', async () => {
  const shop = gitProject()
  await workOn(shop, 'from this machine\n')
  const ours = shop.git('rev-parse', PREMISE_BRANCH)
  const other = shop.colleague()
  other.git('switch', '--quiet', '--create', PREMISE_BRANCH, '--no-track', 'origin/main')
  other.commit(SPEC, 'from the other machine\n')
  const text = ['--message', 'Merge', '--message', `Plovin-Left-Out: ${ours}`]
  // The strategy `ours` keeps the files of the current branch entirely and only records the other
  // side as a parent, unlike `--strategy-option=ours`, which settles just the conflicts. The older
  // work is thus in the history without being in the files.
  other.git('merge', '--quiet', '--strategy', 'ours', ...text, `origin/${PREMISE_BRANCH}`)
  other.git('push', '--quiet', 'origin', PREMISE_BRANCH)

  shop.git('switch', '--quiet', 'main')
  await enterStage(shop.stage(1))
  expect(shop.read(SPEC)).toBe('from the other machine\n')
  // The old commit is an ancestor of the branch now, so git would see nothing to lose. The name is
  // given because the text itself is gone from the branch.
  expect(shop.git('rev-parse', `plovin-kept-${ours.slice(0, 10)}`)).toBe(ours)
})

test('an approval takes nothing off main that others have begun with, though their work is left out', async () => {
  const shop = gitProject()
  const other = shop.colleague()
  // Pushed to main by the other machine before its stage began, and unknown here, as the remote is
  // out of reach before anything is fetched.
  other.commit('approved.ts', 'elsewhere\n')
  other.git('push', '--quiet')
  other.git('switch', '--quiet', '--create', PREMISE_BRANCH)
  other.write(SPEC, 'from the other machine\n')
  other.git('add', SPEC)
  const marks = 'Plovin-Project: p1\nPlovin-Stage: 01 · validation'
  other.git('commit', '--quiet', '--message', 'docs: spec', '--message', marks)
  other.git('push', '--quiet', 'origin', PREMISE_BRANCH)

  const away = join(shop.folder, 'away.git')
  renameSync(shop.remote.path, away)
  await workOn(shop, 'from this machine\n')
  await approveAll(shop, 1)
  Object.assign(shop.stage(1).stage, { status: 'running' })
  await workOn(shop, 'offline\n')
  renameSync(away, shop.remote.path)

  // The first commit with the remote back meets the other machine’s branch, which has other work
  // on the same stage. That work is left out, but it stands on approved.ts, and leaving out its
  // whole content would remove that file from main with the approval.
  await workOn(shop, 'a second round\n')
  await approveAll(shop, 1)
  expect([shop.remote.at('main', SPEC), shop.remote.at('main', 'approved.ts')]).toEqual([
    'a second round',
    'elsewhere',
  ])
})

test('work goes on without the remote, and is pushed when it is back', async () => {
  const shop = gitProject()
  const away = join(shop.folder, 'away.git')
  renameSync(shop.remote.path, away)

  await enterStage(shop.stage(1))
  expect(noteOf('p1', 1).error).toMatch(/^Working offline: .*does not appear to be a git repository$/)

  shop.write(SPEC, 'a spec\n')
  await commitStage(shop.stage(1), wording)
  expect(noteOf('p1', 1)).toMatchObject({ busy: null, error: expect.stringMatching(/^Couldn’t push plovin/) })

  renameSync(away, shop.remote.path)
  // Nothing has changed since the last commit. The call still pushes what is waiting and clears
  // the note, so trying again is all that the user has to do.
  await commitStage(shop.stage(1), wording)
  expect(noteOf('p1', 1)).toEqual({ busy: null, error: null })
  expect(shop.remote.at(PREMISE_BRANCH, SPEC)).toBe('a spec')
})

test('without a remote, nobody reads of a push, and one that is added later gets what was approved', async () => {
  const shop = gitProject()
  shop.git('remote', 'remove', 'origin')
  const seen = async (number: number) => {
    const { merged, unpushed, error = null } = await describe(shop.project, shop.stage(number).stage)
    return { merged, unpushed, error }
  }
  await workOn(shop, 'a spec\n')
  // The product’s history was there before, and there is nobody to keep it from.
  expect([await seen(1), await ownWork(shop.stage(1))]).toEqual([
    { merged: false, unpushed: 0, error: null },
    [],
  ])
  await approveAll(shop, 1)
  expect([await seen(1), shop.at('main', SPEC)]).toEqual([
    { merged: true, unpushed: 0, error: null },
    'a spec',
  ])

  const phase = { ...shop.stage(6), phase: { number: 1, name: 'Shop', isNew: true } }
  expect(await enterPhase(phase)).toMatchObject({ warning: null })
  shop.make('a.ts', '')
  expect(await commitPhase(phase, { subject: 'feat: a' })).toMatchObject({
    commit: { pushed: null },
    pushError: null,
  })
  const merge = await mergePhaseLocally(phase)
  await enterStage(shop.stage(7))
  // Stage 7 begins exactly on the merge of the phase, so local merges count as the approved base
  // as long as there is no remote.
  expect([await seen(7), shop.git('rev-parse', 'HEAD')]).toEqual([
    { merged: false, unpushed: 0, error: null },
    merge,
  ])

  const place = join(shop.folder, 'new.git')
  shop.git('init', '--quiet', '--bare', place)
  shop.git('remote', 'add', 'origin', place)
  // An empty remote that was added afterwards gets main with the merges of the stage and the
  // phase, without another approval.
  expect(await publishApproved(shop.project)).toBe(true)
  expect(workTree(place).git('rev-parse', 'main')).toBe(merge)
})

test('a submodule that only lags behind isn’t taken back, and one that moved on is committed', async () => {
  const shop = gitProject()
  const library = shop.colleague()
  shop.git('-c', 'protocol.file.allow=always', 'submodule', 'add', '--quiet', library.path, 'library')
  shop.commit('.gitignore', 'dist\n')
  library.commit('new.txt', '')
  const newer = library.git('rev-parse', 'HEAD')
  shop.git('-C', 'library', 'fetch', '--quiet')
  // Writes a newer commit for the submodule straight into the index, without checking it out. The
  // folder then lags behind what is committed, as after a pull that doesn’t update submodules.
  // Committing it as it is would take the update back.
  shop.git('update-index', '--cacheinfo', `160000,${newer},library`)
  shop.git('commit', '--quiet', '--message', 'Update the library')

  await enterStage(shop.stage(7))
  shop.make('a.ts', 'one\n')
  await commitStage(shop.stage(7), wording)
  expect(shop.git('rev-parse', 'HEAD:library')).toBe(newer)
  expect(shop.at('HEAD', 'a.ts')).toBe('one')

  library.commit('newest.txt', '')
  // Now the submodule’s checkout really moves forward. Handing the folder to the agent comes after
  // that, and the commit has to record the new state.
  shop.git('-C', 'library', 'pull', '--quiet')
  await shop.handToAgent()
  await commitStage(shop.stage(7), wording)
  expect(shop.git('rev-parse', 'HEAD:library')).toBe(library.git('rev-parse', 'HEAD'))
})

test('folders that are repositories themselves aren’t committed without their files', async () => {
  const shop = gitProject()
  const testing = shop.stage(7)
  await enterStage(testing)
  for (const folder of ['api', 'web app']) shop.git('clone', '--quiet', shop.remote.path, folder)
  // A repository without any commit, which git treats differently from the two clones: it has
  // nothing that a link could point at.
  shop.git('init', '--quiet', 'empty')
  shop.write('empty/a.ts', '')

  // Done twice, since the first attempt might have left something in the index that hides the
  // problem from the second.
  for (const _ of ['at first', 'and again']) {
    await commitStage(testing, wording)
    expect(noteOf('p1', 7).error).toMatch(
      /^empty, api, web app are git repositories of their own, so their files can’t be committed\./,
    )
  }
  expect(shop.git('ls-files')).toBe('README.md')
})

test('neither keys nor another stage’s documents get into a commit', async () => {
  const shop = gitProject()
  // A file with keys that is tracked for long stays under version control: its change is committed
  // below as old/.env. The new .env and .env.local are held back, and .env.example is a template
  // and goes along.
  shop.write('old/.env', 'KEY=old\n')
  shop.git('add', '--all')
  shop.git('commit', '--quiet', '--message', 'Long ago')
  await enterStage(shop.stage(7))
  for (const file of ['.env', '.env.local', '.env.example', 'old/.env', 'a.ts', SPEC]) {
    shop.make(file, 'new\n')
  }
  await commitStage(shop.stage(7), wording)
  const files = shop.git('show', '--name-only', '--format=', 'HEAD').split('\n')
  expect(files).toEqual(['.env.example', 'a.ts', 'old/.env'])

  // The document that was left out of stage 7 is still in the folder. It gets onto the branch of
  // the stage that it belongs to, and alone.
  await commitStage(shop.stage(1), wording)
  expect(shop.git('show', '--name-only', '--format=', PREMISE_BRANCH)).toBe(SPEC)
})

test('a stage that is approved elsewhere doesn’t publish what its branch had begun with', async () => {
  const shop = gitProject()
  shop.project.source = 'import'
  // Committed before the stage began, so it is in the history of the stage’s branch. The approval
  // elsewhere hands over the text itself, and no commit names this one.
  shop.commit('wip.txt', 'not for anybody yet\n')
  await workOn(shop, 'a spec\n')
  shop.approve(1)

  await mergeStage(shop.stage(1), { files: [{ path: SPEC, content: 'a spec\n' }] })
  expect([noteOf('p1', 1).error, shop.remote.at('main', SPEC), shop.remote.subjects('main')]).toEqual([
    null,
    'a spec',
    expect.not.arrayContaining(['Change wip.txt']),
  ])
})

test('an approval without a network stays one when the user rebases it', async () => {
  const shop = gitProject()
  for (const file of ['named.txt', 'named-too.txt']) shop.commit(file, 'shown with the approval\n')
  await workOn(shop, 'a spec\n')
  const away = `${shop.remote.path}-away`
  renameSync(shop.remote.path, away)

  await approveAll(shop, 1)
  shop.commit('wip.txt', 'not for anybody yet\n')
  renameSync(away, shop.remote.path)
  const colleague = shop.colleague()
  colleague.commit('meanwhile.txt', '')
  colleague.git('push', '--quiet')
  vi.stubEnv('GIT_COMMITTER_DATE', new Date(Date.now() + 60_000).toISOString())
  // The rebase copies the approved commits onto the colleague’s: they get new ids and, by the
  // stubbed clock, later times. They still have to be known as approved, so wip.txt is the only
  // one to be named.
  shop.git('pull', '--quiet', '--rebase')

  await enterStage(shop.stage(2))
  expect(await ownWork(shop.stage(2))).toMatchObject([{ subject: 'Change wip.txt' }])

  // A draft that they copy isn't approved by that.
  vi.stubEnv('GIT_COMMITTER_DATE', undefined)
  await commitFiles(shop.stage(2), { subject: 'docs: a draft' }, [{ path: 'draft.md', content: 'half\n' }])
  shop.git('switch', '--quiet', 'main')
  // Copied with a time after all the others. The application’s own marks are in the message, but
  // the stage was never approved, so the copy is listed like any draft.
  withClockAhead(120_000, () => shop.git('cherry-pick', 'plovin/stage-02-features'))
  await enterStage(shop.stage(3))

  expect((await ownWork(shop.stage(3))).map(({ subject }) => subject)).toContain('docs: a draft')
})

test('a remote that is empty gets nothing that somebody has committed themselves before an approval names it', async () => {
  const shop = gitProject()
  shop.remote.git('update-ref', '-d', 'refs/heads/main')
  shop.git('fetch', '--quiet', '--prune')

  await workOn(shop, 'a spec\n')
  expect(noteOf('p1', 1).error).toContain(
    'main isn’t on the remote yet. It gets there with the first approval',
  )
  // Not even the stage’s branch is pushed, for it would take the user’s first commit along.
  // `ownWork` names that commit instead, and the first approval then brings both.
  expect(shop.remote.git('branch', '--all')).toBe('')
  expect(await ownWork(shop.stage(1))).toMatchObject([{ subject: 'Change README.md' }])

  await approveAll(shop, 1)
  expect([noteOf('p1', 1).error, shop.remote.at('main', SPEC)]).toEqual([null, 'a spec'])
})

// The second name begins like the application’s own branches, and still has to be accepted as a
// base branch.
test.each(['trunk', 'plovin/main'])(
  'a base branch that was renamed on the remote has the new name here, too, and the user is told (%s)',
  async name => {
    const shop = gitProject()
    await workOn(shop, 'a spec\n')
    shop.remote.git('branch', '--move', 'main', name)
    shop.approve(1)

    expect(await mergeStage(shop.stage(1))).toBeNull()
    // The merge goes to the new name, and the local branch is renamed along, so main isn’t pushed
    // back to the remote as a second one.
    expect([shop.remote.at(name, SPEC), shop.branch()]).toEqual(['a spec', name])
    await enterStage(shop.stage(2))
    expect(noteOf('p1', 2).error).toBe(
      `The remote has ${name} in place of main now, and so has ~/Plovin/shop.`,
    )
    expect([shop.remote.git('branch', '--list', 'main'), await ownWork(shop.stage(2))]).toEqual(['', []])
  },
)

test.each(['main', PREMISE_BRANCH])(
  'a remote that was made anew during a stage gets the base branch again (its default branch: %s)',
  async first => {
    const shop = gitProject()
    await enterStage(shop.stage(1))
    rmSync(shop.remote.path, { recursive: true })
    // `--initial-branch` decides what the new remote’s `HEAD` points at. In the second case that
    // is the stage’s branch, which must not be taken for the base only because it is the default.
    shop.git('init', '--quiet', '--bare', `--initial-branch=${first}`, shop.remote.path)
    await workOn(shop, 'a spec\n')
    // Newer versions of git note the remote's default branch by themselves.
    if (first === PREMISE_BRANCH) shop.git('remote', 'set-head', 'origin', '--auto')
    shop.approve(1)

    expect(await mergeStage(shop.stage(1))).toBeNull()
    expect([shop.remote.at('main', SPEC), shop.branch()]).toEqual(['a spec', 'main'])
  },
)

test('a base branch that somebody has deleted on the remote isn’t made anew there', async () => {
  const shop = gitProject()
  shop.project.facts.branch = 'develop'
  shop.git('switch', '--quiet', '--create', 'develop')
  shop.git('push', '--quiet', '--set-upstream', 'origin', 'develop')
  await workOn(shop, 'a spec\n')
  shop.remote.git('branch', '--quiet', '-D', 'develop')
  shop.approve(1)

  expect(await mergeStage(shop.stage(1))).toMatch(
    /^Couldn’t push develop: the remote has other branches, and/,
  )
  expect(shop.remote.git('branch', '--list', 'develop')).toBe('')

  shop.git('push', '--quiet', 'origin', 'develop')
  // The user has pushed the branch again themselves, which settles that it is wanted. The merge
  // that waited here then goes out with the retry.
  expect([await mergeStage(shop.stage(1)), shop.remote.at('develop', SPEC)]).toEqual([null, 'a spec'])
})

test('what waits for a base branch that was deleted isn’t merged into an older one that became the default', async () => {
  const shop = gitProject()
  const colleague = shop.colleague()
  colleague.commit('released.txt', '')
  colleague.git('push', '--quiet')
  // Begins before released.txt, so this branch lacks a commit that main had. It can’t be main
  // under a new name, though it becomes the remote’s default and main is gone.
  colleague.git('switch', '--quiet', '--create', 'develop', 'HEAD~1')
  colleague.commit('old.txt', '')
  colleague.git('push', '--quiet', 'origin', 'develop')
  await workOn(shop, 'a spec\n')
  shop.remote.git('symbolic-ref', 'HEAD', 'refs/heads/develop')
  shop.remote.git('branch', '--quiet', '-D', 'main')
  shop.approve(1)

  // The second attempt runs on what the first has fetched and noted. It must come to the same
  // answer, and not settle for develop once main is no longer known on the remote.
  for (const _ of ['at once', 'again']) {
    expect(await mergeStage(shop.stage(1))).toMatch(/^Couldn’t push main: the remote has other branches, and/)
  }
  expect([shop.at('main', SPEC), shop.remote.subjects('develop')]).toEqual([
    'a spec',
    ['Change old.txt', 'Change README.md'],
  ])
})

test('a stage keeps its branch when that is the remote’s default one no longer', async () => {
  const shop = gitProject()
  await workOn(shop, 'a spec\n')
  // Lets this repository take the stage’s branch for the remote’s default, and the next line
  // deletes it there. That looks like a base branch that was renamed, yet the local branch is the
  // stage’s and has to stay.
  shop.git('remote', 'set-head', 'origin', PREMISE_BRANCH)
  shop.remote.git('branch', '--quiet', '-D', PREMISE_BRANCH)
  shop.git('switch', '--quiet', 'main')
  await enterStage(shop.stage(1))
  expect([shop.branch(), shop.read(SPEC)]).toEqual([PREMISE_BRANCH, 'a spec\n'])
})

test('what was approved without a network reaches the remote after the next start, and the user’s own commits stay', async () => {
  const shop = gitProject()
  await workOn(shop, 'a spec\n')
  const away = `${shop.remote.path}-away`
  renameSync(shop.remote.path, away)
  shop.approve(1)
  await mergeStage(shop.stage(1))
  expect(noteOf('p1', 1).error).toMatch(/^Couldn’t push main: /)

  await startAnew(shop)
  // Both modules are imported again after the restart. The copies from the top of the file have a
  // map of notes of their own, and wouldn’t see what the new ones write.
  const { publishApproved } = await import('./publish')
  const notes = await import('./notes')
  // Somebody is at work in the folder.
  shop.git('switch', '--quiet', '--create', 'mine')
  shop.make(SPEC, 'half written\n')

  // Still without the remote: the result says that something is left to publish, and the note that
  // was lost with the restart is written anew.
  expect(await publishApproved(shop.project)).toBe(false)
  expect(notes.noteOf('p1', 1).error).toMatch(/^Couldn’t push main: /)

  renameSync(away, shop.remote.path)
  const colleague = shop.colleague()
  colleague.commit('meanwhile.txt', '')
  colleague.git('push', '--quiet')

  expect(await publishApproved(shop.project)).toBe(true)
  expect(notes.noteOf('p1', 1)).toEqual({ busy: null, error: null })
  // The approval goes out though the user is on a branch of their own with an unfinished version
  // of the same document. Neither the branch nor the file is touched.
  expect([shop.remote.at('main', SPEC), shop.branch(), shop.read(SPEC)]).toEqual([
    'a spec',
    'mine',
    'half written\n',
  ])

  shop.git('stash', '--quiet')
  shop.git('switch', '--quiet', 'main')
  shop.commit('own.txt', '')
  // True also when nothing waits. The user’s commit on main is no approved work, and so isn’t
  // pushed.
  expect(await publishApproved(shop.project)).toBe(true)
  expect(shop.remote.subjects('main')).not.toContain('Change own.txt')

  // Somebody may have committed more on top of what was approved before that could be pushed.
  shop.git('reset', '--quiet', '--hard', 'HEAD~1')
  renameSync(shop.remote.path, away)
  shop.make('b.ts', '')
  await enterStage(shop.stage(7))
  await commitStage(shop.stage(7), { subject: 'feat: b' })
  shop.approve(7, [shop.git('rev-parse', 'HEAD')])
  await mergeStage(shop.stage(7))
  // Now main has the approved merge with a commit of the user on top, and the remote gets
  // behind.txt meanwhile. Only the merge may be joined with that and pushed, and later.txt has to
  // remain in the folder.
  shop.commit('later.txt', '')
  renameSync(away, shop.remote.path)
  colleague.git('pull', '--quiet')
  colleague.commit('behind.txt', '')
  colleague.git('push', '--quiet')

  expect(await publishApproved(shop.project)).toBe(true)
  expect(notes.noteOf('p1', 7).error).toBeNull()
  const arrived = shop.remote.subjects('main')
  expect(arrived).toEqual(expect.arrayContaining(['Merge stage 07 · testing into main', 'Change behind.txt']))
  expect([
    arrived.includes('Change later.txt'),
    shop.branch(),
    existsSync(join(shop.path, 'later.txt')),
  ]).toEqual([false, 'main', true])

  // A folder that is gone is no error: other projects are looked after all the same.
  renameSync(shop.path, `${shop.path}-away`)
  expect(await publishApproved(shop.project)).toBe(false)
})
