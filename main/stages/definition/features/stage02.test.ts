/*
 * Drives the features stage through its public operations, with a scripted agent, a real git
 * checkout and remote, and session records that can be changed behind the stage's back. A test
 * first gets an approved SPEC, plans what the agent does in its next turns, starts a run, and
 * waits until the view has no work left before it looks at the result. An approval carries the
 * mark of the view that was seen, so whatever changes in between must end in a refusal and a fresh
 * view. Forgetting the project and reading its state again shows that a result comes from what was
 * stored, not from memory.
 */
import { execSync } from 'node:child_process'
import { renameSync, rmSync } from 'node:fs'
import { dirname } from 'node:path'
import { expect, test, vi } from 'vitest'
import type { Result } from '../../../core/result'
import { ensureCheckout } from '../../../git'
import { setCloneRoot } from '../../../git/repositories/settings'
import { openComments } from '../../../pipeline'
import {
  appendRunLogs,
  approveStage,
  call,
  createArtifact,
  createArtifactVersion,
  getArtifactContent,
  getProject,
  getRunLogs,
  listStageRuns,
  patchRun,
  startRun,
} from '../../../session'
import { must } from '../../../session/for-tests'
import { line } from '../../common/log'
import { type TestStages, testStages } from '../../for-tests'
import { stage02 } from './operations'
import type { Stage02View } from './records'

/**
 * No id here: the agent doesn't give one, and the tests expect it to come from the name, as
 * "Ticket sales" becomes ticket-sales.
 */
const FIELDS = {
  description: '',
  priority: 'must',
  phase: 1,
  effort: null,
  dependsOn: [],
  rationale: null,
  acceptance: [],
} as const
const FEATURES = ['Ticket sales', 'Refunds'].map(name => ({ ...FIELDS, name }))
const INPUTS = { prioritization: 'MoSCoW', targetRelease: 'v1', instructions: '' } as const
const MARK = /stage 02 — Features/

/**
 * Takes anything, so that a test can also have the agent write JSON that is no feature list. JSON
 * that is broken needs its content replaced after the call.
 */
const writes = (features: unknown) => ({
  write: '.vask/specs/features.json',
  content: JSON.stringify(features),
})

/** With a SPEC that was approved elsewhere. */
async function testFeatures() {
  // Both refusals are checked before stage 1 has any record, because the approval below unlocks
  // the stage for good in this project.
  const t = await testStages()
  expect(must(await stage02.state(t.id)).phase).toBe('locked')
  expect(await stage02.generate(t.id, INPUTS)).toMatchObject({
    error: { message: 'Approve SPEC.md in stage 01 first.' },
  })
  // The order matters: the document needs the id of the run that made it, and the approval names
  // version 1 of a document that must exist by then.
  const run = must(await startRun(t.id, 1, { trigger: 'user' }))
  const spec = { stageNumber: 1, fileName: 'SPEC.md', contentType: 'text/markdown', content: '# Tickets\n' }
  const { id } = must(await createArtifact(t.id, { ...spec, producedByRunId: run.id }))
  must(await patchRun(run.id, { status: 'needs_review' }))
  must(await approveStage(t.id, 1, { artifactVersions: [{ artifactId: id, version: 1 }] }))
  return t
}

/**
 * An operation answers as soon as its run has begun, so the end has to be waited for. While
 * nothing is known of the project, the check sees undefined, which isn't null, and the wait goes
 * on; that is why the result can be taken as present afterwards.
 */
async function done(t: TestStages, operation: Promise<Result<Stage02View>>): Promise<Stage02View> {
  must(await operation)
  await vi.waitFor(() => expect(stage02.peek(t.id)?.working).toBe(null), { interval: 20 })
  return stage02.peek(t.id)!
}

/**
 * Drops what is held in memory, as the end of the application would. The next call of state has to
 * build the view again from what was stored.
 */
const restart = (t: TestStages) => stage02.forget(t.id)
/** What the screen shows. */
const approve = (t: TestStages) => stage02.approve(t.id, stage02.peek(t.id)?.approves?.mark ?? '')
/**
 * One line for the whole list in its order, with what is left out in parentheses: "ticket-sales
 * (refunds)".
 */
const shown = ({ features }: Stage02View) =>
  features.map(({ id, included }) => (included ? id : `(${id})`)).join(' ')

