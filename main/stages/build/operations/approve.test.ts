/*
 * Takes phases from a finished build through approvePhase to the base branch, with real Git
 * repositories and, where GitHub takes part, a double of it. Each test begins with testPhases, has
 * a phase built, and then approves it with a mark that stands for what the user has seen. The mark
 * is read afresh unless a test passes an older one, which is how an approval of something outdated
 * is played through. Refusals are checked by their code or message, successes by what has arrived
 * on main. Work that goes on in the background is waited for with isIdle or vi.waitFor before its
 * result is read.
 */
import { execFileSync } from 'node:child_process'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { mergePullRequest as mergeOnPage } from '../../../../test/doubles/github/pull-requests'
import { PATIENCE_MS } from '../../../../test/patience.mjs'
import { describeMissingWork, github, ownWork } from '../../../git'
import { getDefaults, saveDefaults } from '../../../git/repositories/settings'
import { moveProject } from '../../../pipeline/operations'
import { getProject, listPhases, ownMemberId } from '../../../session'
import { must } from '../../../session/for-tests'
import { resolve } from '../../../session/workspace/access'
import { targetOf } from '../../common/record'
import { isIdle } from '../../common/work'
import { answerWaitingMessages } from '../drives'
import { testPhases } from '../for-tests'
import { mergedPhases, phaseStatus } from '../phases/progress'
import type { PhaseRow } from '../phases/records'
import { log, ofPhase, store } from '../phases/store'
import { ensurePullRequest, updatePrBody } from '../pull-request/open'
import { refreshReport } from '../pull-request/refresh'
import { approvePhase } from './approve'
import { deployTarget, fixPullRequest, refreshChecks, rerunChecks } from './pull-request'
import { takeFiles, usersFiles } from './users-files'

type Phases = Awaited<ReturnType<typeof testPhases>>

const markOf = ({ record }: Phases) => store.approves(record)?.mark
/**
 * The default mark is worked out at the time of the call, so it covers what the record knows by
 * then. Without continueNext: false, a successful approval would go straight on to building the
 * next phase.
 */
const approve = (t: Phases, more = {}, mark = markOf(t)) =>
  approvePhase(t.id, { continueNext: false, ...more }, mark)

/** Handed over, as the work on it leaves it. */
async function inReview(t: Phases, at = 0) {
  const row = t.record.phases[at]!
  await t.build(row)
  // The order matters: the pull request needs the branch that build() has made, and the report
  // needs the pull request.
  await ensurePullRequest(t.record, t.run, row)
  await refreshReport(t.record, row)
  return row
}

/**
 * Asks the service and not the record in memory, so it shows what has really been recorded there.
 */
const statuses = async ({ id }: Phases) => must(await listPhases(id)).map(({ status }) => status)

test('an approved phase reaches the base branch and the next one is built; the last one ends the stage', async () => {
  const t = await testPhases()
  const { repository, double } = t.github!
  const [first, second] = t.record.phases as [PhaseRow, PhaseRow]
  await t.build(first)
  // This answer is used up by the first approval. The second one below opens the pull request as
  // #1.
  double.plan('POST /repos/acme/shop/pulls', { status: 502 })
  expect(await approve(t)).toMatchObject({
    error: {
      code: 'merge_failed',
      message:
        'Couldn’t open the pull request: GitHub answered 502. Settings → Repository providers requires green checks.',
    },
  })
  // The failed attempt has left nothing behind in the service, so the same phase can be approved
  // again.
  expect(await statuses(t)).toEqual(['pending', 'pending'])

  must(await approve(t, { phase: 1, note: '  Well done. ', continueNext: true }))
  expect(await repository.git('log', '-1', '--format=%B', 'main')).toBe(
    'Merge phase 1 · Cart (#1)\n\nWell done.\n\nApproved in Plovin Arbenza.\n',
  )
  expect(first.pr).toMatchObject({ state: 'merged', draft: false })
  const events = t.record.events.map(({ type }) => type)
  // The approval is logged before the merge for two reasons: a refusal by the service has to be
  // known while nothing is merged yet, and a merge that is cut off is later found again by this
  // event.
  expect(events.indexOf('approved')).toBeLessThan(events.indexOf('merged'))
  expect(must(await deployTarget(t.id, 1))).toMatchObject({
    name: 'Cart',
    sha: await repository.sha('main'),
  })
  expect(await deployTarget(t.id, 2)).toMatchObject({
    error: { message: 'Phase 2 · Checkout isn’t merged yet: approve it first.' },
  })

  // approvePhase returns while phase 2 is still being built, so its work shows here already. Its
  // outcome can be checked only after isIdle.
  expect(t.record.working).toMatchObject({ phase: 2 })
  expect(await isIdle(t.record, PATIENCE_MS)).toBe(true)
  expect([t.record.error, t.record.gitError, phaseStatus(t.record, second)]).toEqual([null, null, 'review'])
  // The number may come as text, since it is compared after Number(): '2' matches phase 2. A note
  // of blanks counts as none, so the merge message below has no paragraph for it.
  const view = must(await approve(t, { phase: '2', note: ' ' }))
  expect(await repository.git('log', '-1', '--format=%B', 'main')).toBe(
    'Merge phase 2 · Checkout (#2)\n\nApproved in Plovin Arbenza.\n',
  )
  expect(t.checkout.branch()).toBe('main')
  expect(t.checkout.read('src/Cart.ts')).toContain('Cart = 1')
  expect(view).toMatchObject({ phase: 'approved', stage: { status: 'done' }, error: null })
  // The list counts from zero, so index 5 is stage 6.
  expect(must(await getProject(t.id)).stages[5]).toMatchObject({ status: 'done' })
})

