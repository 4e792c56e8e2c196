/*
 * Runs stage 04 from an agent's drawing or an import to the approved files on main, with doubles
 * for Pen.dev and planned turns for the agent. A test plans a turn by a text that the prompt must
 * contain, starts the work, and waits with `done` for the view that results. It then compares that
 * view with what Pen.dev shows, what lies in the checkout and what the remote has. The steps
 * within a test build on each other: node ids and marks from one view are used in later calls, and
 * `forget` before `state` checks what outlives the record in memory.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { installPenDev } from '../../../../test/doubles/pen-dev'
import { remember } from '../../../core/process'
import { createArtifactVersion, listStageRuns, startRun } from '../../../session'
import { must } from '../../../session/for-tests'
import { testStages } from '../../for-tests'
import { startApplication } from '../../whole-applications'
import { ALL, approve, done, draws, HOME, MARK, TICKETS, testDesign } from './for-tests'
import { stage04 } from './operations'

test('a flow is designed, its gap closed, a frame changed by hand, and all of it approved', async () => {
  const t = await testDesign()
  // This value stands in every design: the service's copy is another text than the repository's.
  remember('APP_NAME', 'plovin-screen')
  t.planTurn(MARK, draws({ screens: [HOME] }))
  // The call returns while the run is still at work, so the result has to be awaited separately.
  expect(must(await stage04.generate(t.id, ALL))).toMatchObject({ working: { scope: 'all' } })
  const first = await done(t, stage04.state(t.id))
  expect(first).toMatchObject({
    error: null,
    phase: 'review',
    run: { status: 'needs_review' },
    screens: [{ id: 'home', found: true, width: 1440, height: 900 }],
    gaps: [{ featureId: 'ticket-sales', note: 'No screen covers it.' }],
    covered: 0,
    pen: { running: true, saved: true },
    unsaved: false,
  })
  const [picture] = Object.values(must(await stage04.thumbnails(t.id)))
  expect(picture).toMatch(/^data:image\/png;base64,/)
  // The folder now has main's files, without the new design, so the same pictures have to come
  // from the stage's branch.
  t.checkout.git('switch', '--quiet', 'main')
  expect(Object.values(must(await stage04.thumbnails(t.id)))).toEqual([picture])
  // Home alone leaves ticket-sales without a screen, and an approval that doesn't accept gaps is
  // refused.
  expect(await approve(t)).toMatchObject({ error: { code: 'gaps_unacknowledged' } })

  // This must lie outside the checkout: the shell creates the file before git looks, so it would
  // otherwise show up in the status itself.
  const changed = join(t.folder, 'changed')
  t.planTurn(/"featureId": "ticket-sales"/, [
    { othersRun: `git -C '${t.checkout.path}' status --porcelain > '${changed}'` },
    ...draws({ frames: ['tickets'], screens: [HOME, TICKETS] }),
  ])
  const closed = await done(t, stage04.generate(t.id, { kind: 'gaps' }))
  // What the application itself had left there would pass for unfinished work.
  expect(readFileSync(changed, 'utf8')).toBe('')
  expect(closed).toMatchObject({ error: null, gaps: [], covered: 1, run: { number: 2 } })

  // A description that somebody has uploaded is the one that is approved, once it was seen.
  const id = closed.artifacts['DESIGN.md']?.id ?? ''
  // No run has produced this version, so the view that was seen last doesn't include it.
  must(await createArtifactVersion(id, { producedByRunId: null, content: '# Theirs\n', note: null }))
  expect(await approve(t)).toMatchObject({ error: { code: 'conflict' } })

  const { nodeId } = closed.screens[0]!
  // No sync follows this change. The approval reads Pen.dev itself while it is running, which is
  // how the new fill gets to main.
  await t.pen.change(`Update(${JSON.stringify(nodeId)}, { fill: '#123456' })`)
  expect(must(await approve(t))).toMatchObject({ phase: 'approved', unsaved: false })
  await vi.waitFor(() => expect(t.remote.at('main', '.vask/design/design.pen')).toContain('#123456'))
  expect(JSON.parse(t.remote.at('main', '.vask/design/screens.json') ?? '').screens).toMatchObject([
    { id: 'home', nodeId },
    { id: 'tickets' },
  ])
  expect(t.remote.at('main', '.vask/specs/DESIGN.md')).toBe('# Theirs')
  // Other commits and their order are left open. The last subject comes from the sync within the
  // approval, the first two from the runs.
  expect(t.remote.subjects('main')).toEqual(
    expect.arrayContaining([
      'docs(stage-04): design the whole screen flow in Pen.dev (1 screen)',
      'docs(stage-04): design the missing flows in Pen.dev (2 screens)',
      'docs(stage-04): sync the screens from Pen.dev',
    ]),
  )
  stage04.forget(t.id)
  // These screens were read before the fill was changed, and still match, since the change kept
  // the frames' ids, names and sizes.
  expect(must(await stage04.state(t.id))).toMatchObject({ phase: 'approved', screens: closed.screens })
})

test('a stopped or failed rework leaves the earlier screens, and one click goes on without paying twice', async () => {
  const t = await testDesign()
  t.planTurn(MARK, draws({ screens: [TICKETS] }))
  const seen = await done(t, stage04.generate(t.id, ALL))
  const rework = { kind: 'all', feedback: 'A darker page' } as const

  const darker = `Update(${JSON.stringify(seen.screens[0]?.nodeId)}, { fill: '#000000' })`
  // The stopped turn leaves three traces: a new frame, a darker page and half a description. It
  // hangs before it has listed a screen.
  t.planTurn(/A darker page/, [
    ...draws({ frames: ['home'], screens: [] }).slice(0, 1),
    { call: 'execute', input: { input: darker } },
    { write: '.vask/specs/DESIGN.md', content: '# Half' },
    { hang: true },
  ])
  must(await stage04.generate(t.id, rework))
  await vi.waitFor(async () => expect(JSON.stringify(await t.pen.shown())).toContain('#000000'))
  // The design and the description reach different places, so both are awaited. Cancelled earlier,
  // the run might have left one of them out.
  await vi.waitFor(() => expect(t.checkout.read('.vask/specs/DESIGN.md')).toBe('# Half'))
  expect(await approve(t)).toMatchObject({ error: { code: 'busy' } })
  stage04.cancel(t.id)
  const stopped = await done(t, stage04.state(t.id))
  // The description and the mark are those from before the rework, so a stopped run changes
  // nothing of what the user is asked to approve.
  expect(stopped).toMatchObject({
    error: 'Stopped.',
    phase: 'review',
    stage: { status: 'needs_review' },
    designMd: seen.designMd,
    approves: seen.approves,
  })
  // Somebody else may have written it meanwhile.
  expect(t.checkout.at('stash@{0}', '.vask/specs/DESIGN.md')).toBe('# Half')

  // Nobody has seen the half of it that is in the design.
  expect(await approve(t)).toMatchObject({ error: { code: 'conflict' } })

  // The turn is done, and what it has drawn can't be uploaded.
  // The frame that was begun is gone on with.
  t.planTurn(
    /A darker page[\s\S]*<begun>[\s\S]*"screen": "home"/,
    draws({ frames: [], screens: [HOME, TICKETS] }),
  )
  must(await stage04.retry(t.id))
  // The services may stop only after the agent's last line. Stopped sooner, they would break the
  // turn itself instead of the upload after it.
  await vi.waitFor(() => expect(stage04.peek(t.id)?.log.at(-1)?.text).toBe('Drawn.'))
  await t.stop()
  const failed = await done(t, stage04.state(t.id))
  expect(failed.error).toMatch(/./)
  await t.start()
  stage04.forget(t.id)
  // The message has to survive the loss of the record in memory, or the user would no longer learn
  // why the run failed.
  expect(must(await stage04.state(t.id)).error).toBe(failed.error)
  // No turn is planned for this retry, which goes on from the drawing that is already there.
  const finished = await done(t, stage04.retry(t.id))
  expect(finished).toMatchObject({
    error: null,
    screens: [{ id: 'home' }, { id: 'tickets' }],
    phase: 'review',
  })
  // The first drawing, the stopped rework and its retry make three. The last retry added none.
  expect(t.turns()).toHaveLength(3)
})

test('what Pen.dev had not saved when it was closed is drawn again', async () => {
  const t = await testDesign()
  // The last planned step is replaced by one that ends Pen.dev's process, by the id it keeps in
  // its folder.
  t.planTurn(MARK, [
    ...draws({ screens: [HOME] }).slice(0, -1),
    { othersRun: `kill $(cat "${t.apps}/Pen/pid")` },
  ])
  const failed = await done(t, stage04.generate(t.id, ALL))
  expect(failed).toMatchObject({
    error: expect.stringMatching(/^Pen\.dev closed while Claude was designing/),
    failedTool: null,
    phase: 'not_started',
  })
  // Unlike a retry after a failed upload, this one needs a new turn, because the drawing itself is
  // lost.
  t.planTurn(MARK, draws({ screens: [HOME] }))
  expect(await done(t, stage04.retry(t.id))).toMatchObject({ error: null, screens: [{ found: true }] })
})

test('without Pen.dev no run begins, and the stage can still be taken out of the pipeline', async () => {
  const t = await testStages({ upTo: 'screen_flow' })
  t.settings({ PLOVIN_APPS_DIR: t.folder })
  // A run that was already started is there to be cancelled: the view below has the same id, and
  // no second run takes its place.
  const run = must(await startRun(t.id, 4, { trigger: 'user' }))
  const view = must(await stage04.generate(t.id, ALL))
  expect(view).toMatchObject({
    working: null,
    failedTool: 'pen_dev',
    error: expect.stringMatching(/^Pen\.dev isn’t installed on /),
    pen: { installed: false },
    run: { id: run.id, status: 'canceled' },
  })
  expect(await stage04.begin(t.id)).toMatchObject({
    error: { code: 'open_stage', message: expect.stringContaining('Pen.dev isn’t installed') },
  })
  must(await stage04.generate(t.id, ALL))
  const runs = must(await listStageRuns(t.id, 4))
  // Two calls of `generate` and one of `begin` have left no run besides the one that was started
  // by hand.
  expect(runs).toHaveLength(1)
  stage04.forget(t.id)
  expect(must(await stage04.state(t.id)).stage.status).toBe('not_started')

  // Installed in the very folder that the settings name, so the next `state` finds it without a
  // restart.
  const pen = installPenDev(t.folder)
  onTestFinished(() => pen.close())
  expect(must(await stage04.state(t.id)).pen.installed).toBe(true)
  const drawn = await done(t, stage04.retry(t.id))
  expect(drawn).toMatchObject({ error: null, failedTool: null, phase: 'review' })
  // The earlier attempts that were refused don't add a command of their own to the log.
  expect(drawn.log.filter(({ tone }) => tone === 'command')).toHaveLength(1)
})

test('a design that exists is imported as it is, and again when it has changed', async () => {
  const t = await testDesign()
  await t.db.updateTable('stages').set({ mode: 'import' }).where('kind', '=', 'screen_flow').execute()
  expect(must(await stage04.state(t.id))).toMatchObject({
    mode: 'import',
    waits: 'Your design to import',
    sources: [
      { toolId: 'pen_dev', ready: true },
      { toolId: 'figma', ready: false },
    ],
  })
  expect(await stage04.begin(t.id)).toMatchObject({ error: { code: 'open_stage' } })

  const file = join(t.folder, 'theirs.pen')
  // Writes the same file anew with one frame for each name, answers the dialog before it opens,
  // and hands on the token that stands for the path.
  const pick = async (...names: string[]) => {
    const children = names.map(name => ({
      id: name,
      type: 'frame',
      name,
      x: 0,
      y: 0,
      width: 390,
      height: 800,
    }))
    writeFileSync(file, JSON.stringify({ version: '2.20', children }))
    t.shell.answers.push([file])
    const picked = must(await stage04.pickPen(t.shell.windows.all()[0]!))
    return { toolId: 'pen_dev', file: picked!.token } as const
  }
  // The first text is no document at all. The second is one, but has 0 nodes, which `pickPen`
  // refuses separately with the same code.
  for (const text of ['no design', '{"version":"2.20","children":[]}']) {
    writeFileSync(file, text)
    t.shell.answers.push([file])
    expect(await stage04.pickPen(t.shell.windows.all()[0]!)).toMatchObject({
      error: { code: 'invalid_file' },
    })
  }

  // The turn draws no frames, as they come with the imported file. It lists their ids, without
  // features.
  const lists = (...ids: string[]) => draws({ frames: [], screens: ids.map(id => ({ id, features: [] })) })
  t.planTurn(/import mode/, lists('home'))
  const first = await done(t, stage04.import(t.id, await pick('home')))
  // The width of 390 is the file's own, where a drawn screen in these tests has 1440.
  expect(first).toMatchObject({
    error: null,
    source: { label: 'theirs.pen' },
    screens: [{ width: 390, found: true }],
  })

  // Pen.dev still has the earlier one open.
  t.planTurn(/import mode/, lists('home', 'tickets'))
  const changed = await pick('home', 'tickets')
  // The import is refused before the agent's turn, so the planned one is left for the retry, and
  // the earlier screens stay.
  expect(await done(t, stage04.import(t.id, changed))).toMatchObject({
    error: expect.stringMatching(/^Pen\.dev still shows the earlier design\.pen/),
    screens: first.screens,
  })
  await t.pen.closeDocument()
  expect(await done(t, stage04.retry(t.id))).toMatchObject({
    error: null,
    screens: [{ found: true }, { found: true }],
  })
  expect(t.turns()).toHaveLength(2)
  // The listed screens name no features, so the gaps have to be accepted here.
  must(await approve(t, true))
  await vi.waitFor(() => expect(t.remote.at('main', '.vask/design/design.pen')).toContain('tickets'))
  expect(JSON.parse(t.remote.at('main', '.vask/design/source.json') ?? '')).toMatchObject({
    toolId: 'pen_dev',
  })
})

// The flag says how far the local change got: `false` leaves it in Pen.dev, `true` saves it to the
// file too, and `null` makes none.
test.each([
  ['in Pen.dev alone', false],
  ['in the file as well', true],
  ['nowhere', null],
])('a colleague’s newer design isn’t overwritten by what was changed %s', async (_, isSaved) => {
  const t = await testDesign()
  t.planTurn(MARK, draws({ screens: [TICKETS] }))
  const { screens } = await done(t, stage04.generate(t.id, ALL))
  const fill = (color: string) => `Update(${JSON.stringify(screens[0]?.nodeId)}, { fill: '${color}' })`
  const onBranch = (branch: string) => t.remote.at(branch, '.vask/design/design.pen')

  const apps = join(t.folder, 'his apps')
  mkdirSync(apps)
  const his = installPenDev(apps)
  onTestFinished(() => his.close())
  const ben = await startApplication(t, {
    person: await t.colleague(),
    settings: { PLOVIN_APPS_DIR: apps },
  })
  await ben.ask('screen_flow.open', t.id)
  await vi.waitFor(() => his.change(fill('#00FF00')))
  await ben.ask('screen_flow.sync', t.id)
  ben.end()
  // A sync pushes to the stage's branch. Main gets the design with the approval.
  expect(onBranch('plovin/stage-04-screen-flow')).toContain('#00FF00')

  if (isSaved === null) {
    // What was only left open holds up no approval.
    await stage04.state(t.id, true)
    must(await approve(t))
    await vi.waitFor(() => expect(onBranch('main')).toContain('#00FF00'))
    return
  }
  await t.pen.change(fill('#FF0000'))
  if (isSaved) {
    await t.pen.save()
    writeFileSync(join(t.checkout.path, '.vask/specs/DESIGN.md'), '# Mine\n')
  }
  const refused = {
    error: { code: 'pen_unavailable', message: expect.stringMatching(/has changed design\.pen/) },
  }
  // Both ways of reading the design are refused, since either would have to choose between the red
  // fill here and the green one that was pushed.
  expect(await stage04.sync(t.id)).toMatchObject(refused)
  expect(await approve(t)).toMatchObject(refused)
  // Saved under another name, the red version is kept, and Pen.dev no longer holds changes to
  // design.pen. Opening the stage can then bring in the colleague's.
  await t.pen.save(join(t.folder, 'mine.pen'))
  must(await stage04.open(t.id))
  expect(JSON.stringify(await t.pen.shown())).toContain('#00FF00')
  must(await approve(t))
  await vi.waitFor(() => expect(onBranch('main')).toContain('#00FF00'))
  // A change that had reached the file is set aside in the stash. For the unsaved one, the empty
  // text matches whatever the list holds.
  expect(t.checkout.git('stash', 'list')).toContain(isSaved ? 'design.pen before a colleague’s' : '')
})

test('who has neither Pen.dev nor a clone approves what a colleague has read back last', async () => {
  const t = await testDesign()
  t.planTurn(MARK, draws({ screens: [TICKETS] }))
  const { screens } = await done(t, stage04.generate(t.id, ALL))
  await t.pen.change(`Update(${JSON.stringify(screens[0]?.nodeId)}, { fill: '#00FF00' })`)
  // This uploads the green fill. Ben has no folder to read from, so his approval takes the
  // uploaded design, provided it is the copy that the shown screens belong to.
  must(await stage04.sync(t.id))

  const settings = { PLOVIN_APPS_DIR: join(t.folder, 'none') }
  const ben = await startApplication(t, { person: await t.colleague(), settings })
  const { approves, pen } = await ben.view('screen_flow')
  expect(pen.installed).toBe(false)
  await ben.ask('screen_flow.approve', t.id, false, approves?.mark)
  await vi.waitFor(() => expect(t.remote.at('main', '.vask/design/design.pen')).toContain('#00FF00'))
})

test('begun by itself, it designs the whole flow, and an automatic gate lets only a flow without gaps pass', async () => {
  const t = await testDesign()
  await t.db.updateTable('stages').set({ gate_mode: 'auto' }).where('kind', '=', 'screen_flow').execute()
  t.planTurn(MARK, draws({ screens: [HOME] }))
  // The gate is automatic, yet ticket-sales has no screen, so the flow waits for a person.
  expect(await done(t, stage04.begin(t.id))).toMatchObject({
    phase: 'review',
    waits: 'Your approval of the screens',
  })
  t.planTurn(MARK, draws({ frames: ['tickets'], screens: [HOME, TICKETS] }))
  // Nobody calls `approve` here: with the gap closed, the gate passes the flow by itself.
  expect(await done(t, stage04.generate(t.id, { kind: 'gaps' }))).toMatchObject({
    phase: 'approved',
    error: null,
  })
  await vi.waitFor(() => expect(t.remote.at('main', '.vask/design/design.pen')).toContain('tickets'))
})