test('a list is generated, curated and approved', async () => {
  const t = await testFeatures()
  t.planTurn(MARK, [{ say: 'I read.' }, writes(FEATURES), { say: 'Two features.' }])
  // A blank release counts as none and becomes v1, and the inputs that aren't passed get their
  // defaults. The phase is still not_started, since the answer comes before the agent has written
  // anything.
  expect(must(await stage02.generate(t.id, { targetRelease: ' ' }))).toMatchObject({
    phase: 'not_started',
    working: { activity: 'Starting…', regenerating: false },
    inputs: INPUTS,
  })
  expect(await stage02.generate(t.id, INPUTS)).toMatchObject({ error: { code: 'busy' } })
  // Reading the state starts nothing new here: it waits for the run that the first call began.
  const view = await done(t, stage02.state(t.id))
  expect(view).toMatchObject({
    phase: 'review',
    run: { status: 'needs_review', cost: { amount: 0.0123 }, outputs: [{ version: 1 }] },
    activity: ['I read.', 'Write .vask/specs/features.json', 'Two features.'],
    unsaved: false,
    error: null,
  })
  expect(t.turns()[0]?.prompt).toContain('<spec>\n# Tickets\n</spec>')

  const include = { kind: 'include', featureId: 'refunds', included: false } as const
  const add = { kind: 'add', fields: { ...FIELDS, name: 'Refunds' } } as const
  // Sent together on purpose. The second answer must hold both edits, so neither may start from a
  // list without the other. The added feature has the name of an existing one, whose id stays
  // taken even when it is left out, hence refunds-2.
  const decided = await Promise.all([stage02.decide(t.id, include), stage02.decide(t.id, add)])
  expect(shown(must(decided[1]!))).toBe('ticket-sales (refunds) refunds-2')
  expect(await stage02.decide(t.id, { kind: 'remove', featureId: 'refunds' })).toMatchObject({
    error: { message: 'Move generated features to the backlog instead.' },
  })
  // Edits alone save no new version of the document. Version 1 is the generated one, and the
  // approval below writes version 2.
  expect(stage02.peek(t.id)?.unsaved).toBe(true)

  const approved = must(await approve(t))
  expect(approved).toMatchObject({ phase: 'approved', unsaved: false, product: { currentVersion: 2 } })
  // The merge may end after the approval has answered, so main is polled. The text read from the
  // remote has no newline at its end, so the preview is compared without its own.
  await vi.waitFor(() =>
    expect(t.remote.at('main', '.vask/specs/PRODUCT.md')).toBe(approved.preview?.trimEnd()),
  )
  expect(t.remote.subjects('main')).toEqual(
    expect.arrayContaining([
      'docs(stage-02): generate the feature list (2 features)',
      'docs(stage-02): exclude Refunds, add Refunds',
    ]),
  )
  restart(t)
  // The whole view is compared, so each field of it must be recoverable from the records.
  expect(must(await stage02.state(t.id))).toEqual(approved)
})

test.each(['deleted', 'moved'])(
  'a list can be approved though somebody has %s the clone that it was written in',
  async what => {
    const t = await testFeatures()
    t.planTurn(MARK, [writes(FEATURES)])
    await done(t, stage02.generate(t.id, INPUTS))
    if (what === 'deleted') {
      rmSync(t.checkout.path, { recursive: true })
    } else {
      // The folder above the clone is renamed and made the new root, so the same clone now lies at
      // another path than the one the list was written in.
      const folder = dirname(t.checkout.path)
      renameSync(folder, `${folder}-moved`)
      await setCloneRoot(`${folder}-moved`)
      // Another stage has gone on there.
      const { repositoryUrl, repository } = must(await getProject(t.id)).facts
      // "existing" shows that the moved clone was found and not made a second time.
      expect(await ensureCheckout(t.id, repositoryUrl || repository || '', process.env)).toMatchObject({
        how: 'existing',
      })
    }
    expect(must(await approve(t))).toMatchObject({ phase: 'approved', error: null })
  },
)