test('a phase is approved with the change that a colleague has asked for, though that was cut off', async () => {
  const t = await testPhases({ phases: ['Cart'], github: false })
  const row = t.record.phases[0]!
  const head = await t.build(row)
  const of = { task: row.tasks[0]!.vaskId, ...ofPhase(row) }
  // The message is from another member than the one who approves. It is answered all the same,
  // because approvePhase asks for waiting messages from anybody.
  log(t.record, t.run, {
    type: 'message',
    id: 'red',
    by: 'mem_ben',
    mode: 'change',
    text: 'Paint it red',
    ...of,
  })
  // A rework that has a start but no end, together with the half-written red.css, is what a turn
  // leaves behind when the application ends in the middle of it.
  log(t.record, t.run, { type: 'rework-start', others: [], head, ...of })
  t.checkout.make('red.css', 'half')
  t.planTurn(/Paint it red/, [{ write: 'red.css', content: 'red' }, { say: 'COMMIT: feat: red' }])
  const error = { message: expect.stringContaining('hasn’t answered yet') }
  // This approval is refused, but it also sets the agent to work on the waiting message. Hence the
  // wait for isIdle before the next try.
  expect(await approve(t)).toMatchObject({ ok: false, error })
  expect(await isIdle(t.record, PATIENCE_MS)).toBe(true)
  // Nor has the next phase anything to do with half a fix of this one.
  log(t.record, t.run, { type: 'fix-start', fix: 1, conflicts: [], failing: ['lint'], ...ofPhase(row) })
  t.checkout.make('half.js', 'half')
  must(await approve(t))
  expect(t.remote.at('main', 'red.css')).toBe('red')
  // half.js was neither committed nor thrown away: the working tree is clean, and the file's
  // changes lie in a stash named after the fix that was given up.
  expect([t.checkout.status(), t.checkout.git('stash', 'list')]).toEqual([
    '',
    expect.stringContaining('fix 1'),
  ])
})

test('an approval has a change answered that failed before, as where the phase’s branch was in use elsewhere', async () => {
  const t = await testPhases({ phases: ['Cart'], github: false })
  const row = t.record.phases[0]!
  await t.build(row)
  // Git doesn't check out one branch in two worktrees. The checkout has to leave the phase's
  // branch before the other worktree can take it, and from then on the agent's turn can't enter
  // it.
  t.checkout.git('switch', 'main')
  const elsewhere = join(t.checkout.path, '..', 'elsewhere')
  t.checkout.git('worktree', 'add', elsewhere, row.branch!)
  const of = { task: row.tasks[0]!.vaskId, ...ofPhase(row) }
  const message = { id: 'blue', by: await ownMemberId(), mode: 'change', text: 'Paint it blue' } as const
  log(t.record, t.run, { type: 'message', ...message, ...of })
  // True means that an answer was begun, not that it succeeded. The failure shows in gitError once
  // the work has ended.
  expect(await answerWaitingMessages(t.record)).toBe(true)
  expect(await isIdle(t.record, PATIENCE_MS)).toBe(true)
  expect(t.record.gitError).toContain('Couldn’t hand your message to the agent')

  t.checkout.git('worktree', 'remove', elsewhere)
  t.planTurn(/Paint it blue/, [{ write: 'blue.css', content: 'blue' }, { say: 'COMMIT: feat: blue' }])
  // The failed message still counts as unanswered, so the approval hands it over again, now that
  // the branch is free, and asks the user to look at the result first.
  expect(await approve(t)).toMatchObject({ error: { message: expect.stringContaining('It does so now') } })
  expect(await isIdle(t.record, PATIENCE_MS)).toBe(true)
  must(await approve(t))
  expect(t.remote.at('main', 'blue.css')).toBe('blue')
})

