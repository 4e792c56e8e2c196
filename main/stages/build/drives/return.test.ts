/*
 * Follows findings of testing back to the implementation, through a round of fixes, and on to
 * main. The tests use a pipeline that returns to the implementation when testing fails, and look
 * at both the state of the stage and the commits at the remote. Reading the state isn't neutral:
 * it begins a waiting round when an agent has something to mend. Therefore a test plans its turns
 * before the first call of stage06.state, and checks the outcome once the record is idle.
 */
import { expect, test, vi } from 'vitest'
import { STANDARD } from '../../../../services/pipeline/template-store'
import { PATIENCE_MS } from '../../../../test/patience.mjs'
import { ensureCheckout } from '../../../git'
import { getProject, patchRun, startRun } from '../../../session'
import { must } from '../../../session/for-tests'
import { isIdle } from '../../common/work'
import { testStages } from '../../for-tests'
import { Died, startApplication } from '../../whole-applications'
import { createCheck, createFindings } from '../findings/client'
import { stage06 } from '../operations'
import { store } from '../phases/store'

/** Testing sends what it finds back to the implementation. */
const RETURN = { action: 'return', returnToStageId: 'implementation', maxAttempts: 3 }
/**
 * The rule for failures belongs to the loop's phase, not to the stage. Without it, a failed run of
 * testing wouldn't queue the implementation again, and no test here would have a round to begin.
 */
const PIPELINE = JSON.stringify({
  apiVersion: 'plovin/v1',
  spec: {
    kind: 'loop',
    stages: STANDARD,
    loop: {
      reentryStageId: 'features',
      phases: [{ id: 'test', name: 'Test', stageIds: ['testing'], onFailure: RETURN }],
    },
  },
})

test('a return without findings waits for a person', async () => {
  const t = await testStages({ upTo: 'testing', pipelineFile: { content: PIPELINE } })
  const run = must(await startRun(t.id, 7, { trigger: 'user' }))
  must(await patchRun(run.id, { status: 'failed', error: { code: 'exit', message: 'It broke.' } }))
  const status = async () => must(await getProject(t.id)).stages[5]?.status
  expect(await status()).toBe('queued')
  expect(await stage06.begin(t.id)).toMatchObject({ ok: false, error: { code: 'invalid_state' } })
  // Looking begins nothing here: the run failed without findings, so there is no task for an agent
  // and hasFixesToDo is false.
  expect(must(await stage06.state(t.id))).toMatchObject({ phase: 'returned', working: null })

  expect(await ensureCheckout(t.id, `file://${t.remote.path}`, process.env)).toMatchObject({ ok: true })
  t.checkout.write('mended.js', 'by hand\n')
  t.checkout.write('salaries.txt', 'Private\n')
  const idle = async () => expect(await isIdle(must(await store.recordOf(t.id)), PATIENCE_MS)).toBe(true)
  // A start by the user does begin the round. With no task to do and no files named yet, it stops
  // before the merge and asks which uncommitted files belong to the fixes.
  must(await stage06.start(t.id))
  await idle()
  // Only the user knows which of their files belong to it.
  expect(must(await stage06.state(t.id))).toMatchObject({
    phase: 'returned',
    asksForFiles: true,
    error: null,
  })
  const usersFiles = must(await stage06.usersFiles(t.id)).map(({ path }) => path)
  expect(usersFiles.toSorted()).toEqual(['mended.js', 'salaries.txt'])
  // Only the named paths are committed. The round then merges them and finishes the stage, and
  // salaries.txt stays in the folder as an untracked file.
  must(await stage06.takeFiles(t.id, ['mended.js']))
  await idle()
  expect(await status()).toBe('done')
  expect(t.remote.at('main', 'mended.js')).toBe('by hand')
  expect(t.remote.git('log', '--all', '--format=%s', '--', 'salaries.txt')).toBe('')
  expect(t.checkout.status()).toBe('?? salaries.txt')
})

async function returned() {
  const t = await testStages({ upTo: 'testing', pipelineFile: { content: PIPELINE } })
  await sendBack(t.id, ['SQL from input', 'A key in the code'])
  const idle = async () => {
    expect(await isIdle(must(await store.recordOf(t.id)), PATIENCE_MS)).toBe(true)
    return must(await stage06.state(t.id))
  }
  return { ...t, idle }
}

