// The branches of phases: what agents build on them, and what others do there and on the base branch meanwhile.

import { mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { howToMerge } from '../commands/how-to-merge'
import { gitProject } from '../for-tests'
import { describeMissingWork } from '../stage-branches/not-here'
import { startBaseMerge, stashPhaseWork, unresolvedConflicts } from './base-merge'
import { commitPhase, phaseUnpushed, pushPhase } from './commit'
import { phaseConflicts } from './conflicts'
import { enterPhase } from './enter'
import { findPhaseCommit } from './find-commit'
import { mergePhaseLocally, settleMergedPhase } from './merge'

/**
 * What enterPhase must make of the phase below: the stage is padded to two digits, and "Auth &
 * billing" becomes "auth-billing", with the ampersand and its spaces folded into one hyphen.
 */
const BRANCH = 'plovin/stage-06-phase-2-auth-billing'
/**
 * It lies in a subfolder on purpose, since a lockfile has to be recognised by its name wherever it
 * is.
 */
const LOCK = 'web/package-lock.json'

/**
 * Builds the target that the phase functions take: the shop's stage 6 with a phase added. Tests
 * that need another phase, or flags such as isNew, spread this and replace `phase`, so number and
 * name have to go on matching BRANCH.
 */
function phaseOf(shop: ReturnType<typeof gitProject>) {
  return { ...shop.stage(6), phase: { number: 2, name: 'Auth & billing' } }
}

test('a phase’s tasks are committed on its branch and merged', async () => {
  const shop = gitProject({ deleteBranchAfterMerge: true })
  const phase = phaseOf(shop)
  const lines: string[] = []
  const entered = { branch: BRANCH, base: 'main', warning: null }
  // Both calls write to the same list, so the two commands expected below also prove that entering
  // a phase whose branch is already there runs nothing more.
  expect(await enterPhase(phase, { onLine: line => lines.push(line) })).toEqual(entered)
  expect(await enterPhase(phase, { onLine: line => lines.push(line) })).toEqual(entered)
  expect(lines).toEqual(['git fetch origin', `git switch -c ${BRANCH} main`])

  // The three changes are chosen for the counts: two lines of text give additions 2, while git
  // counts no lines for a binary file (the NUL bytes make it one) and none for a pure rename, so
  // deletions stay 0.
  shop.make('sign in.ts', 'one\ntwo\n')
  shop.make('logo.png', '\0\0')
  shop.git('mv', 'README.md', 'lisez-moi é.md')
  await shop.handToAgent()
  const wording = { subject: 'feat: sign in', task: 'T-4', run: { id: '', number: 9 } }

  const { commit, pushError } = await commitPhase(phase, wording)
  expect(pushError).toBeNull()
  expect(commit).toMatchObject({ subject: 'feat: sign in', additions: 2, deletions: 0, pushed: true })
  // A rename is listed under its new name alone, and names with spaces or accents come back as
  // they are, not in the quoted form that git prints by default.
  expect(commit?.files.toSorted()).toEqual(['lisez-moi é.md', 'logo.png', 'sign in.ts'])
  expect(Date.parse(commit?.at ?? '')).toBeGreaterThan(Date.now() - 60_000)
  // Read from the remote rather than from here, so this checks the trailers and the push at once.
  expect(shop.remote.git('log', '-1', '--format=%b', BRANCH)).toBe(`Plovin-Phase: 2 · Auth & billing
Plovin-Task: T-4
Plovin-Project: p1
Plovin-Stage: 06 · implementation
Plovin-Run: 9
Co-authored-by: Plovin <hello@plovin.invalid>`)
  // With nothing changed since, there is neither an empty commit nor an error.
  expect(await commitPhase(phase, wording)).toEqual({ commit: null, pushError: null })

  // The merge is awaited before the argument of toBe is evaluated, so main is read on the remote
  // after the push: the returned commit is the one that others get.
  expect(await mergePhaseLocally(phase)).toBe(shop.remote.git('rev-parse', 'main'))
  expect(shop.remote.subjects('main')[0]).toBe('Merge phase 2 · Auth & billing into main')
  // With --all and the leading asterisk the pattern also covers origin/…, so neither the local
  // branch nor its remote-tracking one may be left.
  expect(shop.git('branch', '--all', '--list', `*${BRANCH}`)).toBe('')
  // Committing doesn't bring back a branch that is gone. It fails, so that work can't end up on a
  // branch nobody expects.
  await expect(commitPhase(phase, wording)).rejects.toThrow(
    `${BRANCH} doesn’t exist in ~/Plovin/shop anymore.`,
  )
})

// The first value just completes the title. The second decides whether the reverts reach the
// remote, and with that whether they count for everybody.
test.each([
  ['here', false],
  ['for everybody', true],
])('a phase is merged whole though somebody has tried it out and reverted that %s', async (_, isPushed) => {
  const shop = gitProject()
  const phase = phaseOf(shop)
  const first = { ...phase, phase: { number: 1, name: 'Basics' } }
  // The first phase is merged before the second begins, so the second one's branch already
  // contains old.ts. The second stays unmerged for the steps below.
  for (const [target, path] of [[first, 'old.ts'] as const, [phase, 'new.ts'] as const]) {
    await enterPhase(target)
    shop.make(path, 'x')
    await commitPhase(target, { subject: `feat: ${path}` })
    if (target === first) await mergePhaseLocally(first)
  }

  shop.git('switch', '--quiet', 'main')
  // HEAD is the merge of the first phase, and mainline 1 keeps the side of main, so this takes
  // old.ts off again. The revert also gives main a commit that the branch lacks, so the next merge
  // can't be a fast-forward and can be reverted in the same way.
  shop.git('revert', '--no-edit', '--mainline', '1', 'HEAD')
  shop.git('merge', '--quiet', '--no-edit', BRANCH)
  // From here main has the phase's commits in its history but not their content. A plain git merge
  // of the branch would find nothing left to do, and new.ts would be missing.
  shop.git('revert', '--no-edit', '--mainline', '1', 'HEAD')
  if (isPushed) shop.git('push', '--quiet')

  await mergePhaseLocally(phase)
  // The earlier phase was approved before it was reverted, so that counts once it is pushed.
  expect(shop.remote.git('ls-tree', '--name-only', 'main').split('\n')).toEqual(
    isPushed ? ['README.md', 'new.ts'] : ['README.md', 'new.ts', 'old.ts'],
  )
  // The user's own revert of the first phase holds on their main in both cases, even where the
  // remote still has old.ts.
  expect(shop.git('ls-tree', '--name-only', 'main').split('\n')).toEqual(['README.md', 'new.ts'])
})

// Two rounds are built under one branch name. Between them the local main is set back and given a
// commit of its own, so the second round can't rely on it to know what the first one brought.
test('a phase of the next iteration keeps what an earlier one of its name has brought, though the user’s main is behind', async () => {
  const shop = gitProject()
  const phase = phaseOf(shop)
  const build = async (file: string, isNew: boolean) => {
    const target = { ...phase, phase: { ...phase.phase, isNew } }
    await enterPhase(target)
    shop.make(file, 'built\n')
    await commitPhase(target, { subject: `feat: ${file}` })
    await mergePhaseLocally(target)
  }
  // Remembered so that main can be put back to where it was before the first round was merged, as
  // if that had never arrived here.
  const before = shop.git('rev-parse', 'main')
  await build('first.ts', false)
  shop.git('reset', '--quiet', '--hard', before)
  // With this, it can't follow.
  shop.commit('first.ts', 'mine\n')

  await build('second.ts', true)
  expect(shop.remote.git('ls-tree', '--name-only', 'main').split('\n')).toEqual([
    'README.md',
    'first.ts',
    'second.ts',
  ])
  // Neither side overwrites the other: the remote keeps the approved file, and the user's main
  // keeps their own version of it.
  expect([shop.remote.at('main', 'first.ts'), shop.at('main', 'first.ts')]).toEqual(['built', 'mine'])
})

test('a phase of the next iteration goes on from an earlier one of its number, whose pull request has left no mark', async () => {
  const shop = gitProject()
  const phase = { ...phaseOf(shop), phase: { number: 2, name: 'Auth & billing', isNew: true } }
  // Unlike the helper of the test before, this one doesn't merge, because the first round is to be
  // merged on the website.
  const build = async (text: string) => {
    await enterPhase(phase)
    shop.make('sign in.ts', text)
    await commitPhase(phase, { subject: 'feat: sign in' })
  }
  await build('first\n')
  const website = shop.colleague()
  // The message has none of the Plovin trailers, so the merge commit itself doesn't say which
  // phase it has brought.
  website.git('merge', '--quiet', '--no-ff', '--message', 'Merge pull request #1', `origin/${BRANCH}`)
  website.git('push', '--quiet')
  await settleMergedPhase(phase)
  // An earlier stage of the next iteration.
  shop.approve(5, [shop.git('rev-parse', 'main')])

  await build('second\n')
  await mergePhaseLocally(phase)
  // The second round changes the same file from "first" to "second". That goes in without a
  // conflict just because its branch starts from the merged first round.
  expect(shop.remote.at('main', 'sign in.ts')).toBe('second')
})

// After the pull, the branch ends with a merge commit and also contains the colleague's commit.
// Both are newer than the phase's own, and neither may be taken for its work.
test('the newest commit of a phase is none that somebody has merged from the base branch', async () => {
  const shop = gitProject()
  const phase = phaseOf(shop)
  await enterPhase(phase)
  shop.make('a.ts', '')
  const { commit } = await commitPhase(phase, { subject: 'feat: a' })
  const colleague = shop.colleague()
  colleague.commit('price.ts', 'theirs\n')
  colleague.git('push', '--quiet')
  shop.git('pull', '--quiet', '--no-rebase', '--no-edit', 'origin', 'main')

  // With `since` set to the phase's own commit, anything found here would be one of the two that
  // came with the pull.
  expect(await findPhaseCommit(phase, { since: commit?.sha })).toBeNull()
  expect(await findPhaseCommit(phase, {})).toMatchObject({ sha: commit?.sha })
})

test('a refused push is told, and the work waits for the next one', async () => {
  const shop = gitProject()
  const phase = phaseOf(shop)
  await enterPhase(phase)
  const away = join(shop.folder, 'away.git')
  // Moving the remote's folder away makes every push fail as if it couldn't be reached, and moving
  // it back restores it with its history.
  renameSync(shop.remote.path, away)
  shop.make('a.ts', '')

  const { commit, pushError } = await commitPhase(phase, { subject: 'feat: a' })
  // The commit is made before the push and outlasts its failure. The error is returned beside it
  // and not thrown, so the caller still learns of the commit.
  expect(commit?.pushed).toBe(false)
  expect(pushError).toMatch(/does not appear to be a git repository$/)

  renameSync(away, shop.remote.path)
  // The remote hasn't got this branch at all yet, so there is no number to give: null stands for
  // that, and 0, as after the push below, for a branch that is level.
  expect(await phaseUnpushed(phase)).toEqual({ branch: BRANCH, head: commit?.sha, unpushed: null })
  expect(await pushPhase(phase)).toBeNull()
  expect(await phaseUnpushed(phase)).toMatchObject({ unpushed: 0 })
})

test('a merge for an agent to resolve doesn’t begin where local changes are in its way, and leaves all of them', async () => {
  const shop = gitProject()
  const phase = phaseOf(shop)
  // Five lines, of which the colleague changes one. The phase renames the file without touching
  // it, so git can follow the rename and carry that change over to renamed.ts.
  const text = 'one\ntwo\nthree\nfour\nfive\n'
  shop.commit('old.ts', text)
  shop.git('push', '--quiet')

  await enterPhase(phase)
  for (const path of ['prices.ts', 'list']) shop.make(path, 'ours\n')
  shop.git('mv', 'old.ts', 'renamed.ts')
  await shop.handToAgent()
  await commitPhase(phase, { subject: 'feat: prices' })

  const colleague = shop.colleague()
  colleague.write('old.ts', text.replace('one', 'theirs'))
  colleague.commit('prices.ts', 'theirs\n')
  colleague.git('push', '--quiet')

  // A file of the phase gives way to a folder of the same name. The base branch hasn't touched
  // that path, so the merge has no need of it and the message must not name it.
  rmSync(join(shop.path, 'list'))
  const mine = ['list/new.txt', 'prices.ts', 'renamed.ts']
  for (const path of mine) shop.write(path, 'mine\n')

  // prices.ts was added on both sides. renamed.ts is unknown to the base branch, but the
  // colleague's change to old.ts would be written there, so it counts as in the way too.
  const message =
    'Your changes to prices.ts, renamed.ts in ~/Plovin/shop aren’t committed, and the merge would overwrite them.'
  await expect(startBaseMerge(phase)).rejects.toThrow(message)
  // The refusal comes before anything is written, so all three files still have the user's text.
  expect(mine.map(shop.read)).toEqual(['mine\n', 'mine\n', 'mine\n'])
})

test('what the user has staged is in no merge’s way, and staged again when that has ended', async () => {
  const shop = gitProject()
  const phase = phaseOf(shop)
  shop.commit('old.txt', 'old')
  shop.git('push', '--quiet')
  await enterPhase(phase)
  shop.make('prices.ts', 'ours\n')
  await commitPhase(phase, { subject: 'feat: prices' })
  const colleague = shop.colleague()
  colleague.commit('prices.ts', 'theirs\n')
  colleague.git('push', '--quiet')

  // The index is made to differ from HEAD and from the folder: mine.txt is staged with one text
  // and has another on disk, and old.txt is staged as deleted while its file stays. git merge
  // refuses to start with such an index.
  shop.write('mine.txt', 'staged')
  shop.git('rm', '--quiet', '--cached', 'old.txt')
  shop.git('add', 'mine.txt')
  shop.write('mine.txt', 'changed since')
  // Status, staged text and text on disk are compared together, because restoring the files alone
  // would lose what was staged.
  const look = () => [shop.git('status', '--porcelain'), shop.git('show', ':mine.txt'), shop.read('mine.txt')]
  const before = look()

  expect(await startBaseMerge(phase)).toEqual({ base: 'main', conflicts: ['prices.ts'] })
  // The first of two ways for a merge to end: it is given up, and the index has to come back as it
  // was.
  await stashPhaseWork(phase, 'given up')
  expect(look()).toEqual(before)

  await startBaseMerge(phase)
  shop.write('prices.ts', 'both\n')
  const { commit } = await commitPhase(phase, { subject: 'Merge main' })
  // The second way is a commit. What the user had staged is not part of it, although it was in the
  // index before the merge began.
  expect(commit?.files).toEqual(['prices.ts'])
  expect(look()).toEqual(before)
})

test('a submodule whose folder lags behind isn’t in the way of a merge for an agent', async () => {
  const shop = gitProject()
  const phase = phaseOf(shop)
  const library = shop.colleague()
  // git doesn't clone submodules from local paths unless the file protocol is allowed, so it is
  // allowed for this one command.
  shop.git('-c', 'protocol.file.allow=always', 'submodule', 'add', '--quiet', library.path, 'library')
  // Writes the library's newest commit straight into the index (160000 is git's mode for a
  // submodule) without checking it out. The folder thus stays at the older commit, and git status
  // shows it as modified. The first call also commits the submodule itself, which has been staged
  // until then.
  const update = () => {
    library.git('commit', '--quiet', '--allow-empty', '--message', 'More')
    shop.git('update-index', '--cacheinfo', `160000,${library.git('rev-parse', 'HEAD')},library`)
    shop.git('commit', '--quiet', '--message', 'Update the library')
  }

  update()
  await enterPhase(phase)
  // Gives the branch a commit that main lacks, so that the two have diverged and a real merge is
  // needed.
  shop.git('commit', '--quiet', '--allow-empty', '--message', 'Ours')

  shop.git('switch', '--quiet', 'main')
  update()
  shop.git('push', '--quiet')

  // An empty list means that a merge has begun without conflicts, whereas null would mean that
  // there was nothing to merge.
  expect(await startBaseMerge(phase)).toEqual({ base: 'main', conflicts: [] })
})

test('a submodule comes along once others can fetch its commit', async () => {
  const shop = gitProject()
  const phase = phaseOf(shop)
  shop.git(
    '-c',
    'protocol.file.allow=always',
    'submodule',
    'add',
    '--quiet',
    shop.colleague().path,
    'library',
  )
  shop.git('commit', '--quiet', '--message', 'Use the library')
  await enterPhase(phase)
  // The submodule is a repository of its own, so the identity for its commit is passed along with
  // the command.
  const ines = ['-c', 'user.name=Ines', '-c', 'user.email=ines@example.com']
  shop.git('-C', 'library', ...ines, 'commit', '--quiet', '--allow-empty', '--message', 'Mine')

  // Called twice with the same arguments, so what changes the outcome is the push in between.
  // Naming the path as agreed isn't enough while its commit exists on this computer alone: others
  // would get a reference they can't fetch.
  const take = () =>
    commitPhase(phase, { subject: 'chore: update it' }, { paths: ['library'], agreed: ['library'] })
  await expect(take()).rejects.toThrow('library has commits that only you have')
  shop.git('-C', 'library', 'push', '--quiet', 'origin', 'HEAD:refs/heads/mine')
  expect((await take()).commit).not.toBe(null)
})

test('an agent also resolves a conflict with approved work that still waits here for its push', async () => {
  const shop = gitProject()
  const phase = phaseOf(shop)
  const other = { ...phase, phase: { number: 1, name: 'Cart' } }
  // Both phases are entered before either is merged, so both add prices.ts to the same main and
  // are bound to conflict.
  for (const [target, text] of [
    [phase, 'ours\n'],
    [other, 'approved\n'],
  ] as const) {
    await enterPhase(target)
    shop.make('prices.ts', text)
    await commitPhase(target, { subject: 'feat: prices' })
  }
  renameSync(shop.remote.path, `${shop.remote.path}-away`)
  // The merge itself is done when the push fails. It stays here as approved work that origin/main
  // doesn't have.
  await expect(mergePhaseLocally(other)).rejects.toThrow('Couldn’t push main')

  // The remote is still away, so this conflict can come from nowhere but the waiting merge.
  // Comparing with origin/main alone would miss it and report none.
  expect(await phaseConflicts(phase)).toMatchObject({ conflicts: [{ path: 'prices.ts' }] })
  expect(await startBaseMerge(phase)).toEqual({ base: 'main', conflicts: ['prices.ts'] })
})

test('conflicts with the base branch are foreseen, then merged for an agent to resolve', async () => {
  const shop = gitProject()
  const phase = phaseOf(shop)
  await enterPhase(phase)
  shop.make('prix é.ts', 'ours\n')
  shop.make(LOCK, 'ours\n')

  await commitPhase(phase, { subject: 'feat: prices' })
  expect(await phaseConflicts(phase)).toEqual({ base: 'main', behind: 0, conflicts: [] })
  // Nothing to merge, so no merge is begun and there is nothing to end.
  expect(await startBaseMerge(phase)).toBeNull()

  const colleague = shop.colleague()
  // All three files go into one commit, hence behind 1 below. The pipeline file was changed on one
  // side alone, so it comes with the merge but isn't among the conflicts.
  colleague.write(LOCK, 'theirs\n')
  colleague.write('.vask/pipeline.yaml', 'stages: []\n')
  colleague.commit('prix é.ts', 'theirs\n')
  colleague.git('push', '--quiet')
  const before = shop.git('rev-parse', 'HEAD')

  expect(await phaseConflicts(phase)).toEqual({
    base: 'main',
    behind: 1,
    conflicts: [
      { path: 'prix é.ts', hunks: 1, reason: 'main: Change prix é.ts', lockfile: false },
      { path: LOCK, hunks: null, reason: 'lockfile changed on both branches', lockfile: true },
    ],
  })
  // Foreseeing conflicts touches neither the files nor the branch, so it can be done at any time.
  expect([shop.status(), shop.git('rev-parse', 'HEAD')]).toEqual(['', before])

  shop.make('unfinished.ts', 'half\n')
  expect(await stashPhaseWork(phase, 'before merging main')).toBe('plovin: before merging main')
  // The first call has taken everything, so the second finds nothing to keep and makes no stash.
  expect(await stashPhaseWork(phase, 'before merging main')).toBeNull()
  expect(shop.git('stash', 'list')).toContain('plovin: before merging main')

  const conflicts = ['prix é.ts', LOCK]
  expect(await startBaseMerge(phase)).toEqual({ base: 'main', conflicts })
  // The agent has edited a file that the merge brought, and resolved another.
  shop.make('.vask/pipeline.yaml', 'stages: [1]\n')
  shop.make(LOCK, 'half resolved\n')
  await stashPhaseWork(phase, 'given up')
  // Giving up puts the branch and its folder back to the commit before the merge, while the stash
  // has the agent's edits, both to the conflicted file and to the one that came in cleanly.
  expect([shop.status(), shop.git('rev-parse', 'HEAD')]).toEqual(['', before])
  expect([shop.at('stash@{0}', '.vask/pipeline.yaml'), shop.at('stash@{0}', LOCK)]).toEqual([
    'stages: [1]',
    'half resolved',
  ])

  await startBaseMerge(phase)
  // Asking again while the merge is under way returns the same conflicts and doesn't fail, so a
  // retry can go on with it.
  expect(await startBaseMerge(phase)).toEqual({ base: 'main', conflicts })
  expect(await unresolvedConflicts(phase, conflicts)).toEqual(conflicts)

  // Staging marks the files as resolved for git even though the conflict markers are still in
  // them. The commit must therefore look into the files and not trust the index.
  shop.git('add', '--all')
  await expect(commitPhase(phase, { subject: 'Merge main' })).rejects.toThrow(
    `prix é.ts, ${LOCK} still has conflicts. Resolve them, then retry.`,
  )

  for (const file of conflicts) shop.make(file, 'both\n')
  expect(await unresolvedConflicts(phase, conflicts)).toEqual([])
  const { commit } = await commitPhase(phase, { subject: 'Merge main' })
  expect(commit?.files).toContain('.vask/pipeline.yaml')
  // Two parents, the phase's last commit first and the colleague's second: the result is a true
  // merge, so the base branch counts as merged from now on.
  expect(shop.git('log', '-1', '--format=%P').split(' ')).toEqual([
    before,
    colleague.git('rev-parse', 'HEAD'),
  ])
})

test('a merge that a killed process has left is given up, and what was resolved of it is kept', async () => {
  const shop = gitProject()
  const phase = phaseOf(shop)
  await enterPhase(phase)
  shop.make('a.ts', 'ours\n')
  await commitPhase(phase, { subject: 'feat: a' })
  shop.git('switch', '--quiet', 'main')
  shop.commit('a.ts', 'theirs\n')
  shop.git('switch', '--quiet', BRANCH)

  // git ends with an error when a merge conflicts, and leaves it unfinished. That is the state a
  // killed process would leave.
  expect(() => shop.git('merge', 'main')).toThrow()
  mkdirSync(join(shop.path, '.git/plovin'), { recursive: true })
  // This mark with the merged commit tells a merge begun by Plovin from the user's own. Without it
  // the same state would be refused as "A merge is unfinished", as in the tests of the user's
  // merges below.
  writeFileSync(join(shop.path, '.git/plovin/merge'), shop.git('rev-parse', 'main'))
  shop.make('a.ts', 'half resolved\n')

  // The half resolved file must not end up in a commit, so this call clears the merge away and
  // commits nothing.
  expect(await commitPhase(phase, { subject: 'feat: b' })).toMatchObject({ commit: null })
  expect([shop.read('a.ts'), shop.status()]).toEqual(['ours\n', ''])
  expect(shop.at('stash@{0}', 'a.ts')).toBe('half resolved')
})

test('after the pull request was merged elsewhere the base branch is level again', async () => {
  const shop = gitProject({ deleteBranchAfterMerge: true })
  const phase = phaseOf(shop)
  await enterPhase(phase)
  shop.make('a.ts', '')
  await commitPhase(phase, { subject: 'feat: a' })
  const colleague = shop.colleague()
  colleague.git('merge', '--quiet', '--no-ff', '--message', 'Merge pull request', `origin/${BRANCH}`)
  colleague.git('push', '--quiet')

  // null says that nothing is left to report. The user is then on main, which has followed the
  // remote to the merge made there, and the branch is deleted on the remote as the project asks.
  expect(await settleMergedPhase(phase)).toBeNull()
  expect([shop.branch(), shop.subjects('HEAD')[0]]).toEqual(['main', 'Merge pull request'])
  expect(shop.remote.git('branch', '--format=%(refname:short)')).toBe('main')
})

test('a phase that somebody had merged to try it out is approved once the remote has made one commit of it', async () => {
  const shop = gitProject()
  const phase = phaseOf(shop)
  await enterPhase(phase)
  shop.make('a.ts', 'one\n')
  await commitPhase(phase, { subject: 'feat: a' })
  shop.git('switch', '--quiet', 'main')
  // This merge is on the local main alone, so the phase is in its history without being approved.
  shop.git('merge', '--quiet', '--no-ff', '--no-edit', BRANCH)

  const next = { ...phase, phase: { number: 3, name: 'Orders' } }
  expect((await enterPhase(next)).warning).toBeNull()

  const colleague = shop.colleague()
  // A squash brings the changes without the branch's commits, and the commit below adds b.ts to
  // them. Nothing in the history of the remote's main then points to the branch, so the approval
  // has to be seen from the content.
  colleague.git('merge', '--quiet', '--squash', `origin/${BRANCH}`)
  colleague.commit('b.ts', 'theirs\n')
  colleague.git('push', '--quiet')
  // The call above has left the next phase's branch checked out, so the user goes back to main
  // before entering it again.
  shop.git('switch', '--quiet', 'main')

  expect((await enterPhase(next)).warning).toBeNull()
})

test('what others push to the phase’s branch is merged with the rest, also while a pull request is mended', async () => {
  const shop = gitProject()
  const phase = phaseOf(shop)
  await enterPhase(phase)
  shop.make('a.ts', 'ours\n')
  await commitPhase(phase, { subject: 'feat: a' })
  const colleague = shop.colleague()
  colleague.commit('main.ts', '')
  colleague.git('push', '--quiet')
  // Begins a merge without conflicts and leaves it open. The colleague then pushes to the phase's
  // branch, so the remote has moved on before this merge is committed.
  await startBaseMerge(phase)
  colleague.git('switch', '--quiet', BRANCH)
  colleague.commit('review.ts', 'theirs\n')
  colleague.git('push', '--quiet')
  // Both are there when the commit is made, but the list below has just the example: the file with
  // the actual value stays out of it.
  shop.write('.env', 'KEY=1\n')
  shop.make('.env.example', 'KEY=\n')

  expect(await commitPhase(phase, { subject: 'Merge main' })).toMatchObject({ pushError: null })
  expect(shop.remote.git('ls-tree', '--name-only', BRANCH).split('\n')).toEqual([
    '.env.example',
    'README.md',
    'a.ts',
    'main.ts',
    'review.ts',
  ])

  colleague.git('pull', '--quiet')
  colleague.commit('last.ts', '')
  colleague.git('push', '--quiet')
  // last.ts hasn't been fetched here by the test, so the merge must look at the remote's branch
  // first or it would leave that commit behind.
  await mergePhaseLocally(phase)
  expect(shop.remote.git('ls-tree', '--name-only', 'main')).toContain('last.ts')
})

test('what others have pushed and doesn’t go together with the phase stops it before the next turn', async () => {
  const shop = gitProject()
  const phase = phaseOf(shop)
  await enterPhase(phase)
  shop.make('a.ts', 'ours\n')
  await commitPhase(phase, { subject: 'feat: a' })
  const colleague = shop.colleague()
  colleague.git('switch', '--quiet', BRANCH)
  colleague.commit('a.ts', 'theirs\n')
  colleague.git('push', '--quiet')
  shop.make('a.ts', 'ours again\n')

  const message = `What others have pushed to ${BRANCH} conflicts with the work here in a.ts. Merge origin/${BRANCH} into it in ~/Plovin/shop, then retry. ${howToMerge(`origin/${BRANCH}`, BRANCH)}`
  const { commit, pushError } = await commitPhase(phase, { subject: 'feat: a again' })
  // The work is committed here though it can't be pushed, and the message says how to go on.
  // Entering the phase again gives the same message, so no turn is built on top of the conflict.
  expect([commit?.pushed, pushError]).toEqual([false, message])
  await expect(enterPhase(phase)).rejects.toThrow(message)
  // The attempt to merge has been undone completely: no conflict markers, no open merge, and the
  // file as it was committed.
  expect([shop.status(), shop.read('a.ts')]).toEqual(['', 'ours again\n'])
  expect(() => shop.git('merge', '--quiet', `origin/${BRANCH}`)).toThrow()
  // The user's own merge is theirs to finish.
  await expect(enterPhase(phase)).rejects.toThrow('A merge is unfinished in ~/Plovin/shop.')

  // Staging removes the last sign of a conflict from the index, but the merge is still open.
  // Committing now would finish it in the user's name.
  shop.git('add', '--all')
  await expect(commitPhase(phase, { subject: 'feat: b' })).rejects.toThrow('A merge is unfinished')
  await expect(stashPhaseWork(phase, 'mine')).rejects.toThrow('A merge is unfinished in ~/Plovin/shop.')

  shop.make('a.ts', 'both\n')
  shop.git('commit', '--quiet', '--all', '--message', 'Merge')
  await enterPhase(phase)
  // Once the user has committed the merge, the branch contains what the others pushed, so an
  // ordinary push is accepted.
  expect(await pushPhase(phase)).toBeNull()
  expect(shop.remote.at(BRANCH, 'a.ts')).toBe('both')
})

test('work that was tried out on main and taken off again keeps a name when a new phase takes its branch', async () => {
  const shop = gitProject()
  const phase = phaseOf(shop)
  await enterPhase(phase)
  shop.make('old.ts', 'first round\n')
  await commitPhase(phase, { subject: 'feat: old' })
  const ours = shop.git('rev-parse', 'HEAD')
  shop.git('switch', '--quiet', 'main')
  // The fast-forward puts the phase's own commit on main, and the revert takes its content off. By
  // history alone the branch looks fully merged, so that can't be the test for whether its work
  // may lose its name.
  shop.git('merge', '--quiet', '--ff', BRANCH)
  shop.git('revert', '--no-edit', 'HEAD')
  shop.git('push', '--quiet', 'origin', 'main')

  await enterPhase({ ...phase, phase: { ...phase.phase, isNew: true } })
  // The name is made from the first ten characters of the commit, so the old work can be found
  // from its hash.
  expect(shop.git('rev-parse', `plovin-kept-${ours.slice(0, 10)}`)).toBe(ours)
})

test('a new phase with the name of a merged one begins with the base branch as it is now', async () => {
  const shop = gitProject()
  const phase = phaseOf(shop)
  await enterPhase(phase)
  shop.make('old.ts', 'first round\n')
  await commitPhase(phase, { subject: 'feat: old' })
  const colleague = shop.colleague()
  // On the base branch is only a part of the phase, as after a pull request that was squashed and then changed.
  colleague.commit('newer.ts', '')
  colleague.git('push', '--quiet')
  shop.commit('unpushed.ts', 'never pushed\n')
  // Taken after the unpushed commit, so the kept branch must hold that as well and not just what
  // the remote has.
  const ours = shop.git('rev-parse', 'HEAD')

  const next = { ...phase, phase: { ...phase.phase, isNew: true } }
  const lines: string[] = []
  await enterPhase(next, { onLine: line => lines.push(line) })
  const keptBranch = `plovin-kept-${ours.slice(0, 10)}`
  // The order matters: switch -C moves the branch to main regardless of what it held, so the old
  // tip needs its other name before that.
  expect(lines).toEqual(['git fetch origin', `git branch ${keptBranch}`, `git switch -C ${BRANCH} main`])
  expect(shop.git('rev-parse', keptBranch)).toBe(ours)

  const files = ['README.md', 'newer.ts']
  // newer.ts was pushed by the colleague and is here nonetheless, so main was brought up to date
  // first. old.ts and unpushed.ts are left to the kept branch.
  expect(shop.git('ls-files').split('\n')).toEqual(files)
  // Somebody else may go on with it.
  expect(shop.remote.git('ls-tree', '--name-only', BRANCH).split('\n')).toEqual(files)

  // Without isNew the phase goes on with the branch as it stands and doesn't start over. The push
  // below succeeds because the remote's branch was replaced along with the local one.
  await enterPhase(phase)
  shop.make('new.ts', '')
  expect(await commitPhase(phase, { subject: 'feat: new' })).toMatchObject({ pushError: null })
  expect(shop.remote.git('ls-tree', '--name-only', BRANCH).split('\n')).toEqual([
    'README.md',
    'new.ts',
    'newer.ts',
  ])
})

test('nothing is built in the middle of the user’s own merge', async () => {
  const shop = gitProject()
  const phase = phaseOf(shop)
  await enterPhase(phase)
  shop.commit('a.ts', 'ours\n')
  // Both branches add a.ts with different text, so the merge below is sure to stop at a conflict.
  // It has no mark of Plovin's, so it counts as the user's.
  shop.git('switch', '--quiet', '--create', 'side', 'main')
  shop.commit('a.ts', 'side\n')
  shop.git('switch', '--quiet', BRANCH)

  expect(() => shop.git('merge', '--quiet', 'side')).toThrow()
  await expect(enterPhase(phase)).rejects.toThrow('A merge is unfinished in ~/Plovin/shop.')
})

test('where another computer has gone on with the phase, its work comes first', async () => {
  const shop = gitProject()
  const phase = phaseOf(shop)
  await enterPhase(phase)
  shop.make('first.ts', '')
  await commitPhase(phase, { subject: 'feat: first' })
  // Left uncommitted, as by a turn that was interrupted here while the colleague finishes the work
  // elsewhere.
  shop.make('half.ts', 'half\n')
  const colleague = shop.colleague()
  colleague.git('switch', '--quiet', BRANCH)
  colleague.commit('whole.ts', 'whole\n')
  colleague.git('push', '--quiet')
  const newest = colleague.git('rev-parse', 'HEAD')
  const label = `plovin: begun before another computer went on with ${BRANCH}`
  // The next phase is told where the branches of others stand by now.
  const knownTips = { [BRANCH]: newest }

  const next = { ...phase, phase: { number: 3, name: 'Search', isNew: true, knownTips } }
  // The old work belongs to the phase before and must not slip into the new one, so it is stashed
  // and the user is told under which label.
  expect((await enterPhase(next)).warning).toBe(
    `Kept in git stash: what was begun on this computer (“${label}”).`,
  )
  expect(shop.status()).toBe('')
  expect(shop.git('stash', 'list')).toContain(label)

  const samePhase = { ...phase, phase: { ...phase.phase, knownTips } }
  expect((await enterPhase(samePhase)).warning).toBeNull()
  expect(shop.read('whole.ts')).toBe('whole\n')

  // The branch now contains the known tip, so this is new work and not something begun before the
  // other computer went on. It stays where it is.
  shop.make('half.ts', 'half\n')
  expect((await enterPhase(samePhase)).warning).toBeNull()
  expect(shop.status()).toBe('?? half.ts')
})

test('a phase doesn’t begin without what earlier ones were merged with elsewhere', async () => {
  const shop = gitProject()
  const colleague = shop.colleague()
  colleague.commit('first.ts', 'first\n')
  colleague.git('push', '--quiet')
  const target = phaseOf(shop)
  const earlierPhases = [{ number: 1, name: 'Basics', commit: colleague.git('rev-parse', 'HEAD') }]
  const phase = { ...target, phase: { ...target.phase, isNew: true, earlierPhases } }
  const away = join(shop.folder, 'away.git')
  renameSync(shop.remote.path, away)

  const lacks = /^main on this \w+ lacks what earlier phases were merged with/
  // The commit of the earlier phase is neither here nor to be fetched while the remote is away.
  // The phase is refused before its branch is made, so the user stays on main.
  await expect(enterPhase(phase)).rejects.toThrow(lacks)
  expect(shop.branch()).toBe('main')
  renameSync(away, shop.remote.path)

  const before = shop.git('rev-parse', 'HEAD')
  shop.commit('first.ts', 'mine\n')
  // The phase begins with what was approved, and the user's own version stays on their branch.
  expect((await enterPhase(phase)).warning).toContain('Merge origin/main into main in ~/Plovin/shop')
  expect([shop.read('first.ts'), shop.at('main', 'first.ts')]).toEqual(['first\n', 'mine'])
  // Puts main back without the user's commit, so that it can simply follow origin/main. git allows
  // this because the phase's branch is the one checked out.
  shop.git('branch', '--force', 'main', before)
  expect(await enterPhase(phase)).toMatchObject({ branch: BRANCH, warning: null })
  expect(shop.read('first.ts')).toBe('first\n')
})

test('a phase that can’t begin because two approvals conflict says what to merge', async () => {
  const shop = gitProject()
  const target = phaseOf(shop)
  const away = join(shop.folder, 'away.git')
  renameSync(shop.remote.path, away)
  await enterPhase(target)
  shop.make('first.ts', 'ours\n')
  await commitPhase(target, { subject: 'feat: ours' })
  // It is merged, and waits for its push.
  await mergePhaseLocally(target).catch(() => {})
  renameSync(away, shop.remote.path)
  // With this, the user's own branch lacks what waits.
  shop.git('commit', '--quiet', '--amend', '--message', 'Mine')
  const colleague = shop.colleague()
  colleague.commit('first.ts', 'theirs\n')
  colleague.git('push', '--quiet')

  const earlierPhases = [{ number: 1, name: 'Basics', commit: colleague.git('rev-parse', 'HEAD') }]
  const next = { ...target, phase: { number: 3, name: 'Search', isNew: true, earlierPhases } }
  // There are two things to merge, and each message names the next: first the approved work that
  // waits here, then what the remote has.
  await expect(enterPhase(next)).rejects.toThrow('Merge plovin/base/main into main in ~/Plovin/shop')
  shop.git('merge', '--quiet', '--no-edit', 'plovin/base/main')
  await expect(enterPhase(next)).rejects.toThrow('Merge origin/main into main in ~/Plovin/shop')
  // The two versions of first.ts conflict, and this option settles that in favour of the user's
  // side without stopping.
  shop.git('merge', '--quiet', '--no-edit', '--strategy-option=ours', 'origin/main')
  expect(await enterPhase(next)).toMatchObject({ warning: null })
})

test('what was approved on another computer, and never pushed, isn’t gone without in silence', async () => {
  const shop = gitProject()
  const target = phaseOf(shop)
  // Forty hexadecimal digits, so it has the form of a commit hash, but no commit here has it.
  const earlierPhases = [{ number: 1, name: 'Basics', commit: 'ab'.repeat(20) }]
  const phase = { ...target, phase: { ...target.phase, isNew: true, earlierPhases } }

  const missing = expect.stringMatching(
    /^Phase 1 · Basics isn’t on main yet: it was approved on another comp/,
  )
  // Missing work is a warning here and not a refusal: the other computer may not push for a long
  // time, and the phase can begin without it.
  expect(await enterPhase(phase)).toMatchObject({ branch: BRANCH, warning: missing })
  expect(await describeMissingWork(target, earlierPhases)).toEqual(missing)

  // The phase arrives with another commit than the one that was approved, but with its marks.
  const colleague = shop.colleague()
  const marks = 'Plovin-Phase: 1 · Basics\nPlovin-Project: p1\nPlovin-Stage: 06 · implementation'
  // The second message becomes a paragraph of its own at the end, which is where git looks for
  // trailers.
  colleague.git('commit', '--quiet', '--allow-empty', '--message', 'Merge', '--message', marks)
  colleague.git('push', '--quiet')

  // The commit's hash still isn't found, so the phase is recognised by its trailers, as it must be
  // when a merge was made anew.
  expect(await describeMissingWork(target, earlierPhases)).toBeNull()
})