test('a turn without a new list has failed, and is made again with one click', async () => {
  const t = await testFeatures()
  t.planTurn(MARK, [writes(FEATURES)])
  await done(t, stage02.generate(t.id, INPUTS))
  // The agent speaks but writes no file. The list of the first run is still there, and must not
  // pass for the result of this one.
  t.planTurn(MARK, [{ say: 'It is fine as it is.' }])
  const failed = await done(t, stage02.generate(t.id, INPUTS, 'Fewer'))
  const error = 'Claude Code finished without writing .vask/specs/features.json.'
  expect(failed).toMatchObject({
    error,
    failure: 'error',
    phase: 'review',
    stage: { status: 'needs_review' },
  })

  restart(t)
  expect(must(await stage02.state(t.id)).error).toBe(error)
  // The same sentence is used twice: as the prompt that sends the agent back to its unreadable
  // list, and as the error of the run when that second turn brings nothing better.
  const unread = /doesn’t hold a feature list Plovin can read/
  t.planTurn(MARK, [writes({ features: 'none' })])
  t.planTurn(unread, [{ say: 'I have.' }])
  expect((await done(t, stage02.retry(t.id))).error).toMatch(unread)
  t.planTurn(MARK, [{ hang: true }])
  must(await stage02.retry(t.id))
  // Five turns: the first list, the failed "Fewer", two in the first retry, and the one that
  // hangs. Cancelling before the fifth has begun would not test the stop of an agent at work.
  await vi.waitFor(() => expect(t.turns()).toHaveLength(5))
  stage02.cancel(t.id)
  expect(await done(t, stage02.state(t.id))).toMatchObject({ error: 'Stopped.', run: { status: 'canceled' } })
  // The feedback "Fewer" must still be in the prompt after three runs that failed or were stopped.
  // The content is cut off in the middle, so the agent gets a second turn to mend its JSON.
  t.planTurn(/Feedback from the user for this run:\nFewer/, [{ ...writes([]), content: '{"features": [' }])
  t.planTurn(/its JSON is broken/, [writes(FEATURES.slice(0, 1))])
  expect(await done(t, stage02.retry(t.id))).toMatchObject({
    error: null,
    features: [{ id: 'ticket-sales' }],
  })
  // Only what the user asked for is logged as theirs. Retries and the turns that mend a list add
  // no line.
  const asked = (await t.log(2)).filter(text => text.startsWith('plovin:user'))
  expect(asked).toEqual(['plovin:user Generate the feature list.', 'plovin:user Fewer'])
})

test('an edit counts at once, also offline, and outlives a new list', async () => {
  const t = await testFeatures()
  t.planTurn(MARK, [writes(FEATURES)])
  await done(t, stage02.generate(t.id, INPUTS))
  const exclude = (featureId: string) => stage02.decide(t.id, { kind: 'include', featureId, included: false })
  // The edit is made while the service is stopped, and memory is dropped before it is back. The
  // edit can therefore survive only if it was kept outside both.
  await t.stop()
  must(await exclude('refunds'))
  restart(t)
  await t.start()
  expect(shown(must(await stage02.state(t.id)))).toBe('ticket-sales (refunds)')
  // The new list has Refunds again, without a word on whether it is included. The user's choice
  // holds because the feature gets the same id. Mail shows that a name alone is enough.
  t.planTurn(MARK, [writes([...FEATURES, { name: 'Mail' }])])
  expect(shown(await done(t, stage02.generate(t.id, INPUTS, 'More')))).toBe('ticket-sales (refunds) mail')
  expect(t.turns()[1]?.prompt).toContain('"included": false')
  // Refunds is out already, so this leaves nothing in scope, and an approval of nothing is
  // refused.
  for (const id of ['ticket-sales', 'mail']) must(await exclude(id))
  expect(await approve(t)).toMatchObject({ error: { message: 'Include at least one feature.' } })
})

test.each<[string, number | null]>([
  ['somebody has uploaded', null],
  ['a teammate of another stage has changed', 1],
])('the document that %s is approved and merged', async (_, stage) => {
  const t = await testFeatures()
  // Without a stage there is no run to name, and the version counts as uploaded by a person. With
  // stage 1, the version belongs to a run, but not to one of this stage.
  const [other] = stage ? must(await listStageRuns(t.id, stage)) : []
  t.planTurn(MARK, [writes(FEATURES)])
  const { product } = await done(t, stage02.generate(t.id, INPUTS))
  const theirs = { producedByRunId: other?.id ?? null, content: '# Theirs\n', note: null }
  must(await createArtifactVersion(product!.id, theirs))
  // The mark is from before the other version. The refusal also brings the view up to date, so the
  // same call passes the second time with a new mark.
  expect(await approve(t)).toMatchObject({
    error: { code: 'conflict', message: 'The feature list changed. Look at it, then approve.' },
  })
  expect(stage02.peek(t.id)).toMatchObject({ uploaded: true, unsaved: false })
  must(await approve(t))
  expect(must(await getArtifactContent(product!.id))).toBe('# Theirs\n')
  await vi.waitFor(() => expect(t.remote.at('main', '.vask/specs/PRODUCT.md')).toBe('# Theirs'))
  // Approving a foreign version uses the run that is there and opens no other.
  expect(must(await listStageRuns(t.id, 2)).map(({ status }) => status)).toEqual(['done'])
})

