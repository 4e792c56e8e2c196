/*
 * Runs whole validations of a small shop through the stage's operations, and checks what its
 * screen, its log, the service and the git remote hold afterwards. A test first sets the shop's
 * pages and queues the agents' answers, some of them matched by a pattern in the prompt, and then
 * starts the run, which uses them up. Within a test the runs build on each other: plans, waivers,
 * deployments and accounts of an earlier step decide what a later one shows, so the steps can't be
 * reordered.
 */
import { existsSync, mkdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { call, getProject, listStageRuns } from '../../../session'
import { must } from '../../../session/for-tests'
import { answer, deployedShop, planOf } from '../for-tests'
import { stage09 } from '../operations'
import { SCREENS_PATH } from '../record/paths'

const BRANCH = 'plovin/stage-09-automated-validation'
const FOLDER = '.vask/validation'

test('a requirement that fails is ignored with a reason, and the approval tells of it and leads to the release', async () => {
  const t = await deployedShop({ '/': '<h1>Tickets</h1>', '/refunds': '<h1>Soon</h1>' })
  // The second page says “Soon” where its scenario looks for “Refunds”, so exactly one of the two
  // fails.
  t.planScenarios(planOf(['/', 'Tickets'], ['/refunds', 'Refunds']))
  const failed = await t.validate()
  expect(failed).toMatchObject({
    error: null,
    phase: 'review',
    approves: null,
    counts: { passed: 1, flaky: 0, failed: 1, total: 2 },
    target: { url: t.url, version: 'v1' },
    gateReasons: [
      '1 of 2 requirements isn’t verified (R-02).',
      '1 scenario failed: fix the app, deploy it to test again, then re-run the validation.',
    ],
    outputs: { screenshots: 2, traces: 1 },
    product: 'PRODUCT.md v1',
    costUsd: 0.02,
  })
  const picture = must(await stage09.screenshot(t.id, 'S-01'))
  expect(picture).toMatch(/^data:image\/png;base64,iVBORw0KGgo/)
  const committed = t.remote.git('ls-tree', '-r', '--name-only', BRANCH, `${FOLDER}/`).split('\n')
  // The folder's name has 16 characters, and one more is cut for the slash. S-01 passed at once
  // and has a picture but no trace.
  expect(committed.map(path => path.slice(FOLDER.length + 1))).toEqual([
    'Validation-report.md',
    'scenarios.json',
    'screenshots/S-01.png',
    'screenshots/S-02.png',
    'traces/S-02.json',
  ])
  const trace = JSON.parse(t.remote.at(BRANCH, `${FOLDER}/traces/S-02.json`))
  // Two failed attempts: a scenario counts as failed only after its second try. Had that one
  // passed, it would be flaky.
  expect(trace).toMatchObject({ scenario: { key: 'S-02' }, attempts: [{ ok: false }, { ok: false }] })

  // The mark is made up too, but the answer names the gate: an open gate is reported before a mark
  // that doesn't fit.
  expect(await stage09.approve(t.id, null, 'mark')).toMatchObject({ error: { code: 'gate_not_satisfied' } })
  const ignore = (id: string, note: string | null) => stage09.ignore(t.id, { kind: 'scenario', id }, note)
  // S-01 has passed, so there is no failure to ignore. The blank note after it is refused because
  // a waiver needs a reason.
  expect(await ignore('S-01', 'Why?')).toMatchObject({ error: { code: 'invalid_state' } })
  expect(await ignore('S-02', ' ')).toMatchObject({ error: { code: 'validation_failed' } })
  const seen = must(await ignore('S-02', 'Next month'))
  // Only the scenario was waived. R-02 counts as ignored because the one scenario that would prove
  // it is, which `derived` tells.
  expect([seen.phase, seen.requirements[1]?.ignored?.derived]).toEqual(['ready', true])
  // Only the note changes, and yet the mark of the view before no longer fits: an approval holds
  // for just what the person has seen.
  const worded = must(await ignore('S-02', 'Next year'))
  expect(await stage09.approve(t.id, 'Go', seen.approves!.mark)).toMatchObject({
    error: { code: 'conflict' },
  })

  // The spy lets requests through and records them from here on, so the refused approvals above
  // can't be mistaken for this one.
  const approvals = vi.spyOn(globalThis, 'fetch')
  const approved = must(await stage09.approve(t.id, 'Go', worded.approves!.mark))
  const sent = approvals.mock.calls.find(([url]) => String(url).endsWith('/approve'))
  expect(JSON.parse(String(sent?.[1]?.body))).toMatchObject({
    comment:
      'Go\n\nFailed scenarios ignored in the review (1):\n- S-02 Shows Refunds: Next year\n\nAlso not verified, as their scenarios were ignored: R-02.',
    waivedRequirements: [{ requirementId: 'R-02' }],
    artifactVersions: [{ artifactId: approved.report?.artifactId, version: 1 }],
  })
  expect(approved.phase).toBe('approved')
  // The approval itself has queued this run; the test starts none.
  expect(must(await listStageRuns(t.id, 10))).toMatchObject([{ status: 'queued', trigger: 'user' }])
  // Polled, since the files may reach the main branch after the approval has returned.
  await expect.poll(() => t.remote.git('ls-tree', '-r', '--name-only', 'main')).toContain('S-01.png')
  expect(await stage09.start(t.id)).toMatchObject({ error: { message: 'The stage is approved.' } })

  // Somebody deploys another version now.
  await t.deploy('v2')
  // The approval stands although v2 is live, but the stage is stale. That is why the next
  // validation can run, while the start above was refused.
  expect(must(await stage09.state(t.id, true))).toMatchObject({
    phase: 'approved',
    stage: { stale: true },
    outdated: { validated: 'v1', live: 'v2' },
  })
  t.pages['/refunds'] = '<h1>Refunds</h1>'
  // Run 1's plan is used again on the new version, so the planner's prompt is found once over both
  // runs.
  expect(await t.validate()).toMatchObject({ phase: 'ready', outdated: null, planFrom: 1 })
  expect(t.turns().filter(({ prompt }) => String(prompt).includes('Plan the end-to-end'))).toHaveLength(1)
})

test('what no scenario tries is asked for once more, and then a person has to', async () => {
  const t = await deployedShop({
    '/': '<h1>Tickets</h1>',
    '/pay': '<h1>Coming soon</h1>',
    '/faq': '<h1>Help</h1>',
  })
  const plan = planOf(['/', 'Tickets'], ['/faq', 'Help'], ['/pay', 'Paid'])
  const [first, second, third] = plan.requirements
  // The first plan covers R-01 only. The follow-up brings a scenario for R-02, and R-03 is left
  // without one even then.
  const bare = [second, third].map(requirement => ({ ...requirement!, scenarioIds: [] }))
  t.planScenarios({ scenarios: plan.scenarios.slice(0, 1), requirements: [first!, ...bare] })
  t.planTurn(/<untried>/, [answer({ scenarios: plan.scenarios.slice(1, 2), requirements: [second] })])
  // The verifier claims all three, each with S-01 as evidence. The results don't follow it: R-02
  // rests on its own S-02, and R-03 stays unverified because no scenario tries it.
  const checks = plan.requirements.map(({ id }) => ({
    requirementId: id,
    verified: true,
    evidence: ['S-01'],
  }))
  t.planTurn(/as the verifier of stage 09/, [answer({ requirementChecks: checks })])
  const seen = await t.validate()
  expect(seen.requirements.map(({ verified, evidence }) => [verified, evidence])).toEqual([
    [true, ['S-01']],
    [true, ['S-02']],
    [false, []],
  ])
  expect(seen).toMatchObject({ phase: 'review', gateReasons: ['1 of 3 requirements isn’t verified (R-03).'] })
  expect(await t.log(9)).toContain('No scenario tries “Visitors see Paid”: it’s yours to try.')
  // There is no scenario to waive here, so the requirement gets a waiver of its own.
  const ignored = must(await stage09.ignore(t.id, { kind: 'requirement', id: 'R-03' }, 'I paid by hand'))
  expect(ignored.phase).toBe('ready')
})

test('a plan is made anew when the user asks, and scenarios that need somebody who can’t sign in fail without stopping the others', async () => {
  const t = await deployedShop({ '/': '<h1>Tickets</h1>', '/login': '<h1>Closed</h1>' })
  const plan = planOf(['/', 'Tickets'], ['/', 'Your tickets'], ['/', 'Your orders'])
  // The first scenario stays a visitor's, which shows that it still passes when the other two
  // can't be walked.
  for (const scenario of plan.scenarios.slice(1)) scenario.as = 'user'
  // A null `click` says that the form is on /login itself, but that page has none, so signing in
  // fails even with an account.
  t.planScenarios({ ...plan, signIn: { path: '/login', click: null } })
  const alone = await t.validate()
  const needed = 'Needs a signed-in user: add a test account in this stage, then re-run.'
  expect(alone.scenarios.map(({ status, error }) => [status, error])).toEqual([
    ['passed', null],
    ['failed', needed],
    ['failed', needed],
  ])
  expect(alone.testAccount).toEqual({ username: null, needed: 2, error: null })
  expect(await t.log(9)).toContain(
    '2 scenarios need a signed-in user and there’s no test account: add one in this stage, then re-run.',
  )

  must(await stage09.setTestAccount(t.id, { username: 'ana', password: 'secret word' }))
  const known = await t.validate()
  const failure = known.testAccount.error
  expect(failure).toBeTruthy()
  expect(known.scenarios[2]?.error).toBe(`Couldn’t sign in as ana: ${failure}`)
  // Joined into one text first: on an array, toContain would only find an entry that equals the
  // words as a whole.
  expect((await t.log(9)).join()).not.toContain('secret word')

  // What the address shows is built from this by now.
  t.seed.commit('prices.js', 'show(prices)\n')
  t.seed.git('push', '--quiet', 'origin', 'HEAD:main')
  // The copy works only if the planner's folder has the commit just pushed. The JSON then breaks
  // off, which leads to the second question.
  t.planTurn(/as the planner of stage 09/, [
    { run: 'cp prices.js ~/read.js' },
    { say: '```json\n{"scenarios": [\n```' },
  ])
  t.planTurn(/its JSON is broken/, [answer(planOf(['/', 'Tickets']))])
  expect(await t.validate({ replan: true })).toMatchObject({ phase: 'ready', planFrom: null })
  expect(existsSync(join(t.home, 'read.js'))).toBe(true)
  // The new plan has a single scenario, so no picture of S-02 or S-03 may be on the branch.
  expect(t.remote.git('ls-tree', '-r', '--name-only', BRANCH, `${FOLDER}/screenshots/`)).toBe(
    `${FOLDER}/screenshots/S-01.png`,
  )
})

test('a run whose version is replaced meanwhile fails, and one that is stopped leaves nothing but its cancellation', async () => {
  const t = await deployedShop()
  // The file tells the test that the planner is at work; the hanging turn then keeps the run open
  // for the second start and the cancellation.
  t.planTurn(/as the planner of stage 09/, [{ run: 'touch ~/planning' }, { hang: true }])
  must(await stage09.start(t.id))
  await expect.poll(() => existsSync(join(t.home, 'planning'))).toBe(true)
  expect(await stage09.start(t.id)).toMatchObject({
    error: { message: 'The validation is already running.' },
  })
  const canceled = must(await stage09.cancel(t.id))
  expect(canceled).toMatchObject({ phase: 'not_started', error: null, working: null })
  expect(canceled.run).toMatchObject({ status: 'canceled', error: { message: 'Canceled by the user.' } })

  // The order matters: v2 fails, so v1 is still the live version when the second round begins. A
  // failed deployment counts as well, since it may have answered for a moment.
  for (const [version, result] of [
    ['v2', 'failed'],
    ['v3', 'succeeded'],
  ] as const) {
    const planning = `planning-${version}`
    const go = `go-${version}`
    // The planner waits for the second file, which holds the run open until the deployment is
    // over.
    t.planTurn(/as the planner of stage 09/, [
      { run: `touch ~/${planning}; while ! test -e ~/${go}; do sleep 0.1; done` },
      { say: `\`\`\`json\n${JSON.stringify(planOf(['/', 'Tickets']))}\n\`\`\`` },
    ])
    // Without `replan`, the second round could take over the first one's plan, and the planner
    // would never create the file that is polled for.
    must(await stage09.start(t.id, { replan: true }))
    await expect.poll(() => existsSync(join(t.home, planning))).toBe(true)
    await t.deploy(version, result)
    writeFileSync(join(t.home, go), '')
    expect(await t.idle()).toMatchObject({
      phase: 'failed',
      error: `${version} was deployed to test while v1 was validated: run the validation again.`,
      run: { status: 'failed', error: { code: 'validation_failed' } },
    })
  }
  // The eighth stage in the project's list stays done through the canceled and failed runs.
  expect(must(await getProject(t.id)).stages.map(({ status }) => status)[7]).toBe('done')
})

test('what the repository leads to outside of it is no document, and without a browser the run says what is missing', async () => {
  const t = await deployedShop()
  writeFileSync(join(t.home, 'private.json'), '{"token":"mine"}')
  const link = join(t.seed.path, SCREENS_PATH)
  // The file has to go first, as symlinkSync fails where something exists. Git commits the links
  // as links, so the run's checkout gets them too.
  rmSync(link)
  symlinkSync(join(t.home, 'private.json'), link)
  mkdirSync(join(t.seed.path, FOLDER))
  symlinkSync(t.home, join(t.seed.path, FOLDER, 'traces'))
  t.seed.git('add', '--all')
  t.seed.git('commit', '--quiet', '--message', 'Link')
  t.seed.git('push', '--quiet', 'origin', 'HEAD:main')
  t.planScenarios(planOf(['/', 'Tickets']))
  expect(await t.validate()).toMatchObject({ phase: 'ready' })
  const asked = t.turns().map(({ prompt }) => prompt)
  expect(asked.join()).not.toContain('mine')
  // The traces folder is a link to the home folder, so it isn't opened, while the real screenshots
  // folder beside it is.
  expect(await stage09.reveal(t.id, 'traces')).toMatchObject({ error: { code: 'not_found' } })
  must(await stage09.reveal(t.id, 'screenshots'))

  // A missing browser is final for openBrowser: it gives up at once instead of trying three times.
  t.remove('playwright-mcp')
  const missing = await t.validate()
  expect(missing).toMatchObject({ phase: 'failed', run: { error: { code: 'tool_missing' } } })
  must(await call('PATCH', `/projects/${t.id}/environments/test`, { url: null }))
})
