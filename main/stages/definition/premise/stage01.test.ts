/*
 * Plays stage 01 from the premise to the merged SPEC against a scripted agent, a service and a git
 * remote that belong to each test. A test plans the agent's turns first, each under a pattern that
 * its prompt has to match, then calls an operation of `stage01` and waits until the stage is idle.
 * What came of it is read in several places: the view, the prompts that the agent got, the stored
 * documents, the checkout and the remote's `main`. Failures are staged on the way, such as broken
 * uploads, hanging agents and edits by others, to see what a retry or an approval makes of them.
 */
import { existsSync, mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { expect, test, vi } from 'vitest'
import { config, setConfig } from '../../../core/config'
import type { Result } from '../../../core/result'
import { workTree } from '../../../git/for-tests'
import { registerStage } from '../../../pipeline'
import { moveProject } from '../../../pipeline/operations'
import {
  approveStage,
  call,
  createArtifactVersion,
  getArtifactContent,
  getArtifacts,
  listProjects,
  listStageRuns,
} from '../../../session'
import { must } from '../../../session/for-tests'
import { create } from '../../../session/vault/vault'
import { type TestStages, testStages } from '../../for-tests'
import { startApplication } from '../../whole-applications'
import { stage02 } from '../features/operations'
import { stage01 } from './operations'
import type { Stage01View } from './records'

/**
 * The second answer is a blank on purpose: `cleanAnswers` trims ' ' to nothing and keeps null,
 * which the prompt then shows as "(skipped)".
 */
const ANSWERS = [
  { id: 'q1', question: 'Who comes first?', answer: 'Small clubs' },
  { id: 'q2', question: 'By when?', answer: ' ' },
]
/**
 * What `formatAnswers` makes of `ANSWERS`: a heading, an empty line, then two lines for each item,
 * the answer indented by three spaces under its numbered question.
 */
const TOLD = 'My answers:\n\n1. Who comes first?\n   Small clubs\n2. By when?\n   (skipped)'

const writes = (file: 'brainstorm.md' | 'SPEC.md', content: string) => ({
  write: `.vask/specs/${file}`,
  content,
})

/** The operation, and everything that it starts. */
async function done(t: TestStages, operation: Promise<Result<Stage01View>>): Promise<Stage01View> {
  // An operation answers as soon as its work has begun, so a good result here says nothing yet of
  // how the agent fares. Its failures are found in the view's `error`, after the wait.
  must(await operation)
  // Work that is over is exactly null. While no view is held, `peek` gives undefined, which fails
  // `toBe(null)` too, so the wait goes on in that case as well.
  await vi.waitFor(() => expect(stage01.peek(t.id)?.working).toBe(null), { interval: 20 })
  return stage01.peek(t.id)!
}

/** The next operation finds what a new start of the application would find. */
const restart = (t: TestStages) => stage01.forget(t.id)

/** Up to a SPEC that waits for its approval. */
async function untilSpec(t: TestStages, content = '# Tickets\n\n## Users\n') {
  // Both turns are planned before the start, because the agent is called while `done` is still
  // waiting. The brainstorm is approved without a mark, so `approveBrainstorm` skips the
  // comparison with the text that was shown.
  t.planTurn(/vask:start/, [writes('brainstorm.md', '# Tickets\n'), { say: 'Read it.' }])
  t.planTurn(/vask:spec/, [writes('SPEC.md', content), { say: 'Approve it.' }])
  await done(t, stage01.start(t.id))
  return done(t, stage01.approveBrainstorm(t.id))
}

/** What the screen shows. */
const approve = (t: TestStages) => stage01.approve(t.id, stage01.peek(t.id)?.approves?.mark ?? '')

/**
 * Gives null for an operation that went through, so a test that expects a code also fails when
 * nothing was refused.
 */
const refusal = async (operation: Promise<Result<unknown>>) => {
  const result = await operation
  return result.ok ? null : result.error.code
}

const prompts = (t: TestStages) => t.turns().map(({ prompt }) => prompt)

test('a premise becomes an approved SPEC on the base branch', async () => {
  const t = await testStages()
  t.planTurn(/vask:start/, [{ say: 'Who comes first?' }])
  t.planTurn(/My answers/, [
    writes('brainstorm.md', '# Tickets\n\n## Problem\n\nQueues.\n'),
    { say: 'Read it.' },
  ])
  t.planTurn(/vask:spec/, [writes('SPEC.md', '# Tickets\n\n## Users\n'), { say: 'Approve it.' }])

  // `reply` is for three phases, and `not_started` isn't among them: the premise has to be told by
  // `start` first.
  expect(await refusal(stage01.reply(t.id, 'Hello'))).toBe('invalid_state')
  expect(must(await stage01.start(t.id))).toMatchObject({ working: { activity: 'Starting…' } })
  // The first step is still running. A second request is turned away as busy, not queued behind
  // it, and its answers have to be sent again.
  expect(await refusal(stage01.answer(t.id, ANSWERS))).toBe('busy')
  expect(await done(t, stage01.state(t.id))).toMatchObject({ phase: 'answering', error: null })
  const reviewed = await done(t, stage01.answer(t.id, ANSWERS))
  // Each scripted turn costs 0.0123: two of them make 0.0246 here, and the third brings the run to
  // 0.0369 below. The run stays open across the review of the brainstorm, so its cost adds up.
  expect(reviewed).toMatchObject({ phase: 'brainstorm_review', run: { status: 'running' }, costUsd: 0.0246 })
  // The three words are Tickets, Problem and Queues, without the heading marks. The one section is
  // the `##` heading; the title doesn't count as one.
  expect(reviewed.conversation.at(-1)).toMatchObject({ kind: 'artifact', words: 3, sections: 1, version: 1 })
  expect(must(await listProjects())).toMatchObject([
    { state: 'waiting_approval', activity: { waitsFor: 'Your review of brainstorm.md' } },
  ])
  // `approve` is for the SPEC alone. In the phase `brainstorm_review` it is refused, whatever mark
  // it brings.
  expect(await refusal(approve(t))).toBe('invalid_state')
  const spec = await done(t, stage01.approveBrainstorm(t.id))
  expect(spec).toMatchObject({
    phase: 'spec_review',
    run: {
      number: 1,
      status: 'needs_review',
      cost: { amount: 0.0369 },
      outputs: [{ version: 1 }, { version: 1 }],
    },
  })
  // Once there is a SPEC to review, free replies are closed. A wish for another text has to go
  // through `requestChanges`, which marks it as feedback for the prompt.
  expect(await refusal(stage01.reply(t.id, 'Shorter'))).toBe('invalid_state')
  const approved = await done(t, approve(t))
  expect(approved).toMatchObject({ phase: 'approved', stage: { status: 'done' } })
  await vi.waitFor(() => expect(t.remote.at('main', '.vask/specs/SPEC.md')).toContain('## Users'))
  // Also who merges it elsewhere learns what was looked at.
  expect(approved.stage.gate.commits).toEqual([t.remote.git('rev-parse', 'main^2')])

  // The conversation shows `APPROVAL_MESSAGE`, but the agent gets the `/vask:spec` command in its
  // place. The second prompt holds the answers alone, as the resumed session has already heard the
  // premise.
  expect(prompts(t)).toEqual([
    '/vask:start Sell tickets at the door',
    TOLD,
    '/vask:spec The user reviewed and approved .vask/specs/brainstorm.md in Plovin Arbenza. Proceed with the SPEC.',
  ])
  // One session ID for all turns after the first: that is what lets `promptOf` send just the
  // entries from `heardCount` on.
  expect(
    new Set(
      t
        .turns()
        .slice(1)
        .map(({ sessionId }) => sessionId),
    ).size,
  ).toBe(1)
  expect(t.remote.subjects('main')).toEqual(
    expect.arrayContaining(['docs(stage-01): brainstorm.md v1', 'docs(stage-01): SPEC.md v1']),
  )
  // What was just said and what is read again are the same.
  const { conversation, ...view } = stage01.peek(t.id)!
  restart(t)
  const again = must(await stage01.state(t.id))
  // IDs of entries aren't the same after they are read again, so they are dropped before the
  // comparison. The last line then compares the rest of the view, with the conversation taken from
  // the new one.
  const withoutIds = (entries: Stage01View['conversation']) => entries.map(({ id: _, ...entry }) => entry)
  expect(withoutIds(again.conversation)).toEqual(withoutIds(conversation))
  expect(again).toEqual({ ...view, conversation: again.conversation })
})

test('a mistyped repository is corrected and cloned, and what was edited is approved at once', async () => {
  const repositoryUrl = 'file:///nowhere/shpo.git'
  const t = await testStages({ source: { mode: 'import', repositoryName: 'acme/shpo', repositoryUrl } })
  t.planTurn(/vask:start/, [writes('brainstorm.md', '# Tickets\n'), { say: 'Read it.' }])
  // A clone that fails doesn't fail `start` itself. It is part of the first step, so the error
  // arrives in the view, together with the way to correct the address.
  expect(await done(t, stage01.start(t.id))).toMatchObject({
    error: expect.stringContaining('shpo'),
    way: { open: 'address' },
  })
  must(await moveProject(t.id, pathToFileURL(t.remote.path).href))
  expect(await done(t, stage01.retry(t.id))).toMatchObject({ phase: 'brainstorm_review', error: null })

  const { etag } = must(await stage01.openEditor(t.id, 'brainstorm.md'))
  // The answer to an edit already carries the mark of the new version. With it the approval can
  // follow at once, and it stands for version 2, not for the agent's text.
  const { approves } = must(await stage01.edit(t.id, 'brainstorm.md', '# Mine\n', etag))
  t.planTurn(/vask:spec/, [writes('SPEC.md', '# Tickets\n'), { say: 'Approve it.' }])
  expect(await done(t, stage01.approveBrainstorm(t.id, approves?.mark))).toMatchObject({
    phase: 'spec_review',
    brainstorm: { currentVersion: 2 },
  })
})

test('no words approve the brainstorm, also when the agent follows them', async () => {
  const t = await testStages()
  t.planTurn(/vask:start/, [writes('brainstorm.md', '# Tickets\n'), { say: 'Read it.' }])
  // The user types the very words of `APPROVAL_MESSAGE`. They reach the agent as plain text, since
  // `commandFor` goes by the ID of the approval entry and not by its wording.
  t.planTurn(/Brainstorm approved/, [writes('SPEC.md', '# Early\n'), { say: 'Here it is.' }])
  // This turn writes nothing. The SPEC that was written too early is still in the checkout, and
  // after the real approval it counts as version 1.
  t.planTurn(/vask:spec/, [{ say: 'It is there already.' }])
  await done(t, stage01.start(t.id))
  const asked = await done(t, stage01.reply(t.id, 'Brainstorm approved — write the SPEC.'))
  expect(asked).toMatchObject({ phase: 'brainstorm_review', spec: null, error: null })
  expect(prompts(t)).toHaveLength(2)
  expect(await done(t, stage01.approveBrainstorm(t.id))).toMatchObject({
    phase: 'spec_review',
    spec: { currentVersion: 1 },
  })
})

test('a word that the vault keeps too stays in the repository’s SPEC, also when others approve it', async () => {
  const t = await testStages()
  const text = '# The guestbook\n\n## Users\n\nReaders of the guestbook.\n'
  must(
    await create({ name: 'DB_NAME', scope: 'workspace', projectId: null, stages: [1], value: 'guestbook' }),
  )
  await untilSpec(t, text)
  const spec = must(await getArtifacts(t.id)).find(({ fileName }) => fileName === 'SPEC.md')
  // The stored copy has the vault's value blacked out. That copy must not find its way back into
  // the repository, which is checked at the end against the text as the agent wrote it.
  expect(must(await getArtifactContent(spec?.id ?? ''))).toContain('# The [redacted DB_NAME]')
  // Another process: it hasn't opened the vault.
  const app = await startApplication(t)
  const { approves } = await app.view('premise')
  await app.ask('premise.approve', t.id, approves?.mark)
  await vi.waitFor(() => expect(t.remote.subjects('main').join()).toContain('Merge stage 01'))
  expect(t.remote.at('main', '.vask/specs/SPEC.md')).toBe(text.trimEnd())
})

test('a document that leads to a private file is none', async () => {
  const t = await testStages()
  const key = join(t.home, '.aws', 'credentials')
  mkdirSync(dirname(key))
  writeFileSync(key, 'aws_secret_access_key = private')
  mkdirSync(join(t.folder, 'seed/.vask/specs'), { recursive: true })
  // The link is relative, so it resolves from wherever the repository is checked out. Four steps
  // up from `.vask/specs` lead to the folder that holds the checkout's parent, where `.aws` lies.
  symlinkSync('../../../../.aws/credentials', join(t.folder, 'seed/.vask/specs/SPEC.md'))
  const seed = workTree(join(t.folder, 'seed'))
  seed.commit('README.md', 'A trap\n')
  seed.git('push', '--quiet', 'origin', 'HEAD:main')
  t.planTurn(/vask:start/, [writes('brainstorm.md', '# Tickets\n'), { say: 'Read it.' }])
  expect(await done(t, stage01.start(t.id))).toMatchObject({ phase: 'brainstorm_review' })
  // Shows that the link really leads to the private file in the checkout. Without this, the
  // missing SPEC below could just mean that the link was broken.
  expect(t.checkout.read('.vask/specs/SPEC.md')).toContain('private')
  expect(must(await getArtifacts(t.id)).map(({ fileName }) => fileName)).toEqual(['brainstorm.md'])
})

test('an agent that fails is told everything again, with one click', async () => {
  const t = await testStages()
  // Shortens the pause before a further attempt, which the 503 below brings about.
  setConfig({ ...config(), retryBaseMs: 10 })
  t.planTurn(/vask:start/, [{ say: 'Who comes first?' }])
  await done(t, stage01.start(t.id))
  t.planTurn(/My answers/, [{ say: 'I write.' }, { exit: 3 }])
  const failed = await done(t, stage01.answer(t.id, ANSWERS))
  expect(failed).toMatchObject({ phase: 'answering', run: { status: 'failed' }, stage: { status: 'failed' } })
  expect(failed.error).toBeTruthy()

  restart(t)
  expect(must(await stage01.state(t.id)).error).toBe(failed.error)
  // The two failures differ: the exit with code 3 ended the run and waited for the user's retry,
  // while the 503 is followed by another attempt within the same step.
  t.planTurn(/My answers/, [{ fail: '503 Service Unavailable' }])
  t.planTurn(/My answers/, [writes('brainstorm.md', '# Tickets\n'), { say: 'Read it.' }])
  const mended = await done(t, stage01.retry(t.id))
  expect(mended).toMatchObject({ phase: 'brainstorm_review', error: null, run: { number: 2 } })
  // Both attempts of the second run begin with a new session, so `promptOf` goes back to the
  // premise and adds the answers after a blank line. The first two prompts, from before the
  // failure, are left out.
  expect(prompts(t).slice(2)).toEqual(Array(2).fill(`/vask:start Sell tickets at the door\n\n${TOLD}`))
  const shown = mended.conversation.flatMap(entry => ('text' in entry ? entry.text : entry.kind))
  // What is told to the agent again isn't added to the conversation again.
  expect(shown.filter(text => text === 'answers')).toHaveLength(1)
  expect(shown).toContainEqual(expect.stringMatching(/^Attempt 1 of 3 failed: .*503/))
  expect(await refusal(stage01.retry(t.id))).toBe('invalid_state')
})

test('words that the service could not take are kept until it can', async () => {
  const t = await testStages()
  t.planTurn(/vask:start/, [{ say: 'Who comes first?' }])
  await done(t, stage01.start(t.id))
  // The service goes away between two steps. The answers are accepted all the same and shown as
  // the last entry, with the error beside them.
  await t.stop()
  const offline = await done(t, stage01.answer(t.id, ANSWERS))
  expect(offline.error).toContain('Couldn’t reach the Pipeline API')
  expect(offline.conversation.at(-1)).toMatchObject({
    kind: 'answers',
    items: [{ answer: 'Small clubs' }, {}],
  })

  restart(t)
  await t.start()
  const back = must(await stage01.state(t.id))
  // The run waits for the next answer, as it did before.
  expect(back).toMatchObject({ error: offline.error, run: { status: 'running' } })
  expect(back.conversation.at(-1)).toMatchObject({ kind: 'answers' })
  t.planTurn(/My answers/, [writes('brainstorm.md', '# Tickets\n'), { say: 'Read it.' }])
  expect(await done(t, stage01.retry(t.id))).toMatchObject({ phase: 'brainstorm_review', error: null })
  // The agent hears the answers alone, without the premise: its session is resumed, and nothing of
  // the failed try had reached it.
  expect(prompts(t).at(-1)).toBe(TOLD)
})

test('a document that was stored when the connection broke counts', async () => {
  const t = await testStages()
  // The real `fetch` is taken before the spy replaces it; otherwise the mock would call itself
  // without end.
  const { fetch } = globalThis
  const broken = vi.spyOn(globalThis, 'fetch').mockImplementation(async (url, init) => {
    const response = await fetch(url, init)
    if (init?.method !== 'POST' || !String(url).endsWith('/artifacts')) return response
    // The request has gone through by now, so the document is stored while the caller sees a
    // broken connection. A retry has to find it there: one version and no second turn of the
    // agent.
    throw new TypeError('fetch failed')
  })
  t.planTurn(/vask:start/, [writes('brainstorm.md', '# Tickets\n'), { say: 'Read it.' }])
  const failed = await done(t, stage01.start(t.id))
  expect(failed).toMatchObject({
    phase: 'answering',
    error: expect.stringMatching(/^Couldn’t upload brainstorm.md: /),
  })
  broken.mockRestore()
  expect(await done(t, stage01.retry(t.id))).toMatchObject({
    phase: 'brainstorm_review',
    brainstorm: { currentVersion: 1 },
    error: null,
  })
  expect(t.turns()).toHaveLength(1)
})

test('a document that a power cut has emptied is written again, and one that was stored comes back', async () => {
  const t = await testStages()
  const file = '.vask/specs/brainstorm.md'
  const { fetch } = globalThis
  const broken = vi.spyOn(globalThis, 'fetch').mockImplementation(async (url, init) => {
    // Here the request is never sent, so nothing is stored. Once the file is emptied too, no copy
    // is left to restore, and the agent has to write it again.
    if (init?.method === 'POST' && String(url).endsWith('/artifacts')) throw new TypeError('fetch failed')
    return fetch(url, init)
  })
  t.planTurn(/vask:start/, [writes('brainstorm.md', '# Tickets\n'), { say: 'Read it.' }])
  await done(t, stage01.start(t.id))
  broken.mockRestore()
  t.checkout.write(file, '')
  t.planTurn(/brainstorm.md had reached its disk/, [writes('brainstorm.md', '# Tickets\n'), { say: 'Done.' }])
  expect(await done(t, stage01.retry(t.id))).toMatchObject({ phase: 'brainstorm_review', error: null })

  // A file of zero bytes counts as lost too. By now version 1 is stored, so it comes back from
  // there and the agent isn't asked for it.
  t.checkout.write(file, '\0'.repeat(10))
  t.planTurn(/vask:spec/, [writes('SPEC.md', '# Tickets\n'), { say: 'Approve it.' }])
  expect(await done(t, stage01.approveBrainstorm(t.id))).toMatchObject({ phase: 'spec_review' })
  expect(t.checkout.read(file)).toBe('# Tickets\n')
})

test('a SPEC whose run was canceled before its review can be approved', async () => {
  const t = await testStages()
  await untilSpec(t)
  // Puts the stage back as if it had never begun, while its documents stay stored. `restart` has
  // to follow, or the records in memory would hide the change.
  const anew = { status: 'not_started', last_run_id: null } as const
  await t.db.updateTable('runs').set({ status: 'canceled' }).execute()
  await t.db.updateTable('stages').set(anew).where('number', '=', 1).execute()
  restart(t)
  must(await stage01.state(t.id))
  // The canceled run can't be handed over any more, so `runToReview` starts number 2 for it. The
  // agent has no part in this: its turns remain the two that wrote the documents.
  expect(await approve(t)).toMatchObject({ data: { phase: 'approved', run: { number: 2, status: 'done' } } })
  expect(t.turns()).toHaveLength(2)
})

test('a stopped change leaves the SPEC as it was read, and that one is merged', async () => {
  const t = await testStages()
  t.planTurn(/vask:start/, [{ hang: true }])
  must(await stage01.start(t.id))
  await vi.waitFor(() => expect(t.turns()).toHaveLength(1))
  stage01.cancel(t.id)
  const stopped = await done(t, stage01.state(t.id))
  expect(stopped).toMatchObject({ error: 'Stopped.', failure: 'canceled', run: { status: 'canceled' } })

  t.planTurn(/vask:start/, [writes('brainstorm.md', '# Tickets\n'), { say: 'Read it.' }])
  t.planTurn(/vask:spec/, [writes('SPEC.md', '# As read\n'), { say: 'Approve it.' }])
  await done(t, stage01.retry(t.id))
  await done(t, stage01.approveBrainstorm(t.id))
  t.planTurn(/Change request/, [writes('SPEC.md', '# Half changed\n'), { hang: true }])
  must(await stage01.requestChanges(t.id, 'Tighten it'))
  // Waits until the half-done text is in the checkout. An approval before that would not show that
  // the stored version wins over what the agent left behind.
  await vi.waitFor(() => expect(t.checkout.read('.vask/specs/SPEC.md')).toContain('Half'))
  // Approving stops the agent.
  const approved = must(await approve(t))
  expect(approved).toMatchObject({
    phase: 'approved',
    error: null,
    run: { number: 3, status: 'done' },
    working: null,
  })
  await vi.waitFor(() => expect(t.remote.at('main', '.vask/specs/SPEC.md')).toBe('# As read'))
  expect(existsSync(join(t.userData, 'steps', 'nobody', `${t.id}-1.json`))).toBe(false)
})

test('an edit by hand reaches the agent, whatever stood in its way', async () => {
  const t = await testStages()
  await untilSpec(t, '# One\n')
  const editor = must(await stage01.openEditor(t.id, 'SPEC.md'))
  expect(editor).toMatchObject({ content: '# One\n', version: 1 })
  expect(await refusal(stage01.openEditor(t.id, 'brainstorm.md'))).toBe('invalid_state')
  expect(await refusal(stage01.openEditor(t.id, '../../x'))).toBe('validation_failed')
  expect(await refusal(stage01.edit(t.id, 'SPEC.md', '# One\n', editor.etag))).toBe('unchanged')
  await done(t, stage01.edit(t.id, 'SPEC.md', '# Two\r\n', editor.etag))
  expect(t.checkout.read('.vask/specs/SPEC.md')).toBe('# Two\n')
  // This etag was handed out with version 1, and the edit above has made version 2. Saving with it
  // would replace a text that the editor hasn't shown.
  expect(await stage01.edit(t.id, 'SPEC.md', '# Three\n', editor.etag)).toMatchObject({
    error: { code: 'conflict', message: expect.stringContaining('v2 is the current version') },
  })

  // Git refuses while the user is in the middle of a merge of their own.
  const merge = join(t.checkout.path, '.git', 'MERGE_HEAD')
  // Git takes a merge as unfinished for as long as `MERGE_HEAD` exists. The edit is then stored as
  // version 3, but can't be committed to the checkout until the merge is aborted.
  writeFileSync(merge, `${t.checkout.git('rev-parse', 'HEAD')}\n`)
  const { etag } = must(await stage01.openEditor(t.id, 'SPEC.md'))
  const blocked = await done(t, stage01.edit(t.id, 'SPEC.md', '# Three\n', etag))
  expect(blocked.error).toMatch(
    /^SPEC.md v3 is saved, but this \w+’s checkout wasn’t updated: A merge is unfinished/,
  )
  expect((await done(t, stage01.retry(t.id))).error).toContain('A merge is unfinished')
  t.checkout.git('merge', '--abort')
  restart(t)

  // The agent appends to the file that it finds. The result begins with "# Three" only if the edit
  // that was held up has reached the checkout before the agent's turn.
  t.planTurn(/Change request/, [{ run: 'cat .vask/specs/SPEC.md; echo "# Four" >> .vask/specs/SPEC.md' }])
  const changed = await done(t, stage01.requestChanges(t.id, 'Add four'))
  expect(changed).toMatchObject({ phase: 'spec_review', spec: { currentVersion: 4 }, run: { number: 2 } })
  expect(must(await getArtifactContent(changed.spec!.id))).toBe('# Three\n# Four\n')
})

test('what others do meanwhile is noticed', async () => {
  const t = await testStages()
  const { spec } = await untilSpec(t)
  // Somebody uploads a SPEC of their own just before the approval.
  must(await createArtifactVersion(spec!.id, { producedByRunId: null, content: '# Theirs\n', note: null }))
  // Reading the state takes in the other version and renews the mark in the view. `approve`
  // therefore approves version 2, which is what the screen would show by then.
  expect(must(await stage01.state(t.id)).spec?.currentVersion).toBe(2)
  await done(t, approve(t))
  await vi.waitFor(() => expect(t.remote.at('main', '.vask/specs/SPEC.md')).toBe('# Theirs'))

  // An edit opens the approved stage again.
  const { etag } = must(await stage01.openEditor(t.id, 'SPEC.md'))
  expect(await done(t, stage01.edit(t.id, 'SPEC.md', '# Ours\n', etag))).toMatchObject({
    phase: 'spec_review',
    error: null,
  })
  const [, version] = must(await getArtifacts(t.id)).map(({ id, currentVersion }) => ({
    artifactId: id,
    version: currentVersion,
  }))
  must(await approveStage(t.id, 1, { artifactVersions: [version!] }))
  expect(must(await stage01.state(t.id)).phase).toBe('approved')
})

const SILENT = { connectionType: 'cli', status: 'unreachable', config: {} }

test('the stage waits for its tools, and for the commands that its agent begins with', async () => {
  const t = await testStages()
  must(await call('PUT', '/integrations/vask', SILENT))
  // The status alone isn't enough: with another home folder the start is still refused, now
  // because the agent lacks the commands. Each refusal is cleared or overtaken before the next one
  // is tried.
  vi.stubEnv('HOME', t.folder)
  expect(await refusal(stage01.start(t.id))).toBe('integration_unreachable')
  must(await call('PATCH', '/integrations/vask', { status: 'connected' }))
  expect(await refusal(stage01.start(t.id))).toBe('vask_missing')
  t.remove('claude')
  must(await call('PATCH', '/integrations/claude_code', { status: 'disconnected' }))
  expect(await refusal(stage01.start(t.id))).toBe('agent_missing')
  // None of the three refusals has left a run behind, since `tellAgent` checks the tools and the
  // agent before it changes anything.
  expect(must(await listStageRuns(t.id, 1))).toEqual([])
})

test('an answer from a computer without an agent leaves the run waiting', async () => {
  const t = await testStages()
  t.planTurn(/vask:start/, [{ say: 'Who comes first?' }])
  await done(t, stage01.start(t.id))
  t.remove('claude')
  must(await call('PUT', '/integrations/claude_code', { ...SILENT, status: 'disconnected' }))
  expect(await refusal(stage01.reply(t.id, 'Small clubs'))).toBe('agent_missing')
  expect(must(await stage01.state(t.id, true))).toMatchObject({ phase: 'answering', error: null })
  expect(must(await listStageRuns(t.id, 1))).toMatchObject([{ status: 'running' }])
})

test('a tool that answers again doesn’t hold the next step back', async () => {
  const t = await testStages()
  await untilSpec(t)
  // The record calls the tool unreachable, but it can still be run here. The step goes ahead,
  // unlike with a status of `disconnected` and the program removed.
  must(await call('PUT', '/integrations/claude_code', SILENT))
  t.planTurn(/Change request/, [writes('SPEC.md', '# Tighter\n')])
  expect(await done(t, stage01.requestChanges(t.id, 'Tighten it'))).toMatchObject({
    error: null,
    spec: { currentVersion: 2 },
  })
})

/**
 * Makes the options for a project whose stages, one for each kind given, all have a gate that
 * opens without the user.
 */
const automatic = (...kinds: string[]) => {
  const stage = (kind: string) => ({ id: kind, kind, name: kind, artifactName: '', tools: [], gate: 'auto' })
  const pipeline = { apiVersion: 'plovin/v1', spec: { kind: 'linear', stages: kinds.map(stage) } }
  return { pipelineFile: { content: JSON.stringify(pipeline) } }
}

test('no gate opens by itself for a change that was stopped half-way', async () => {
  const t = await testStages(automatic('premise'))
  expect(await untilSpec(t, '# One\n')).toMatchObject({ phase: 'approved' })
  const { etag } = must(await stage01.openEditor(t.id, 'SPEC.md'))
  await done(t, stage01.edit(t.id, 'SPEC.md', '# Two\n', etag))
  t.planTurn(/Change request/, [writes('SPEC.md', '# Half\n'), { hang: true }])
  must(await stage01.requestChanges(t.id, 'Tighten it'))
  await vi.waitFor(() => expect(t.checkout.read('.vask/specs/SPEC.md')).toContain('Half'))
  stage01.cancel(t.id)
  // The gate is automatic, yet the stage stays in review, as its last change was never finished.
  // The user's approval then merges "# Two", the last stored text, and not the half in the
  // checkout.
  expect(await done(t, stage01.state(t.id))).toMatchObject({
    phase: 'spec_review',
    stage: { status: 'needs_review' },
  })
  must(await approve(t))
  await vi.waitFor(() => expect(t.remote.at('main', '.vask/specs/SPEC.md')).toBe('# Two'))
})

test('a brainstorm that somebody has changed is looked at before the SPEC is written from it', async () => {
  const t = await testStages()
  t.planTurn(/vask:start/, [writes('brainstorm.md', '# Tickets\n'), { say: 'Read it.' }])
  const { brainstorm, approves } = await done(t, stage01.start(t.id))
  must(
    await createArtifactVersion(brainstorm!.id, { producedByRunId: null, content: '# Theirs\n', note: null }),
  )
  expect(await stage01.approveBrainstorm(t.id, approves?.mark)).toMatchObject({
    error: { code: 'conflict', message: 'brainstorm.md changed. Look at it, then approve.' },
  })
  // Copying the brainstorm shows which text the agent had before it. The SPEC reads "# Theirs", so
  // the other version was brought into the checkout before the turn.
  t.planTurn(/vask:spec/, [{ run: 'cp .vask/specs/brainstorm.md .vask/specs/SPEC.md' }])
  const { spec } = await done(t, stage01.approveShown(t.id, stage01.peek(t.id)!.approves!.mark))
  expect(must(await getArtifactContent(spec!.id))).toBe('# Theirs\n')
})

test('a gate that opens by itself merges the SPEC, and the next stage hears of it', async () => {
  const t = await testStages(automatic('premise', 'features'))
  // Wraps the real `begin` of the next stage, so that it still runs while its calls are counted.
  // It has to be registered before the SPEC is written, because the gate opens within that step.
  const begin = vi.fn(stage02.begin)
  registerStage('features', { ...stage02, begin })
  const opened = await untilSpec(t)
  expect(opened).toMatchObject({ phase: 'approved', run: { status: 'done' } })
  expect(opened.stage.gate.commits).toEqual([t.remote.git('rev-parse', 'plovin/stage-01-premise')])
  expect(begin).toHaveBeenCalledExactlyOnceWith(t.id)
  await vi.waitFor(() => expect(t.remote.at('main', '.vask/specs/SPEC.md')).toContain('Users'))
})

test('who approves late what is written anew stops nobody’s work', async () => {
  const t = await testStages()
  t.planTurn(/vask:start/, [writes('brainstorm.md', '# Tickets\n'), { say: 'Read it.' }])
  const { approves } = await done(t, stage01.start(t.id))
  // The wait keeps the agent at work long enough for the late approval to arrive in the middle of
  // its turn.
  t.planTurn(/vask:spec/, [{ wait: 2000 }, writes('SPEC.md', '# Tickets\n'), { say: 'Written.' }])
  must(await stage01.approveBrainstorm(t.id, approves?.mark))
  await vi.waitFor(() => expect(prompts(t)).toHaveLength(2))
  // The mark belongs to the brainstorm, which no longer is what waits for approval. It is compared
  // before `store.cancel` is reached, so the refusal leaves the agent running, and the SPEC still
  // arrives without an error.
  expect(await refusal(stage01.approveShown(t.id, approves!.mark))).toBe('conflict')
  expect(await done(t, stage01.state(t.id))).toMatchObject({ phase: 'spec_review', error: null })
})