test('only what the user has seen is merged, with green checks, by who may do it', async () => {
  const t = await testPhases()
  const { repository, double } = t.github!
  const row = await inReview(t)
  // Besides the code and the message, this checks after each refusal that no work is left running
  // and that the pull request is still unmerged.
  const refused = async (code: string, message: string, more = {}, mark = markOf(t)) => {
    expect(await approve(t, more, mark)).toMatchObject({
      ok: false,
      error: { code, message: expect.stringContaining(message) },
    })
    expect(t.record.working).toBeNull()
    expect(repository.pullRequests[0]!.mergedAt).toBeNull()
  }
  await refused('invalid_state', 'Phase 1 is the one under review.', { phase: 2 })
  await refused('conflict', 'Phase 1 · Cart changed. Look at it, then approve.', {}, 'older')

  // The mark is taken before the colleague's commit, and the record doesn't know that commit yet.
  // The first comparison therefore passes, and it is the repeated one during the merge that
  // refuses.
  const seen = markOf(t)
  await repository.commit({ 'theirs.txt': 'x\n' }, { branch: row.branch! })
  await refused('conflict', 'changed', {}, seen)
  expect(store.approves(t.record)?.ownCommits).toMatchObject([{ subject: 'Change files' }])

  // The two conclusions are for two runs of the same check: it fails at first and succeeds when it
  // is run again below.
  repository.checks.push([{ name: 'test', conclusion: ['failure', 'success'], log: 'FAIL cart' }])
  await refused('checks_pending', 'Checks are still running on PR #1 (0 of 1 checks passed')
  // With each look the double lets the check get further; after three it has come to its
  // conclusion.
  for (let looks = 0; looks < 3; looks++) await refreshReport(t.record, row)
  await refused('checks_failed', 'Checks failed on PR #1 (1 of 1 check failed). Fix them')
  const head = repository.pullRequests[0]!.headSha
  double.plan(`GET /repos/acme/shop/commits/${head}/check-runs?per_page=100&filter=latest`, { status: 502 })
  // Checks that can't be read don't count as green, so the merge is refused.
  await refused('merge_failed', 'Couldn’t read the checks of PR #1: GitHub answered 502.')

  // The user may turn that off, and comes back to the same phase.
  const defaults = getDefaults()
  // The second round puts the original setting back, on which the rest of the test relies.
  for (const requireGreenChecks of [false, defaults.requireGreenChecks]) {
    must(saveDefaults({ ...defaults, requireGreenChecks }))
    expect(must(await refreshChecks(t.id)).settings).toMatchObject({ requireGreenChecks })
  }
  const view = must(await rerunChecks(t.id))
  expect(view.report).toMatchObject({
    ci: { state: 'pending', failed: 0, running: 1 },
    problems: [],
    canRerun: false,
    canFix: false,
  })
  expect(await fixPullRequest(t.id)).toMatchObject({
    error: { message: 'The pull request has nothing to fix: no conflicts, no failing checks.' },
  })
  for (let looks = 0; looks < 4; looks++) await refreshReport(t.record, row)
  expect(await rerunChecks(t.id)).toMatchObject({ error: { code: 'nothing_to_rerun' } })

  await t.colleague('rita@example.com', 'reviewer')
  await t.signIn('rita@example.com')
  must(await resolve())
  await refused('forbidden', 'Reviewers can view and comment')
  await t.signIn('ines@example.com')
  // The user has changed twice by now, so the record is asked for again under the account that
  // approves.
  must(await store.recordOf(t.id))
  repository.pullRequests[0]!.state = 'closed'
  await refused('pr_closed', 'PR #1 was closed on GitHub.')
  repository.pullRequests[0]!.state = 'open'
  must(await approve(t))
  expect(await repository.git('show', 'main:theirs.txt')).toBe('x')
})