/** A run of testing finds this, and its findings go back to the implementation. */
async function sendBack(projectId: string, titles: readonly string[]): Promise<void> {
  const run = must(await startRun(projectId, 7, { trigger: 'user' }))
  const check = must(await createCheck(run.id, { toolId: 'semgrep', name: 'Semgrep', status: 'running' }))
  const finding = {
    severity: 'high',
    file: 'pay.js',
    line: 1,
    rule: null,
    snippet: null,
    fixHint: null,
  } as const
  must(
    await createFindings(
      check.id,
      titles.map(title => ({ ...finding, title })),
    ),
  )
  // The status comes last because it is what sends the stage back. The findings have to exist by
  // then, or this would be a return without any.
  must(await patchRun(run.id, { status: 'needs_review' }))
}

test('findings that testing sends back are mended one by one, and by hand where the agent can’t', async () => {
  const t = await returned()
  const { idle } = t
  // A blocked finding doesn't end the round: the second one, which has no turn planned here, is
  // still mended. That leaves a count of 1, hence “1 finding” and “it” in the error.
  t.planTurn(/SQL from input/, [
    { write: 'half.js', content: 'half' },
    { say: 'BLOCKED: Say which database it is.' },
  ])
  // Looking at the stage begins what waits there.
  must(await stage06.state(t.id))
  const stuck = await idle()
  expect(stuck.error).toBe(
    '1 finding couldn’t be fixed automatically — fix it by hand and continue, or skip it.',
  )
  expect(stuck.fixes?.tasks.map(({ status, reason }) => [status, reason])).toEqual([
    ['blocked', 'Say which database it is.'],
    ['done', null],
  ])
  expect(t.checkout.status()).toBe('')

  t.checkout.write('pay.js', 'safe\n')
  // A blocked task isn't to do any more, so this round has nothing for an agent. It takes the
  // change in pay.js for work by hand and asks about it.
  must(await stage06.start(t.id))
  expect(await idle()).toMatchObject({ asksForFiles: true, phase: 'returned' })
  must(await stage06.takeFiles(t.id, ['pay.js']))
  expect(await idle()).toMatchObject({ error: null, phase: 'approved' })
  expect(t.remote.at('main', 'pay.js')).toBe('safe')
  expect(t.remote.at('main', 'notes/fixes.md')).toContain('Fixed')
  expect(t.remote.git('ls-tree', '--name-only', 'main')).not.toContain('half.js')
  expect(must(await getProject(t.id)).stages[5]?.status).toBe('done')
})

test('whatever is sent back begins when somebody looks, the second time as well', async () => {
  const t = await returned()
  for (const [title, file] of [
    ['SQL from input', 'sql.js'],
    ['An open redirect', 'redirect.js'],
  ] as const) {
    t.planTurn(new RegExp(title), [{ write: file, content: 'safe' }, { say: `COMMIT: fix: ${file}` }])
  }
  must(await stage06.state(t.id))
  expect(await t.idle()).toMatchObject({ error: null, phase: 'approved' })
  // This queues a run with a new id. The first round left its own id in triedReturnRunId, which
  // keeps a look from beginning the same round twice, but doesn't hold back this one.
  await sendBack(t.id, ['An open redirect'])
  must(await stage06.state(t.id))
  expect(await t.idle()).toMatchObject({ error: null, phase: 'approved' })
  expect(t.remote.at('main', 'redirect.js')).toBe('safe')
})

test('what a fix that was stopped has changed doesn’t reach the base branch when it is left out', async () => {
  const t = await returned()
  // The turn never ends by itself, so the stop below surely comes after half.js was written and
  // before anything is committed.
  t.planTurn(/SQL from input/, [{ write: 'half.js', content: 'half' }, { hang: true }])
  must(await stage06.state(t.id))
  const record = must(await store.recordOf(t.id))
  await vi.waitFor(() => expect(record.tracker?.files).toContain('half.js'))
  must(await stage06.stop(t.id))
  const { fixes } = await t.idle()
  // Skipping is enough for the round to go on: the other finding is mended and the stage approved
  // without another start. The half-done change is only in the stash.
  must(await stage06.skip(t.id, fixes!.number, fixes!.tasks[0]!.id))
  expect(await t.idle()).toMatchObject({ error: null, phase: 'approved' })
  expect(t.remote.at('main', 'notes/fixes.md')).toContain('Fixed')
  expect(t.remote.git('ls-tree', '--name-only', 'main')).not.toContain('half.js')
  expect(t.checkout.git('stash', 'list')).toContain('plovin: “Fix: SQL from input” fix (skipped)')
})

