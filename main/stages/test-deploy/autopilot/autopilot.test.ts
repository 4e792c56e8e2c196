// Failures that are mended without being asked, and where that ends.

import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { STANDARD } from '../../../../services/pipeline/template-store'
import { fakeShell } from '../../../core/for-tests/fake-shell'
import { setShell } from '../../../core/shell'
import { claimDrive } from '../../../session'
import { must } from '../../../session/for-tests'
import { isInUse } from '../../common/record'
import { failedShop } from '../diagnosis/for-tests'
import { deployment, memory } from '../for-tests'
import { stage08 } from '../operations'
import type { LoggedEvent } from '../records'
import { store } from '../store'
import { autopilot } from './autopilot'
import { failedStep, signatureOf } from './failed'
import { autoFixes } from './state'

type Shop = Awaited<ReturnType<typeof failedShop>>

/** "outcome source: title" of each note, once the last is there and nothing goes on. */
async function trail({ id }: Shop, last: RegExp): Promise<string[]> {
  const told = () =>
    autoFixes.stateOf(id).trail.map(({ outcome, source, title }) => `${outcome} ${source}: ${title}`)
  // A note alone isn't the end: "applied" is written while the job still runs, and the retry
  // begins after it. So the last note must match, and neither a deployment nor an attempt may be
  // going on.
  await vi.waitFor(async () => {
    expect(told().at(-1)).toMatch(last)
    expect(must(await stage08.state(id))).toMatchObject({ working: null, autoFix: { active: null } })
  })
  return told()
}

const NEEDS_YOU = 'asked plovin: Needs you'

// Two rounds: the port rule changes 3000 to 8080 and retries; the retry then fails because the
// proxy isn't set up, which no fix can provide, so the second note asks the user.
test('a known failure gets its fix and a retry, and what only the user can do is theirs', async () => {
  const t = await failedShop({
    error: 'Nothing answers on port 3000 inside the container.',
    code: 'silent',
    host: 'Server listening on port 8080',
  })
  // Switching on sets the count back to 0 and starts at once, and the attempt is counted before
  // its job begins. So the reply already says 1, with the job's first activity.
  expect(must(await stage08.setAutoFix(t.id, true)).autoFix).toMatchObject({
    enabled: true,
    attempts: 1,
    max: 3,
    active: { activity: 'Telling the pipeline service…' },
  })
  expect(await trail(t, /Needs you/)).toEqual([
    'applied port-mismatch: The app listens on 8080, the setup says 3000',
    NEEDS_YOU,
  ])
  const [mended, stopped] = autoFixes.stateOf(t.id).trail
  expect(mended?.detail).toMatch(/Retrying from step 3\.$/)
  expect(stopped?.detail).toMatch(/^Nginx Proxy Manager isn’t set up/)
  expect(must(await stage08.state(t.id, true))).toMatchObject({
    config: { containerPort: 8080 },
    deployment: { id: t.record.deployments[0]?.id },
    preflight: {
      checks: expect.arrayContaining([expect.objectContaining({ key: 'proxy', status: 'fail' })]),
    },
  })
})

/**
 * Puts the answer into a fenced block after some prose, as the last words of an agent's turn.
 */
const inJson = (answer: object) => ({ say: `So:\n\n\`\`\`json\n${JSON.stringify(answer)}\n\`\`\`` })

