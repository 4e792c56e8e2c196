/*
 * Drives the testing stage through its operations: looking, running checks, fixing, dismissing,
 * picking files, approving and merging. The first test writes a run's records straight to the
 * service, as another computer would. The others work in a shop with a checkout and a remote, let
 * real passes run, and then compare what has reached `main` and what is left in the checkout. An
 * approval takes the mark of a view that was read before it, so looking comes first. The code is
 * read in the background after a look, which is why several steps poll the state until it has
 * settled.
 */
import { readdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { ensureCheckout } from '../../../git'
import { appendRunLogs, call, startRun } from '../../../session'
import { must } from '../../../session/for-tests'
import type { RunCheck } from '../../../session/records'
import { create } from '../../../session/vault/vault'
import { resolve } from '../../../session/workspace/access'
import { createCheck, createFindings, updateCheck } from '../../build'
import { line } from '../../common/log'
import { testStages } from '../../for-tests'
import { finding } from '../findings/finding'
import { lint } from '../kinds/lint'
import { unitTests } from '../kinds/unit-tests'
import { configOf } from '../outcome'
import type { Stage07View } from '../records'
import { testShop } from '../run/for-tests'
import { stage07 } from '.'

// Vitest hoists this above the imports. Only `suiteFor` is replaced, and since `startPass` takes
// the definitions from it, new runs have just these two checks, in this order.
vi.mock(import('../suite'), async actual => ({ ...(await actual()), suiteFor: () => [lint, unitTests] }))

const NEW_RUN = { kind: 'new-run' } as const

test('whoever looks on sees each check end, and what it has found', async () => {
  const { id } = await testStages({ upTo: 'testing' })
  // No pass runs in this process. The run and its checks exist only as records in the service, so
  // whatever `state` shows below must have been read from there.
  const run = must(await startRun(id, 7, { trigger: 'user', device: 'Another computer' }))
  const created = async (name: string, status: 'running' | 'queued') =>
    must(await createCheck(run.id, { toolId: 'lint_typecheck', name, status }))
  const check = await created('Lint', 'running')
  await created('Unit tests', 'queued')
  // Boils the view down to the phase and one text for each check, so that a single comparison
  // covers the order of the checks, too.
  const seen = async () => {
    const { phase, checks } = must(await stage07.state(id))
    return [phase, ...checks.map(({ status, findings }) => `${status}, ${findings.length} found`)]
  }
  expect(await seen()).toEqual(['running', 'running, 0 found', 'queued, 0 found'])

  must(
    await createFindings(check.id, [
      { ...finding({ severity: 'high', title: 'Unexpected' }), snippet: null },
    ]),
  )
  const status: RunCheck['status'] = 'failed'
  const stats = [{ label: 'Size', value: '41 MB' }]
  const ended = {
    type: 'check',
    key: 'lint',
    checkId: check.id,
    attempt: 1,
    status,
    costUsd: 0,
    output: { stats, files: [], links: [] },
  }
  // The event carries the output, while the record gets nothing but the status. The view has to
  // put both together with the findings that were created before.
  must(await appendRunLogs(run.id, [line.event(ended)]))
  must(await updateCheck(check.id, { status }))
  expect(await seen()).toEqual(['running', 'failed, 1 found', 'queued, 0 found'])

  // It runs again, and what came of it before stands no longer beside that.
  const output = async () => must(await stage07.state(id)).checks[0]!.output
  expect(await output()).toMatchObject({ stats: [{ value: '41 MB' }] })
  // The spread leaves the old output in this event as well. That the output is null below shows
  // that the start of attempt 2 clears it. The finding of the first attempt still counts until
  // then.
  must(await appendRunLogs(run.id, [line.event({ ...ended, type: 'check-start', attempt: 2 })]))
  must(await updateCheck(check.id, { status: 'running', summary: 'Running…' }))
  expect([(await seen())[1], await output()]).toEqual(['running, 1 found', null])
})

/** The service has done what it was asked for, and nobody hears so. Once. */
function loseAnswer(place: string): void {
  const { fetch } = globalThis
  const broken = vi.spyOn(globalThis, 'fetch').mockImplementation(async (...request) => {
    // The real request is made first, so the service has already changed its records when the
    // caller gets an error.
    const answer = await fetch(...request)
    if (request[1]?.method !== 'POST' || !String(request[0]).endsWith(place)) return answer
    // Restored before the error is thrown, so that a repeated request reaches the service and gets
    // its answer.
    broken.mockRestore()
    throw new TypeError('terminated')
  })
}

test('only what was checked can be approved, and an answer that is lost changes nothing', async () => {
  const t = await testShop({ 'pay.js': 'debugger\n' })
  // The findings are stored, but the pass doesn't hear of it. Exactly one finding is expected
  // afterwards: sending them again must not store the same one twice.
  loseAnswer('/findings')
  const record = await t.run(NEW_RUN)
  expect(await t.findings('lint')).toEqual(['no-debugger: open'])
  const ended = { text: expect.stringMatching(/^✗ 1 error/) }
  expect(stage07.peek(t.id)).toMatchObject({
    localLogs: { lint: expect.arrayContaining([expect.objectContaining(ended)]) },
  })
  // What has come to nothing is no news.
  must(await stage07.fix(t.id, record.checks[0]!.findings[0]!.id))
  // The fix is stopped right after it was queued. It must leave no commit on the stage's branch,
  // so the subject at index 1 is still that of the build.
  must(await stage07.stopFix(t.id))
  await t.idle()
  expect(t.remote.subjects('plovin/stage-07-testing')[1]).toBe('Build the shop')

  await t.colleague('rita@example.com', 'reviewer')
  await t.signIn('rita@example.com')
  must(await resolve())
  expect(await stage07.rerun(t.id, 'lint')).toMatchObject({ error: { code: 'forbidden' } })
  // A refused rerun leaves the row as it was: `runAgain` touches the status only if the service
  // hasn't refused.
  expect(record.checks[0]).toMatchObject({ status: 'failed' })
  await t.signIn('ines@example.com')
  must(await resolve())

  // This was the only open finding, so the answer itself already says that nothing keeps the
  // results from being approved.
  const dismissed = must(await stage07.dismiss(t.id, record.checks[0]!.findings[0]!.id, ' For now '))
  expect(dismissed).toMatchObject({ phase: 'ready', gateReasons: [] })
  // `state` doesn't wait for `lookAtCode`, so one answer may still show the code as it was before.
  // Asking repeatedly starts new looks until the phase follows.
  const until = (phase: Stage07View['phase']) =>
    vi.waitFor(async () => expect(must(await stage07.state(t.id)).phase).toBe(phase))
  t.checkout.write('check.js', '// More\n')
  await until('review')
  expect(await stage07.approve(t.id, null, dismissed.approves?.mark)).toMatchObject({
    error: { code: 'gate_not_satisfied', message: expect.stringContaining('The code has changed') },
  })
  // With the file restored, the code is again what was checked, and the old results count without
  // another run.
  t.checkout.git('checkout', '--quiet', '--', 'check.js')
  await until('ready')

  // The folder is gone, and whoever needs the next one gets the merge with it.
  rmSync(t.checkout.path, { recursive: true })
  loseAnswer('/approve')
  // For later runs: this one is over.
  writeFileSync(join(t.userData, 'testing.json'), JSON.stringify({ [t.id]: { timeoutMinutes: 5 } }))
  const shown = must(await stage07.state(t.id))
  expect(must(await stage07.approve(t.id, 'Go', shown.approves?.mark)).phase).toBe('approved')
  await ensureCheckout(t.id, `file://${t.remote.path}`, process.env)
  await stage07.mergeApproved?.(t.id)
  const result = t.remote.at('main', '.vask/testing/Build-result.md')
  expect(result).toMatch(/For now.*## Approval\n\nGo$/s)
  // The settings file says 5 minutes by now, and `state` has read the settings anew. The document
  // must still name the 60 minutes that this run was tested with.
  expect(result).toContain('Test settings: 60 min per step (default)')

  expect(await stage07.start(t.id)).toMatchObject({ error: { message: 'The stage is approved.' } })
  // An agent has mended the code where it was validated.
  must(await call('POST', `/projects/${t.id}/stages/9/changed-code`))
  // The same call was refused above. For an approved stage that is stale, `refuseStart` asks only
  // whether other work is in the way.
  must(await stage07.start(t.id))
  await t.idle()
  // Nothing here has removed the `debugger` statement. The second run is ready all the same,
  // because the dismissal carries over from the first.
  expect(must(await stage07.state(t.id))).toMatchObject({
    phase: 'ready',
    run: { number: 2 },
    stage: { status: 'needs_review', stale: false },
  })
})

/** A test fails, and the user mends that by hand with these files. They have others in the folder since before. */
async function mendedShop(mended: Record<string, string>, others: Record<string, string> = {}) {
  const t = await testShop({ 'check.js': "console.log('Too late')\n" })
  // The order matters: these files are there before the first run, and the mended ones are written
  // after it. The stage asks about the latter only.
  for (const [path, text] of Object.entries(others)) t.checkout.write(path, text)
  await t.run(NEW_RUN)
  expect(await t.findings('unit')).toEqual(['Too late: open'])
  for (const [path, text] of Object.entries(mended)) t.checkout.write(path, text)
  const record = await t.run({ kind: 'check', key: 'unit' })
  return { ...t, record }
}

test('what nobody has committed is merged only by who was shown it', async () => {
  const t = await mendedShop({ 'check.js': '// Mine\n' })
  const { record } = t
  expect([record.error, record.stage.status, record.pending]).toEqual([null, 'needs_review', ['check.js']])
  // As if the file had come to light only now.
  Object.assign(record, { pending: [], usersFiles: [] })
  const before = must(await stage07.state(t.id))
  expect(before).toMatchObject({ phase: 'ready', pending: [] })
  // Which refusal comes depends on timing. If the background look hasn't noted the file yet,
  // `commitChecked` finds that the pending files differ. If it has, the file is undecided.
  expect(await stage07.approve(t.id, null, before.approves?.mark)).toMatchObject({ ok: false })
  const shown = await vi.waitFor(async () => {
    const view = must(await stage07.state(t.id))
    expect(view.pending).toEqual(['check.js'])
    return view
  })
  // Whatever else happens in the project, these are still the files that were shown.
  expect(must(await stage07.state(t.id, true)).approves).toEqual(shown.approves)
  expect(must(await stage07.approve(t.id, null, shown.approves?.mark, ['check.js'])).phase).toBe('approved')
  await vi.waitFor(() => expect(t.remote.at('main', 'check.js')).toContain('Mine'))
})

test('of the user’s own files, those are merged that they have ticked', async () => {
  const t = await mendedShop(
    { 'check.js': '', 'round.js': 'export const round = Math.round\n' },
    { 'README.md': 'Half a thought\n', 'salaries.txt': 'private\n' },
  )
  const shown = must(await stage07.state(t.id))
  // `round.js` shows that the two flags are independent: the user is asked about it, though it
  // isn't taken to belong to the product.
  expect(shown.usersFiles.toSorted((one, other) => one.path.localeCompare(other.path))).toEqual([
    { path: 'check.js', belongs: true, asks: true },
    { path: 'README.md', belongs: false, asks: false },
    { path: 'round.js', belongs: false, asks: true },
    { path: 'salaries.txt', belongs: false, asks: false },
  ])

  const picked = ['check.js', 'round.js']
  expect(must(await stage07.approve(t.id, null, shown.approves?.mark, picked)).phase).toBe('approved')
  await vi.waitFor(() => expect(t.remote.at('main', 'round.js')).toContain('round'))
  expect(t.remote.at('main', 'README.md')).not.toContain('Half')
  expect(t.checkout.status()).toBe(' M README.md\n?? salaries.txt')
  // `--all` searches all refs of the remote, so the file must not be on a pushed branch either,
  // even if `main` is without it.
  expect(t.remote.git('log', '--all', '--format=%h', '--', 'salaries.txt')).toBe('')
})

test('whoever approves elsewhere merges nothing of the user’s that they haven’t picked', async () => {
  const t = await mendedShop({ 'check.js': '' }, { 'README.md': 'Mine\n' })
  const approveElsewhere = async () => {
    const { approves } = must(await stage07.state(t.id))
    // `approveShown` passes no list of files, so `approve` goes by earlier picks and refuses while
    // a file that asks and belongs is undecided.
    return stage07.approveShown(t.id, approves!.mark)
  }
  // Without it, the test would fail.
  expect(await approveElsewhere()).toMatchObject({ error: { message: expect.stringContaining('check.js') } })
  must(await stage07.pickFiles(t.id, ['check.js']))
  expect(must(await approveElsewhere()).phase).toBe('approved')
  await vi.waitFor(() => expect(t.remote.at('main', 'check.js')).toBe(''))
  // `-S` finds commits that add or remove this text. An empty answer means that the README's
  // change was never pushed.
  expect(t.remote.git('log', '--all', '--format=%h', '-SMine')).toBe('')
  expect(t.checkout.status()).toBe(' M README.md')
})

test('a file that is picked last is built before it is merged', async () => {
  const t = await mendedShop({ 'check.js': '', 'round.js': '' })
  // As "Build & run", this check looks at what would be merged.
  const builds: string[][] = []
  // Replaced only after both runs of `mendedShop`, so `builds` starts with the run below.
  vi.spyOn(unitTests, 'run').mockImplementation(context =>
    context.asMerged(async folder => {
      builds.push(readdirSync(folder))
      const config = configOf(context, 'Script')
      return { hasLooked: true, status: 'passed', summary: 'Built', findings: [], config }
    }),
  )
  await t.run({ kind: 'check', key: 'unit' })
  const { approves, checks } = must(await stage07.state(t.id))
  expect(checks.map(({ isOfProduct }) => isOfProduct)).toEqual([false, true])
  const picked = ['check.js', 'round.js']
  // The ticks are kept first, and then the gate is asked again. The last build was without
  // `round.js`, so its result no longer covers what would be merged.
  expect(await stage07.approve(t.id, null, approves?.mark, picked)).toMatchObject({
    error: { code: 'gate_not_satisfied' },
  })

  must(await stage07.pickFiles(t.id, picked))
  await t.idle()
  // Exactly two builds: the refused approval started none, and picking the files started the
  // second by itself.
  expect(builds).toEqual([expect.not.arrayContaining(['round.js']), expect.arrayContaining(['round.js'])])
  const built = must(await stage07.state(t.id))
  expect(must(await stage07.approve(t.id, null, built.approves?.mark, picked)).phase).toBe('approved')
  await vi.waitFor(() => expect(t.remote.at('main', 'round.js')).toBe(''))
})

test('a secret’s value in what nobody has committed isn’t merged', async () => {
  const value = 'sk_live_51H8x9Qz'
  const t = await mendedShop({ 'check.js': `export const key = '${value}'\n` })
  // The secret is created after the checks have run, so only the search at approval can find its
  // value in the file.
  must(await create({ scope: 'workspace', projectId: null, stages: [7], name: 'STRIPE_KEY', value }))
  // Waits until the file is listed as pending. Otherwise the approval could be refused because the
  // files differ, and not because of the secret.
  const { approves } = await vi.waitFor(async () => {
    const view = must(await stage07.state(t.id))
    expect(view.pending).toEqual(['check.js'])
    return view
  })
  const message = expect.stringMatching(/^check\.js:1 has the value of STRIPE_KEY\. /)
  expect(await stage07.approve(t.id, null, approves?.mark, ['check.js'])).toMatchObject({
    ok: false,
    error: { message },
  })
  // The refusal comes before `commitCode`, so the change is still uncommitted in the checkout.
  expect(t.checkout.status()).toContain(' M check.js')
})