test('the list follows a document that only lists its features', async () => {
  const t = await testFeatures()
  t.planTurn(MARK, [writes(FEATURES)])
  const { product } = await done(t, stage02.generate(t.id, INPUTS))
  // Bare bullets without ids or priorities. Ticket sales isn't among them and gets left out,
  // Refunds is matched to the one in the list, and Mail is added.
  const theirs = { producedByRunId: null, content: '# Ours\n\n- Refunds\n- Mail\n', note: null }
  must(await createArtifactVersion(product!.id, theirs))
  // Refused, as the document has changed since it was seen. It is called for the fresh view that
  // the next approval needs.
  await approve(t)
  expect(shown(must(await approve(t)))).toBe('(ticket-sales) refunds mail')
})

test('a stopped rework leaves the list as it was seen, and nothing of it behind its approval', async () => {
  const t = await testFeatures()
  t.planTurn(MARK, [writes(FEATURES)])
  const seen = await done(t, stage02.generate(t.id, INPUTS))
  // The new list is on disk when the agent hangs, so the stop comes at the moment when the file
  // and the list on the screen differ.
  t.planTurn(MARK, [writes(FEATURES.slice(1)), { hang: true }])
  must(await stage02.generate(t.id, INPUTS, 'Fewer'))
  await vi.waitFor(() => expect(t.turns()).toHaveLength(2))
  expect(await stage02.approve(t.id, seen.approves!.mark)).toMatchObject({ error: { code: 'busy' } })
  stage02.cancel(t.id)
  const stopped = await done(t, stage02.state(t.id))
  expect(stopped).toMatchObject({ error: 'Stopped.', stage: { status: 'needs_review' } })
  expect(shown(stopped)).toBe(shown(seen))

  // The mark from before the rework is still good, because the stopped run has changed nothing
  // that was seen.
  expect(must(await stage02.approve(t.id, seen.approves!.mark))).toMatchObject({
    phase: 'approved',
    error: null,
  })
  expect(await stage02.retry(t.id)).toMatchObject({ error: { message: 'There is nothing to retry.' } })
  restart(t)
  expect(must(await stage02.state(t.id))).toMatchObject({ phase: 'approved', error: null })
  // What is merged is the document as seen, not one made from the half-finished rework.
  await vi.waitFor(() => expect(t.remote.at('main', '.vask/specs/PRODUCT.md')).toBe(seen.preview?.trimEnd()))
})

test('a list that was made anew isn’t approved by whoever has seen the one before', async () => {
  const t = await testFeatures()
  t.planTurn(MARK, [writes(FEATURES)])
  const seen = await done(t, stage02.generate(t.id, INPUTS))
  t.planTurn(MARK, [writes([...FEATURES, { ...FIELDS, name: 'Mail' }])])
  await done(t, stage02.generate(t.id, INPUTS, 'More'))
  expect(await stage02.approve(t.id, seen.approves!.mark)).toMatchObject({ error: { code: 'conflict' } })
  expect(stage02.peek(t.id)).toMatchObject({ phase: 'review' })
})

test('what somebody has written into PRODUCT.md by hand stays in the branch’s history', async () => {
  const t = await testFeatures()
  t.planTurn(MARK, [writes(FEATURES)])
  await done(t, stage02.generate(t.id, INPUTS))
  // With -S, git lists the commits that add or remove the text. So it finds what was written by
  // hand even after the next version has replaced it.
  const kept = (text: string) => t.remote.git('log', '--format=%s', '-S', text, 'plovin/stage-02-features')
  t.checkout.write('.vask/specs/PRODUCT.md', 'Before a new list\n')
  t.planTurn(MARK, [writes(FEATURES.slice(1))])
  await done(t, stage02.generate(t.id, INPUTS, 'Fewer'))
  expect(kept('Before a new list')).toContain('PRODUCT.md as it was in the checkout')
  t.checkout.write('.vask/specs/PRODUCT.md', 'Before the approval\n')
  const seen = must(await approve(t))
  await vi.waitFor(() => expect(t.remote.at('main', '.vask/specs/PRODUCT.md')).toBe(seen.preview?.trimEnd()))
  expect(t.remote.git('log', '--format=%s', '-S', 'Before the approval', 'main')).toContain('as it was')
})