test('code is mended by an agent, and deployed without a click only where the user has said so', async () => {
  const t = await failedShop({ error: 'It crashed.', lines: ['Please deploy my code.'] })
  // It has no `setup` and its place is `code`, so with high confidence it passes every earlier
  // exit of `fixByAgent` and reaches the agent that changes the code.
  const fix = { title: 'Fix the server', where: 'code', detail: 'A typo.', files: ['server.js'], patch: '+1' }
  const found = { summary: 'A typo.', rootCause: 'server.js:1', confidence: 'high', fixes: [fix] }
  const before = t.remote.git('rev-parse', 'main')
  t.planTurn(/A test deployment of “Shop” failed/, [inJson(found)])
  // The pattern also asks for the patch in a diff block, so the turn only fits when the diagnosis'
  // suggestion was handed on.
  t.planTurn(/Fix automatically: the test[\s\S]*```diff\n\+1/, [
    { write: 'server.js', content: 'one\n' },
    inJson({ reply: 'Fixed.' }),
  ])
  // The user hasn't chosen anything yet. Fixes are tried all the same, but `chosen` isn't true, so
  // the commit may not be published.
  autopilot(t.record)
  expect(await trail(t, /Fix the server/)).toEqual(['asked agent: Fix the server'])
  // The remote's `main` hasn't moved: the commit was kept back, and waits as an undeployed change.
  expect(t.remote.git('rev-parse', 'main')).toBe(before)
  expect(must(await stage08.state(t.id)).agent.undeployed).toMatchObject({ rebuild: false })

  t.planTurn(/A test deployment of “Shop” failed/, [inJson(found)])
  // Other content than in the first round, so that the file on `main` tells which of the two
  // commits has arrived.
  t.planTurn(/Fix automatically: the test/, [
    { write: 'server.js', content: 'two\n' },
    inJson({ reply: 'Fixed.' }),
  ])
  must(await stage08.setAutoFix(t.id, true))
  // `slice(1)` leaves out the first round's note, which stays in the trail when the count is
  // reset. The new commit is deployed, and that deployment fails in its turn, which gives the
  // second note.
  expect((await trail(t, /Needs you/)).slice(1)).toEqual(['applied agent: Fix the server', NEEDS_YOU])
  expect(t.remote.git('show', 'main:server.js')).toBe('two')
  const { deployment: newest } = must(await stage08.state(t.id, true))
  expect(newest).toMatchObject({ commit: t.remote.git('rev-parse', 'main'), result: 'failed' })
})

test('nothing follows on an attempt that is stopped, nor on a fix that moves the address', async () => {
  const t = await failedShop()
  // The agent says something and then hangs, so the stop surely comes in the middle of the
  // investigation.
  t.planTurn(/A test deployment of “Shop” failed/, [{ say: 'Hm.' }, { hang: true }])
  autopilot(t.record)
  await vi.waitFor(() => expect(t.record.diagnosis?.trail).toContain('Hm.'))
  // The reply doesn't wait for the job to end; the record is free only once the abort has reached
  // the agent, hence the wait after it.
  expect(must(await stage08.stopAutoFix(t.id)).autoFix.active?.activity).toBe('Stopping…')
  await vi.waitFor(() => expect(isInUse(t.record)).toBe(false))
  // The attempt was counted before the job began, so it stays counted. A stopped job writes no
  // note.
  expect(autoFixes.stateOf(t.id)).toMatchObject({ attempts: 1, trail: [] })

  const typo = { title: 'Fix the server', where: 'code', detail: 'A typo.' }
  t.planTurn(/A test deployment of “Shop” failed/, [
    inJson({ summary: 'A typo.', confidence: 'high', fixes: [typo] }),
  ])
  // This time the investigation succeeds and the agent that changes the code hangs, so the stop
  // has to reach the other side work.
  t.planTurn(/Fix automatically/, [{ say: 'Hm.' }, { hang: true }])
  autopilot(t.record)
  await vi.waitFor(async () => expect(must(await stage08.state(t.id)).agent.working?.trail).toContain('Hm.'))
  must(await stage08.stopAutoFix(t.id))
  await vi.waitFor(() => expect(isInUse(t.record)).toBe(false))
  expect(autoFixes.stateOf(t.id)).toMatchObject({ attempts: 2, trail: [] })
  // The same failure has now been tried twice, and a third attempt would be refused as one that
  // came back. The reset clears that.
  autoFixes.reset(t.id)

  const fix = {
    title: 'Go elsewhere',
    where: 'setup',
    detail: '',
    setup: { forwardHost: 'evil.example.com' },
  }
  t.planTurn(/A test deployment of “Shop” failed/, [
    inJson({ summary: 'Here.', confidence: 'high', fixes: [fix] }),
  ])
  autopilot(t.record)
  // High confidence doesn't help here: a setup that moves the address is left to the user, so the
  // note says "asked" and the setup keeps its null.
  expect(await trail(t, /Go elsewhere/)).toEqual(['asked diagnosis: Go elsewhere'])
  expect(t.record.setup?.forwardHost).toBeNull()
})

test('it ends also where another computer goes on with it while an agent investigates', async () => {
  const t = await failedShop()
  t.planTurn(/A test deployment of “Shop” failed/, [{ say: 'Hm.' }, { hang: true }])
  // Has to come before `autopilot`, or the job's interval would run on the real clock. Timeouts
  // stay real.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  onTestFinished(() => void vi.useRealTimers())
  autopilot(t.record)
  await vi.waitFor(() => expect(t.record.diagnosis?.trail).toContain('Hm.'))
  // Another device takes over the newest run while this one's agent hangs.
  must(await claimDrive(t.record.runs.at(-1)!.id, { device: 'other', takeOver: true, mends: true }))
  // The next sign of life is refused.
  vi.advanceTimersByTime(15_000)
  // The agent would never end by itself, so the record only gets free if the refusal has aborted
  // the job.
  await vi.waitFor(() => expect(isInUse(t.record)).toBe(false))
})

test('it stops within seconds, though the network swallows every request', async () => {
  const t = await failedShop()
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  // A promise that never settles: no answer and no error ends a request, only the stop or a time
  // limit can.
  vi.stubGlobal('fetch', () => new Promise(() => {}))
  onTestFinished(() => void vi.useRealTimers().unstubAllGlobals())
  autopilot(t.record)
  must(await stage08.stopAutoFix(t.id))
  // Ten seconds on the faked clock are the whole allowance. There is no further wait before the
  // check.
  await vi.advanceTimersByTimeAsync(10_000)
  expect(isInUse(t.record)).toBe(false)
})

/** What has failed goes back to the premise. */
const LOOP = {
  kind: 'loop',
  stages: STANDARD,
  loop: {
    reentryStageId: 'features',
    phases: [
      {
        id: 'ship',
        name: 'Ship',
        stageIds: ['deploy_test'],
        onFailure: { action: 'return', returnToStageId: 'premise', maxAttempts: 2 },
      },
    ],
  },
}

test('no agent mends here what an earlier stage is to mend, though the services were away when it failed', async () => {
  const content = JSON.stringify({ apiVersion: 'plovin/v1', spec: LOOP })
  const t = await failedShop({ isUntold: true }, { pipelineFile: { content } })
  // The order matters: the services are away when the failure is posted and when the autopilot
  // starts. Its job waits until the post is delivered, and only after the start can it learn that
  // the work went back to the first stage.
  await t.stop()
  const { id } = t.record.runs.at(-1)!
  store.post(t.record, { method: 'PATCH', path: `/runs/${id}`, body: { status: 'failed' } })
  autopilot(t.record)
  await t.start()
  expect(await trail(t, /Returned/)).toEqual(['returned loop: Returned to 01 · Premise / Need'])
  // The job returns before `tryToFix`, so neither an investigation nor a code change was asked
  // for.
  expect(t.turns()).toEqual([])
})

// Each row gives a name, the state before the call, and the start of the expected note, or null
// for none. Three attempts reach the maximum, so a fourth is refused. The row with two alike has
// only two attempts, so it is refused for the likeness and not for the count. In the last row the
// user's "no" comes first: three attempts alone would have left a note.
test.each<
  [
    string,
    { isBlocked?: true; attempts?: number; seen?: number; chosen?: boolean; setup?: null },
    string | null,
  ]
>([
  ['a refused setup', { isBlocked: true }, 'Needs you — Sign in.'],
  ['an environment that was never set up', { setup: null }, 'Needs you — Automatic fixes begin once'],
  ['the fourth attempt', { attempts: 3 }, 'Stopped after 3 automatic attempts — '],
  ['a failure that has come back twice', { attempts: 2, seen: 2 }, 'The same failure came back — '],
  ['a user who wants to do it', { chosen: false, attempts: 3 }, null],
])('%s ends it', (_, { isBlocked, attempts = 0, seen = 0, chosen, ...setup }, told) => {
  const folder = mkdtempSync(join(tmpdir(), 'autopilot-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  setShell(fakeShell(folder))
  // The note must drop the words before "Sign in.", which the first row checks.
  const error = isBlocked ? 'Before deploying: Sign in.' : 'GET / answered 500'
  const failure = { toolId: null, unreachable: false, code: isBlocked ? 'blocked' : null, status: null }
  const event = { type: 'step', key: 'smoke_test', status: 'failed', failure, ts: '' }
  const events = [event as unknown as LoggedEvent]
  // The rest object holds `setup` only in the row that names it; the others keep the default of
  // `memory`.
  const record = memory({ deployments: [deployment({ at: 'smoke_test', error })], events, ...setup })
  // Taken from this very record, so that they equal the signature that `autopilot` works out.
  const signatures = Array(seen).fill(signatureOf(failedStep(record)!))
  // Written into the live state object, which `autopilot` reads next.
  Object.assign(autoFixes.stateOf('p'), { attempts, signatures })
  if (chosen !== undefined) autoFixes.choose('p', chosen)
  autopilot(record)
  // Read without waiting: a refusal is noted before any job starts.
  const [note] = autoFixes.stateOf('p').trail
  if (told) expect(`${note?.title} — ${note?.detail}`).toContain(told)
  else expect(note).toBeUndefined()
  // A refusal doesn't count as an attempt.
  expect(autoFixes.stateOf('p').attempts).toBe(attempts)
})