test('what was approved with a phase isn’t asked for again when GitHub has made one commit of it', async () => {
  const t = await testPhases({ phases: ['Cart'] })
  const { repository } = t.github!
  repository.mergeMethods = ['squash']
  // With the signed-in user's address, the commit counts as their own work and not as a
  // colleague's. It is made before the phase begins, so the phase's branch carries it along.
  t.checkout.git('config', 'user.email', 'ines@example.com')
  t.checkout.commit('own.txt', 'x')
  repository.checks.push([{ name: 'test' }])
  const row = await inReview(t)
  for (let looks = 0; looks < 3; looks++) await refreshReport(t.record, row)
  // Brings the user's commits into the record first, so that the mark which approve() reads
  // already includes them.
  await store.seeOwnCommits(t.record)
  expect(store.approves(t.record)?.ownCommits).toMatchObject([{ subject: 'Change own.txt' }])
  must(await approve(t))
  expect(await repository.git('show', 'main:own.txt')).toBe('x')
  // A squash puts a new commit on main, and the original one is not among its ancestors. Compared
  // by ancestry alone, own.txt would still look like work that is waiting to be merged.
  expect(await ownWork(targetOf(t.record))).toEqual([])
})

test('the user has to look only once at what they have committed themselves', async () => {
  const t = await testPhases({ phases: ['Cart'] })
  const row = await inReview(t)
  t.checkout.git('config', 'user.email', 'ines@example.com')
  t.checkout.commit('own.txt', 'x')
  // The refusal itself makes the commit known to the record, so the mark taken after it covers
  // own.txt.
  expect(await approve(t)).toMatchObject({ error: { code: 'conflict' } })
  expect(store.approves(t.record)?.ownCommits).toMatchObject([{ subject: 'Change own.txt' }])

  // The next try pushes the commit, and GitHub begins to check it.
  t.github!.repository.checks.push([{ name: 'test' }])
  const seen = markOf(t)
  expect(await approve(t)).toMatchObject({ error: { code: 'checks_pending' } })
  for (let looks = 0; looks < 3; looks++) await refreshReport(t.record, row)
  // The mark from before the push is still accepted: neither pushing a commit that was already
  // shown nor the progress of its checks makes the user look again.
  must(await approve(t, {}, seen))
  expect(await t.github!.repository.git('show', 'main:own.txt')).toBe('x')
})

test('a phase that was merged on GitHub isn’t missed where only its one commit has arrived', async () => {
  const t = await testPhases()
  const { repository } = t.github!
  repository.mergeMethods = ['squash']
  const row = await inReview(t)
  const [pull] = repository.pullRequests
  // GitHub doesn't merge drafts, so the pull request is made ready first, as a person would do on
  // its page.
  await mergeOnPage(repository, Object.assign(pull!, { draft: false }), { method: 'squash', title: 'Cart' })
  must(await approve(t))
  await repository.git('branch', '--delete', '--force', row.branch!)
  const path = join(t.folder, 'colleague')
  execFileSync('git', ['clone', '--quiet', `file://${repository.path}`, path])
  const theirs = { ...targetOf(t.record), checkout: { path, display: path } }
  expect(await describeMissingWork(theirs, mergedPhases(t.record))).toBeNull()
})

test('in another repository, the number of a pull request belongs to somebody else’s', async () => {
  const t = await testPhases({ phases: ['Cart'] })
  const { repository, double } = t.github!
  const row = await inReview(t)
  double.moveRepository('acme/shop', 'acme/store')
  must(await moveProject(t.id, 'acme/store'))
  must(await store.recordOf(t.id))
  // After a mere renaming it is still the same repository, so number 1 still means the phase's own
  // pull request.
  expect(await refreshReport(t.record, row)).toMatchObject({ number: 1, head: row.branch })

  const stall = await double.addRepository('acme/stall', null)
  await repository.git('push', '--quiet', stall.path, 'main')
  await stall.commit({ 'theirs.txt': 'x\n' }, { branch: 'theirs' })
  const theirs = { title: 'Theirs', head: 'theirs', base: 'main', body: 'Mine', draft: false }
  // Takes number 1 in the new repository, the number that the phase's pull request had in the old
  // one.
  must(await github.openPullRequest('acme/stall', theirs))
  must(await moveProject(t.id, 'acme/stall'))
  must(await store.recordOf(t.id))
  updatePrBody(t.record, row)
  must(await approve(t))
  // The first body is still "Mine", so neither updatePrBody nor the approval has touched the other
  // pull request. The phase got a second one, and that was merged.
  expect(stall.pullRequests).toMatchObject([
    { body: 'Mine', mergedAt: null },
    { head: row.branch, mergedAt: expect.any(String) },
  ])
})

