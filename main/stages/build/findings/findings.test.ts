/*
 * Runs the client's requests against test services, and the fixing of a finding against small git
 * projects in which a callback plays the agent. Most of the git tests go through `turn`: it holds
 * stage 7's tree, lets `fixFinding` run the callback inside `tree.guard`, and then answers with a
 * fixed text. The outcome comes from that text together with what the callback did to the files.
 * Commits made under `asAgent` count as the agent's, and unmarked ones as the user's. `fixFinding`
 * itself leaves the files uncommitted, so a test that wants the commit calls `commitFix`
 * afterwards.
 */
import { chmodSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { checkKeyOf } from '../../../../common/checks'
import type { Env } from '../../../core/platform'
import { hold, MARKS_AGENT, type Tree } from '../../../git'
import { type GitProject, gitProject } from '../../../git/for-tests'
import { createProject, stageEnv, startRun } from '../../../session'
import { must, testServices } from '../../../session/for-tests'
import type { Run } from '../../../session/records'
import { create } from '../../../session/vault/vault'
import type { FindingRecord, NewFinding } from '../../common/records'
import type { Answer } from '../../common/turn'
import { STOPPED } from '../../common/work'
import {
  createCheck,
  createFindings,
  createFixTask,
  dismissFinding,
  listChecks,
  listFindings,
  rerunCheck,
  resolveFinding,
  updateCheck,
  updateFixTask,
} from './client'
import { commitFix, type FixRequest, fixFinding, fixSubject, notCommitted } from './fix'
import { fixPrompt } from './prompt'

/**
 * The title, file and line come back word for word in the prompt and the commit message that later
 * tests expect, so changing one here means changing those texts too.
 */
const found: NewFinding = {
  severity: 'high',
  title: 'Missing null check',
  file: 'src/pay.ts',
  line: 12,
  rule: 'no-null',
  snippet: null,
  fixHint: null,
}
const finding: FindingRecord = {
  ...found,
  id: 'f1',
  resolution: 'open',
  resolutionReason: null,
  resolvedBy: null,
  resolvedAt: null,
  autoDismissed: false,
  superseded: false,
}
/**
 * `check` is the key and `tool` the product: together they become “Lint check (ESLint)” in the
 * prompt.
 */
const request: FixRequest = { project: 'Shop', finding, check: 'lint', tool: 'ESLint', taskId: 't1' }

test('checks and their findings are kept, resolved and turned into tasks', async () => {
  await testServices()
  const source = { mode: 'create', repositoryName: 'acme/shop', repositoryUrl: '' } as const
  const { id } = must(await createProject({ name: 'Shop', premise: 'Sell tickets', source }))
  const run = must(await startRun(id, 1, { trigger: 'user' }))
  const check = must(await createCheck(run.id, { toolId: 'eslint', name: 'Lint', status: 'running' }))
  // Numbered titles make each finding distinct, so comparing the lists shows both that all 250 are
  // kept and that they come back in the order given.
  const many = Array.from({ length: 250 }, (_, at) => ({ ...found, title: `Finding ${at}` }))
  must(await createFindings(check.id, many))
  must(await updateCheck(check.id, { status: 'needs_review', summary: '250 problems', durationMs: 5 }))
  expect(must(await listChecks(run.id))).toMatchObject([{ summary: '250 problems', findingCount: 250 }])
  const listed = must(await listFindings(check.id))
  expect(listed.map(({ title }) => title)).toEqual(many.map(({ title }) => title))
  const [first, second] = listed.map(each => each.id)

  const refused = {
    ok: false,
    error: { code: 'validation_failed', message: 'Say why the finding is dismissed.' },
  }
  // A reason of spaces is trimmed to nothing and refused by the client before it sends a request.
  // Leaving the reason out, as in the next call, defaults to null and ends the same way.
  expect(await dismissFinding(first!, '   ')).toEqual(refused)
  expect(await resolveFinding(first!, 'dismissed')).toEqual(refused)
  expect(must(await dismissFinding(first!, 'A test')).autoDismissed).toBe(false)
  expect(must(await resolveFinding(second!, 'fixed')).resolution).toBe('fixed')
  // Opening the finding again must clear the time of the earlier “fixed”, or it would look open
  // and resolved at once.
  expect(must(await resolveFinding(second!, 'open')).resolvedAt).toBeNull()
  expect(must(await rerunCheck(check.id)).status).toBe('queued')

  // The finding is open again by now, and the task must point back to it through `findingId`.
  const task = must(await createFixTask(second!))
  expect(task).toMatchObject({ origin: 'fix_finding', findingId: second })
  const blocked = { status: 'blocked', reason: 'A key is missing' } as const
  expect(must(await updateFixTask(task.id, blocked))).toMatchObject(blocked)
})

// Case and outer spaces don't matter, the singular “Unit test” is still understood, and a name
// that belongs to no check falls to the LLM review.
test.each([
  ['Build & run', 'build'],
  [' Unit test ', 'unit'],
  ['UNIT TESTS', 'unit'],
  ['LLM Review', 'llm_review'],
  ['Accessibility', 'llm_review'],
])('%s is the check %s', (name, key) => expect(checkKeyOf(name)).toBe(key))

test('an agent is told the finding, or what to set up', () => {
  const prompt = fixPrompt({ ...request, command: 'npx eslint .' })
  // The whole text is compared, so a change to any word or line break of the prompt shows up here.
  expect(prompt).toBe(`Fix this finding in “Shop”, reported by stage 07’s Lint check (ESLint).

- Severity: high
- Finding: Missing null check
- Where: src/pay.ts:12
- Rule: no-null

Read the code around it, fix the cause, and check related places for the same problem.
Confirm with the check’s own command when it’s quick: \`npx eslint .\`.`)
  // This rule stands for a tool that isn't set up. There is no place in the code to read then, so
  // the prompt names the document with the main flows and drops the rule and place.
  const missing = { ...finding, rule: 'plovin.missing.playwright', file: null }
  const setUp = fixPrompt({ ...request, finding: missing, featuresDoc: 'docs/FEATURES.md' })
  expect(setUp).toContain('the main flows in docs/FEATURES.md')
  expect(setUp).not.toMatch(/- Rule|- Where|Read the code around it/)
})

/**
 * Each answer costs 1, so a result's `costUsd` tells how many turns were run.
 */
const answered = (text: string, sessionId: string | null = null): Answer => ({
  ok: true,
  engine: 'claude_code',
  reason: null,
  sessionId,
  model: null,
  text,
  costUsd: 1,
  durationMs: 1,
  error: null,
  code: null,
  way: null,
  stashed: null,
})

/** The stage's agent does what `act` does, and then says this. */
const turn = (
  shop: GitProject,
  text: string,
  act = () => {},
  signal = new AbortController().signal,
  env: Env = process.env,
) =>
  hold(shop.stage(7), { env }, tree =>
    fixFinding(
      { signal, env },
      tree,
      request,
      async () => (await tree.guard('fix', async () => act())) && answered(text),
    ),
  )

// In the last row the second answer has no keyword, and the reason expected is the question from
// the first answer, not the text of the second.
test.each([
  ['COMMIT: fix: null', { outcome: 'commit', subject: 'fix: null' }],
  ['QUESTION: Which one?', { outcome: 'blocked', reason: 'Which one?' }],
  ['I can’t say.', { outcome: 'blocked', reason: 'Shall I go on?' }],
])('a change is a fix only when its agent says so: it is asked once, and says “%s”', async (last, result) => {
  const shop = gitProject()
  const { signal } = new AbortController()
  const asked: unknown[] = []
  const fixed = await hold(shop.stage(7), {}, tree =>
    fixFinding({ signal, env: {} }, tree, request, async (_, conversation) => {
      asked.push(conversation?.id)
      // Both turns leave this file, so even the blocked rows report a change and none of them ends
      // as an idle turn.
      shop.make('a.ts', 'half')
      // The first call has no conversation and ends in a question. The second continues session
      // `s1` and gives the row's text.
      return answered(conversation ? last : 'Shall I go on?', 's1')
    }),
  )
  // 1 for the first turn and 1 for the follow-up: the costs are added up, not replaced by the last
  // one.
  expect(fixed).toMatchObject({ ...result, changed: ['a.ts'], costUsd: 2 })
  expect(asked).toEqual([undefined, 's1'])
})

/** What an agent's program does with git. */
const asAgent = (work: () => void) => () => {
  // Programs started during `work` inherit these variables, which mark their commits as an
  // agent's. `work` has to be synchronous, since the marks are taken away as soon as it returns.
  for (const [name, value] of Object.entries(MARKS_AGENT)) vi.stubEnv(name, value)
  work()
  for (const name of Object.keys(MARKS_AGENT)) vi.stubEnv(name, undefined)
}

test('a fix is what the agent has changed, but for what the user was changing', async () => {
  const shop = gitProject()
  // README.md has a change before the turn starts, so it stays the user's even after the agent has
  // written to it too.
  await hold(shop.stage(7), {}, async () => shop.write('README.md', 'The user’s\n'))
  const work = asAgent(() => {
    shop.write('README.md', 'Both\n')
    // Paths under `.vask/` are filtered out of `changed`.
    shop.write('.vask/notes.md', '')
    // This is no longer an uncommitted change when the turn ends. It is found because the files
    // are compared with the HEAD from before the turn.
    shop.commit('src/a.ts', 'committed')
    // The space and the accented letter check that such a path comes back as it is, without git's
    // quoting or escapes.
    shop.write('src/new folder/b é.ts', 'left')
  })
  const fixed = await turn(shop, 'COMMIT: fix: null', work)
  expect(fixed).toMatchObject({ outcome: 'commit', subject: 'fix: null', costUsd: 1 })
  expect(fixed.changed.toSorted()).toEqual(['src/a.ts', 'src/new folder/b é.ts'])
  expect(shop.at('HEAD', 'README.md')).toBe('A shop')
})

test('a fix in a file that the user is changing isn’t called nothing', async () => {
  const shop = gitProject()
  await hold(shop.stage(7), {}, async () => shop.write('pay.ts', 'The user’s\n'))
  // `changed` ends up empty, so the agent's COMMIT isn't enough. `mendWithAgent` then looks for a
  // file of the user's that was written since the turn began, and names it in the reason.
  const fixed = await turn(shop, 'COMMIT: fix: null', () => shop.write('pay.ts', 'Both\n'))
  expect(fixed).toMatchObject({
    outcome: 'blocked',
    changed: [],
    reason: expect.stringMatching(/ changed pay\.ts, which has changes of yours/),
  })
})

/** What was pushed has it for good, whatever comes behind it. */
const commitTwice = (shop: GitProject, value: string) => () => {
  const branch = shop.git('branch', '--show-current')
  // The value is added and replaced on a side branch, so the final files don't have it but the
  // history does.
  shop.git('switch', '--quiet', '--create', 'side')
  shop.commit('own.ts', value)
  shop.commit('own.ts', 'process.env.STRIPE_KEY')
  shop.git('switch', '--quiet', branch)
  // `--no-ff` forces a merge commit where git could simply move the branch forward, so the agent's
  // history isn't a straight line.
  shop.git('merge', '--quiet', '--no-ff', '--no-edit', 'side')
  // An empty commit carries the value in its message alone, where no look at the files would find
  // it.
  shop.git('commit', '--quiet', '--allow-empty', '--message', `Take ${value} out`)
}

test('a secret’s value that the user tries out in the code doesn’t hold up a fix, one of the agent’s does', async () => {
  await testServices()
  const source = { mode: 'create', repositoryName: 'acme/shop', repositoryUrl: '' } as const
  const { id } = must(await createProject({ name: 'Shop', premise: 'Sell tickets', source }))
  const value = 'sk_live_51H8x9Qz'
  must(await create({ scope: 'workspace', projectId: null, stages: [7], name: 'STRIPE_KEY', value }))
  const env = await stageEnv(id, 7)
  const shop = gitProject()
  // The user's own file has the secret's value and stays uncommitted. It isn't among the paths of
  // the fix, so it must not block one.
  await hold(shop.stage(7), {}, async () => shop.write('mine.ts', value))
  const fix = (path: string, content: string) =>
    turn(shop, 'COMMIT: fix: pay', () => shop.write(path, content), undefined, env)
  expect(await fix('pay.ts', 'paid')).toMatchObject({ outcome: 'commit', changed: ['pay.ts'] })
  const own = await turn(shop, 'COMMIT: fix: pay', asAgent(commitTwice(shop, value)), undefined, env)
  // pay.ts is listed again because the fix before it was never committed.
  expect(own).toMatchObject({ outcome: 'commit', changed: ['own.ts', 'pay.ts'] })
  // `-S` lists commits that add or remove the text. An empty answer means that no commit on the
  // branch brings the value in, not even one that a later commit corrected.
  expect(shop.git('log', '--format=%s %b', '-S', value)).toBe('')
  expect(shop.git('log', '-1', '--format=%B')).not.toContain(value)
  // The reason gives the place and the secret's name, so the value itself isn't repeated to the
  // user.
  const reason = expect.stringMatching(/^key\.ts:1 has the value of STRIPE_KEY\. /)
  const leak = asAgent(() => shop.commit('key.ts', value))
  expect(await turn(shop, 'COMMIT: fix: pay', leak, undefined, env)).toMatchObject({ reason })
  // Blocking the fix isn't enough when the agent has already committed the value: that commit must
  // be gone from the branch as well.
  expect(shop.git('log', '--format=%s', '-S', value)).toBe('')
  expect(await fix('key.ts', value)).toMatchObject({ outcome: 'blocked', reason })
})

test('what the user commits while a check runs stays as it is, although a “secret” is a word of the code', async () => {
  await testServices()
  const source = { mode: 'create', repositoryName: 'acme/shop', repositoryUrl: '' } as const
  const { id } = must(await createProject({ name: 'Shop', premise: 'Sell tickets', source }))
  // An ordinary word that the code already contains. Taking it for a leak would rewrite commits
  // that have nothing to do with a secret.
  const value = 'production'
  must(await create({ scope: 'workspace', projectId: null, stages: [7], name: 'NODE_ENV', value }))
  const env = await stageEnv(id, 7)
  const shop = gitProject()
  shop.commit('env.ts', value)
  await hold(shop.stage(7), { env }, tree =>
    tree.guard('Unit tests', async () => {
      shop.commit('a.ts', '')
      shop.commit('b.ts', '')
    }),
  )
  // Git lists the newest first. Both commits are still separate and keep their own messages,
  // although they were made while the tree was guarded.
  expect(shop.git('log', '-2', '--format=%s')).toBe('Change b.ts\nChange a.ts')
})

// In the second row the sole file written is a document under `.vask/`, which doesn't count, so
// the turn is reported as having changed nothing.
test.each([
  [
    'BLOCKED: It’s right as it is.',
    { outcome: 'blocked', reason: 'It’s right as it is.', changed: ['a.ts'] },
    'a.ts',
  ],
  ['Done.', { outcome: 'blocked', reason: 'Claude Code finished without changing any file.' }, '.vask/a.md'],
])('%s', async (text, result, file) => {
  const shop = gitProject()
  expect(await turn(shop, text, () => shop.write(file, ''))).toMatchObject(result)
})

test.each([
  ['BLOCKED: It needs a key.', 'blocked'],
  ['Shall I go on?', 'blocked'],
])('half a fix that its agent has committed itself is on no branch: “%s”', async (text, outcome) => {
  const shop = gitProject()
  // The user may commit something of their own at the same time.
  await turn(shop, text, () => void shop.commit('mine.ts', ''))
  // This commit has no agent's marks, so it stays on the branch although the turn is blocked.
  expect(shop.git('log', '-1', '--format=%s')).toBe('Change mine.ts')
  const half = asAgent(() => void shop.commit('a.ts', 'half'))
  expect(await turn(shop, text, half)).toMatchObject({ outcome, changed: ['a.ts'] })
  // The commit is undone but its content isn't lost: a.ts is back as a staged new file, and a
  // later fix can take it up.
  expect(shop.status()).toBe('A  a.ts')
})

test('a turn that ends on another branch has failed, and one that was stopped has not', async () => {
  const shop = gitProject()
  // The answer says COMMIT, yet the result is a failure that names the branch: the work isn't
  // where the stage would commit it.
  const astray = await turn(shop, 'COMMIT: fix: a', () => void shop.git('switch', '--quiet', '-c', 'mine'))
  expect(astray).toMatchObject({ outcome: 'failed', reason: expect.stringContaining('mine') })
  // The signal is aborted before the turn begins. Being stopped wins over the COMMIT in the text,
  // and the changed file is still reported.
  const stopped = await turn(shop, 'COMMIT: fix: a', () => shop.write('a.ts', ''), AbortSignal.abort(STOPPED))
  expect(stopped).toMatchObject({ outcome: 'stopped', changed: ['a.ts'] })
})

test('what an attempt left that was cut off belongs to the next one', async () => {
  const shop = gitProject()
  const target = shop.stage(7)
  const run = { id: 'r1', number: 4 } as Run
  const signal = new AbortController().signal
  const commit = (tree: Tree, changed: string[]) =>
    commitFix({ run, env: process.env }, tree, target, {
      finding,
      checkName: 'Lint',
      taskId: 't1',
      subject: 'Fixed it',
      changed,
    })
  await hold(target, {}, async tree => {
    shop.make('a.ts', 'half done')
    shop.write('other.ts', 'the user’s')
    const again = { ...request, left: ['a.ts'] }
    // The turn throws, which `mendWithAgent` turns into a failed result. `changed` therefore shows
    // just what the earlier attempt had left, without the user's other.ts.
    const { changed } = await fixFinding({ signal, env: {} }, tree, again, async () => {
      throw new Error('No agent.')
    })
    expect(changed).toEqual(['a.ts'])
    expect(await commit(tree, changed)).toBe(shop.git('rev-parse', 'HEAD'))
    // “Fixed it” is no conventional subject, so one is made from the stage and the finding's
    // title. The body names the finding and the task, and `fixSince` searches for the task's part.
    expect(shop.git('log', '-1', '--format=%B')).toContain(`fix(stage-07): missing null check

Fixes the Lint finding “Missing null check” at src/pay.ts:12.
Finding f1 · task t1
`)
    expect(shop.status()).toBe('?? other.ts')
    // A new change is needed here: with nothing left to commit in a.ts, `commitMended` would
    // answer the present HEAD instead of null.
    shop.make('a.ts', 'more')
    shop.write('.git/hooks/pre-commit', '#!/bin/sh\necho "a.ts: no semicolon"; exit 1\n')
    // Git skips a hook that isn't executable, and the commit would go through.
    chmodSync(join(shop.path, '.git/hooks/pre-commit'), 0o755)
    expect(await commit(tree, ['a.ts'])).toBeNull()
    // The next attempt is told, and can mend that.
    const earlierReason = notCommitted(target)
    expect(fixPrompt({ ...request, earlierReason })).toContain('has refused the commit: a.ts: no semicolon')
  })
})

test('a subject that isn’t a conventional one is made of the finding', () => {
  expect(fixSubject('fix(pay): null', finding, 7)).toBe('fix(pay): null')
  // `fix: ` and 96 letters make 101 characters, too long for a subject, so the agent's proposal is
  // dropped. Stage 9 is written as 09, and the title starts with a small letter.
  expect(fixSubject(`fix: ${'x'.repeat(96)}`, finding, 9)).toBe('fix(stage-09): missing null check')
})