test('fixes that don’t reach the base branch finish nothing', async () => {
  const t = await returned()
  const { seed } = t
  const push = (content: string) => {
    seed.git('pull', '--quiet', '--rebase', 'origin', 'main')
    seed.commit('notes/fixes.md', content)
    seed.git('push', '--quiet', 'origin', 'HEAD:main')
  }
  // The pause keeps the turn open while the other version of the same file is pushed to main. Both
  // sides then add notes/fixes.md, which git can't merge by itself.
  t.planTurn(/SQL from input/, [
    { write: 'notes/fixes.md', content: 'Ours\n' },
    { run: 'sleep 1' },
    { say: 'COMMIT: fix: mend it' },
  ])
  must(await stage06.state(t.id))
  const record = must(await store.recordOf(t.id))
  await vi.waitFor(() => expect(record.tracker?.files).toContain('notes/fixes.md'))
  push('Theirs\n')
  const failed = await t.idle()
  expect(failed.error).toMatch(/^Couldn’t merge the fixes into main: .*notes\/fixes\.md/)
  // The merge into main failed on a conflict, so the recovery is a fix and not a plain retry.
  // finishStage isn't reached, and the stage stays returned.
  expect(failed).toMatchObject({ phase: 'returned', recovery: { kind: 'fix' } })
  expect(must(await getProject(t.id)).stages[5]?.status).not.toBe('done')

  seed.git('rm', '--quiet', 'notes/fixes.md')
  seed.git('commit', '--quiet', '--message', 'Take it back')
  seed.git('push', '--quiet', 'origin', 'HEAD:main')
  // Both findings are done by now and main no longer has the file, so only the merge is left.
  must(await stage06.retry(t.id))
  expect(await t.idle()).toMatchObject({ error: null, phase: 'approved' })
  expect(t.remote.at('main', 'notes/fixes.md')).toContain('Fixed')
})

test('what a colleague has pushed to the stage’s own branch is merged with the fixes by an agent', async () => {
  const t = await returned()
  const { seed } = t
  const branch = 'plovin/stage-06-implementation'
  t.planTurn(/SQL from input/, [
    { write: 'pay.js', content: 'ours()\n' },
    { run: 'sleep 1' },
    { say: 'COMMIT: fix: mend it' },
  ])
  must(await stage06.state(t.id))
  const record = must(await store.recordOf(t.id))
  await vi.waitFor(() => expect(record.tracker?.files).toContain('pay.js'))
  seed.git('pull', '--quiet', '--rebase', 'origin', 'main')
  seed.commit('pay.js', 'theirs()\n')
  // The commit goes to the stage's branch instead of main, so it is the push of the fixes that it
  // gets in the way of.
  seed.git('push', '--quiet', 'origin', `HEAD:refs/heads/${branch}`)
  const failed = await t.idle()
  expect(failed.error).toContain(
    `What others have pushed to ${branch} conflicts with the work here in pay.js`,
  )
  expect(failed.recovery).toMatchObject({ kind: 'fix' })

  t.planTurn(/the middle of merging origin\/plovin/, [
    { write: 'pay.js', content: 'ours()\ntheirs()\n' },
    { say: 'COMMIT: fix: both' },
  ])
  // The last round ended in a conflict, so this one has an agent join the two branches before
  // anything is merged into main. Both lines have to survive.
  must(await stage06.retry(t.id))
  expect(await t.idle()).toMatchObject({ error: null, phase: 'approved' })
  expect(t.remote.at('main', 'pay.js')).toBe('ours()\ntheirs()')
})

test('a finding that was mended right before the application died is mended, and its agent not asked again', async () => {
  const t = await returned()
  for (const [title, file] of [
    ['SQL from input', 'sql.js'],
    ['A key in the code', 'key.js'],
  ] as const) {
    t.planTurn(new RegExp(title), [{ write: file, content: 'safe' }, { say: `COMMIT: fix: ${file}` }])
  }
  // Dying at a git push means that the agent's turn is over, but the application hasn't gone on to
  // the next finding.
  const dying = await startApplication(t, { diesBy: { program: 'git', calls: /(^| )push( |$)/ }, diesAt: 1 })
  await dying.view('implementation')
  await expect(dying.idle('implementation')).rejects.toThrow(Died)
  expect(t.turns()).toHaveLength(1)
  const app = await startApplication(t)
  await app.ask('implementation.start', t.id)
  const { phase, fixes } = await app.idle('implementation')
  expect([phase, fixes?.tasks.map(({ status }) => status)]).toEqual(['approved', ['done', 'done']])
  // One turn for each finding: the second application goes by what the first had finished, and
  // asks only about the key.
  expect(t.turns()).toHaveLength(2)
  expect(t.remote.at('main', 'sql.js')).toBe('safe')
})