test('what somebody has committed on the stage’s branch themselves holds an automatic gate, and is seen before it is approved', async () => {
  const t = await testFeatures()
  t.planTurn(MARK, [writes(FEATURES), { say: 'Two features.' }])
  await done(t, stage02.generate(t.id, INPUTS))
  // With an automatic gate the run would be approved without anybody. It has to stop at
  // needs_review because of the foreign commit alone.
  await t.db.updateTable('stages').set({ gate_mode: 'auto' }).where('kind', '=', 'features').execute()
  // Git prefers the committer variables of the environment to its configuration, so they are unset
  // for Ana to be the committer. An empty commit is enough, since only its subject is looked for.
  const commit = (subject: string) =>
    `env -u GIT_COMMITTER_NAME -u GIT_COMMITTER_EMAIL git -C "${t.checkout.path}" -c user.name=Ana -c user.email=ana@example.com commit --quiet --allow-empty --message "${subject}"`
  // The checkout is left on a branch of the user's own. The log must say that the commit made
  // there was taken over to the stage's branch.
  t.checkout.git('switch', '--quiet', '--create', 'idea', 'main')
  t.planTurn(MARK, [{ othersRun: commit('WIP: not for anybody yet') }, writes(FEATURES), { say: 'Again.' }])
  const { approves, run } = await done(t, stage02.generate(t.id, INPUTS))
  const own = { sha: expect.any(String), subject: 'WIP: not for anybody yet' }
  expect(run).toMatchObject({
    status: 'needs_review',
    holdReasons: [expect.stringContaining('“WIP: not for anybody yet”')],
  })
  expect(approves?.ownCommits).toEqual([own])
  const log = must(await getRunLogs(run!.id)).lines.map(({ text }) => text)
  expect(
    log.find(text => text.includes(' was on idea, and is on plovin/stage-02-features now.')),
  ).toBeTruthy()

  // Made after the view, so its mark no longer covers the branch. The refusal names both commits,
  // the newest first.
  execSync(commit('Another one'))
  expect(await stage02.approve(t.id, approves!.mark)).toMatchObject({ error: { code: 'conflict' } })
  const named = stage02.peek(t.id)?.approves?.ownCommits?.map(({ subject }) => subject)
  expect(named).toEqual(['Another one', own.subject])
  await t.db.updateTable('stages').set({ status: 'running' }).where('kind', '=', 'features').execute()
  expect(await approve(t)).toMatchObject({ ok: false })
  await t.db.updateTable('stages').set({ status: 'needs_review' }).where('kind', '=', 'features').execute()

  // The approval arrives, and nobody here learns of it before the line is back.
  const { fetch } = globalThis
  let isCut = false
  // The approval itself is sent and takes effect, but its answer is thrown away. From then on,
  // requests fail without being sent, so nothing can be asked afterwards either.
  const line = vi.spyOn(globalThis, 'fetch').mockImplementation(async (...request) => {
    const isApproval = String(request[0]).endsWith('/approve')
    const answer = isCut ? null : await fetch(...request)
    isCut ||= isApproval
    if (isCut || !answer) throw new TypeError('terminated')
    return answer
  })
  expect(await approve(t)).toMatchObject({ error: { code: 'network_error' } })
  line.mockRestore()
  // The application may as well have been killed then.
  restart(t)
  // Reading the state must find the approval in the records and finish the merge that was cut off.
  must(await stage02.state(t.id))
  await vi.waitFor(() => expect(t.remote.subjects('main')).toEqual(expect.arrayContaining(named!)))
})