test('what was cut off behind the merge is recorded without the user', async () => {
  const t = await testPhases({ phases: ['Cart'] })
  t.github!.repository.checks.push([{ name: 'test' }])
  const row = await inReview(t)
  for (let looks = 0; looks < 3; looks++) await refreshReport(t.record, row)
  // Kept from before the spy is set; otherwise the mock would call itself for the requests that it
  // lets through.
  const { fetch } = globalThis
  const cut = vi.spyOn(globalThis, 'fetch').mockImplementation((url, init) => {
    // Just the service's approval of the phase fails. The log entry before it and the merge on
    // GitHub go through, which leaves the phase merged but unrecorded.
    if (/phases\/\w+\/approve$/.test(String(url))) return Promise.reject(new TypeError('fetch failed'))
    return fetch(url, init)
  })
  expect(await approve(t)).toMatchObject({ error: { code: 'network_error' } })
  expect(t.record.error?.message).toContain('Phase 1 · Cart merged, but the Pipeline API didn’t record it:')
  cut.mockRestore()
  expect(await statuses(t)).toEqual(['pending'])

  // Loading the record starts the recovery: it finds the approval in the log, compares its commit
  // with the head of the merged pull request, and records the merge. No caller awaits this, hence
  // the polling below.
  must(await store.recordOf(t.id, { reload: true }))
  await vi.waitFor(async () => expect(await statuses(t)).toEqual(['merged']))
  await vi.waitFor(() => expect(store.driver.peek(t.id)).toMatchObject({ phase: 'approved', error: null }))
})

test('without GitHub a phase is merged here, with what others have pushed once that was seen', async () => {
  const t = await testPhases({ phases: ['Cart'], github: false })
  const row = t.record.phases[0]!
  await t.build(row)
  t.seed.git('fetch', '--quiet')
  t.seed.git('switch', '--quiet', row.branch!)
  t.seed.commit('theirs.txt', 'x\n')
  t.seed.git('push', '--quiet')
  expect(await approve(t)).toMatchObject({
    error: { message: 'Phase 1 · Cart changed. Look at it, then approve.' },
  })
  expect(row.commits.at(-1)?.subject).toBe('Change theirs.txt')

  // Others may push at the very last moment, too.
  const { fetch } = globalThis
  // The first request with "approved" in its body is the log entry written just before the merge.
  // The push thus lands after the approval was checked and before anything is merged. The spy is
  // removed first, so it happens once.
  const line = vi.spyOn(globalThis, 'fetch').mockImplementation((url, init) => {
    if (String(init?.body).includes('approved')) {
      line.mockRestore()
      t.seed.git('pull', '--quiet')
      t.seed.commit('late.txt', 'x\n')
      t.seed.git('push', '--quiet')
    }
    return fetch(url, init)
  })
  // Seen by hand first, then among the phase's commits.
  for (const code of ['merge_failed', 'conflict', 'conflict']) {
    // Each round reads a new mark, so a refusal here comes from something that was found out after
    // that mark was taken.
    expect(await approve(t)).toMatchObject({ error: { code, message: expect.stringContaining('changed') } })
  }
  expect(t.remote.subjects('main')).not.toContain('Change late.txt')
  must(await approve(t))
  expect(t.remote.subjects('main')[0]).toBe('Merge phase 1 · Cart into main')
  expect(t.remote.at('main', 'theirs.txt')).toBe('x')
  expect(must(await deployTarget(t.id, 1)).sha).toBe(t.remote.git('rev-parse', 'main'))
})

test('a file of the user on which the agent has built comes along when they say so, and no other one', async () => {
  const t = await testPhases({ phases: ['Cart'], github: false })
  const row = t.record.phases[0]!
  await t.build(row)
  t.checkout.write('prices.js', 'export const prices = []\n')
  t.checkout.write('salaries.txt', 'Private\n')
  const users = async () => must(await usersFiles(t.id)).map(({ path }) => path)
  // Sorted, so that the test doesn't depend on the order in which the files are listed.
  expect((await users()).toSorted()).toEqual(['prices.js', 'salaries.txt'])

  must(await takeFiles(t.id, ['prices.js']))
  expect(t.remote.at(row.branch!, 'prices.js')).toContain('prices')
  expect(await users()).toEqual(['salaries.txt'])
  expect(await approve(t)).toMatchObject({ ok: true })
  expect(t.remote.at('main', 'prices.js')).toContain('prices')
  // The file is still untracked in the checkout, and no branch of the remote has a commit with it:
  // it was neither taken along nor in the way of the approval.
  expect([t.checkout.status(), t.remote.git('log', '--all', '--format=%h', '--', 'salaries.txt')]).toEqual([
    '?? salaries.txt',
    '',
  ])
})