test('an approval passes over no comment that came while it was asked, and given twice at once it counts once', async () => {
  const t = await testFeatures()
  t.planTurn(MARK, [writes(FEATURES), { say: 'Two features.' }])
  const { product } = await done(t, stage02.generate(t.id, INPUTS))
  const ana = ['-c', 'user.name=Ana', '-c', 'user.email=ana@example.com']
  t.checkout.git(...ana, 'commit', '--quiet', '--allow-empty', '--message', 'By hand')
  must(await stage02.state(t.id))
  expect(must(await openComments(t.id, 2))).toEqual([])
  // Sent past the stage, so its view knows nothing of the comment. The approval has to look for
  // new ones itself.
  must(await call('POST', `/artifacts/${product?.id}/comments`, { text: 'Refunds are illegal.' }))
  expect(await approve(t)).toMatchObject({
    error: { code: 'conflict', message: expect.stringContaining('on PRODUCT.md: “Refunds are illegal.”') },
  })

  // Something on the way sends it twice, too, and a colleague pushes to the stage's branch at that very moment.
  const { fetch } = globalThis
  t.seed.git('fetch', '--quiet')
  t.seed.git('switch', '--quiet', 'plovin/stage-02-features')
  // For each approval, the colleague pushes first and then the request goes out twice. The caller
  // gets the second answer, which finds the stage approved already: invalid_state. The other call
  // is turned away as busy.
  const line = vi.spyOn(globalThis, 'fetch').mockImplementation(async (...request) => {
    if (String(request[0]).endsWith('/approve')) {
      t.seed.git('pull', '--quiet')
      t.seed.commit('late.txt', 'not for anybody yet\n')
      t.seed.git('push', '--quiet')
      await fetch(...request)
    }
    return fetch(...request)
  })
  const answers = await Promise.all([approve(t), approve(t)])
  line.mockRestore()
  // Either may be the first to get to the record.
  expect(answers.map(answer => answer.ok || answer.error.code).toSorted()).toEqual(['busy', 'invalid_state'])
  restart(t)
  must(await stage02.state(t.id))
  await vi.waitFor(() => expect(t.remote.subjects('main')).toContain('By hand'))
  // The late commit was on the remote branch before the approval was recorded, but nobody had seen
  // it, so it must stay out of main.
  expect(t.remote.subjects('main')).not.toContain('Change late.txt')
})

test('a colleague’s edit that comes while the approval is on its way is looked at first, and one behind it doesn’t count', async () => {
  const t = await testFeatures()
  t.planTurn(MARK, [writes(FEATURES)])
  const { run } = await done(t, stage02.generate(t.id, INPUTS))
  must(await stage02.decide(t.id, { kind: 'include', featureId: 'refunds', included: false }))
  // Writes the decision straight into the log of the run, as it would come from another computer.
  // Here "line" is the imported log helper; other tests have a local spy of that name.
  const colleagueIncludes = async (featureId: string, included: boolean) => {
    const decision = { kind: 'include', featureId, included }
    must(await appendRunLogs(run!.id, [line.event({ type: 'decision', decision })]))
  }

  const { fetch } = globalThis
  /** The colleague is faster than the first request for this path. */
  const beforeRequest = (path: RegExp, edit: () => Promise<void>) => {
    // The spy removes itself before the edit, so it acts once and the requests of the edit go
    // through untouched.
    const spy = vi.spyOn(globalThis, 'fetch').mockImplementation(async (...request) => {
      if (path.test(String(request[0]))) {
        spy.mockRestore()
        await edit()
      }
      return fetch(...request)
    })
  }
  const refused = { error: { code: 'conflict', message: expect.stringMatching(/then approve/) } }
  // Two different moments: first just before the document's new version is saved, then just before
  // the approval is sent. In both, the edit must show in the view and the approval must be
  // refused.
  beforeRequest(/\/versions$/, () => colleagueIncludes('refunds', true))
  expect(await approve(t)).toMatchObject(refused)
  expect(shown(stage02.peek(t.id)!)).toBe('ticket-sales refunds')
  beforeRequest(/\/approve$/, () => colleagueIncludes('ticket-sales', false))
  expect(await approve(t)).toMatchObject(refused)
  expect(shown(stage02.peek(t.id)!)).toBe('(ticket-sales) refunds')

  const approved = must(await approve(t))
  // This edit is in the log behind the approval, and reading the log again must not let it change
  // the approved list.
  await colleagueIncludes('ticket-sales', true)
  restart(t)
  expect(must(await stage02.state(t.id))).toEqual(approved)
  expect(must(await getArtifactContent(approved.product!.id))).toBe(approved.preview)
})
