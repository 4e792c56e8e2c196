// What people have changed by hand, and what an agent has drawn, is there afterwards, whatever happens in between.

import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { installPenDev } from '../../../../test/doubles/pen-dev'
import { enterStage } from '../../../git'
import { createArtifactVersion, getProject } from '../../../session'
import { must } from '../../../session/for-tests'
import { startApplication } from '../../whole-applications'
import { ALL, approve, done, draws, HOME, MARK, TICKETS, testDesign } from './for-tests'
import { stage04 } from './operations'

const PEN = '.vask/design/design.pen'
const MD = '.vask/specs/DESIGN.md'
/**
 * The id is quoted as JSON, so `fill('home', '#00FF00')` gives `Update("home", { fill: '#00FF00'
 * })`.
 */
const fill = (id: string | undefined, color: string) => `Update(${JSON.stringify(id)}, { fill: '${color}' })`

test('a rework begins with the description as people have changed it, and what was drawn isn’t taken for there when it is gone', async () => {
  const t = await testDesign()
  t.planTurn(MARK, draws({ screens: [TICKETS] }))
  const first = await done(t, stage04.generate(t.id, ALL))
  const { id = '' } = first.artifacts['DESIGN.md'] ?? {}
  // A version without a run counts as uploaded by hand. `keepHandmadeChanges` has to write it over
  // the DESIGN.md in the folder before the next agent starts, since the folder still has the text
  // of the first run.
  must(await createArtifactVersion(id, { producedByRunId: null, content: '# Theirs\n', note: null }))

  const found = join(t.folder, 'found.md')
  const go = join(t.folder, 'go')
  const drawn = draws({ frames: ['home'], screens: [HOME, TICKETS] })
  // Holds the turn open after the drawing: the command creates `go.drawn` to tell the test that it
  // got there, then loops until the test creates `go`. In between, the test can do things to
  // Pen.dev while the agent still counts as working.
  const waits = { othersRun: `touch "${go}.drawn"; while [ ! -e "${go}" ]; do sleep 0.1; done` }
  // The copy comes first in the turn, before the agent writes its own DESIGN.md, so `found` has
  // the text that the agent started from.
  t.planTurn(/A home page/, [{ othersRun: `cp ${MD} "${found}"` }, ...drawn, waits])
  must(await stage04.generate(t.id, { kind: 'all', feedback: 'A home page' }))
  await vi.waitFor(() => expect(existsSync(`${go}.drawn`)).toBe(true))
  // Nothing has saved the drawing yet, so it goes with the document. The read-back then gives
  // null, and `design` puts the earlier files back before it throws. That is why the old screens
  // and the uploaded description are expected next.
  await t.pen.closeDocument()
  writeFileSync(go, '')
  expect(await done(t, stage04.state(t.id))).toMatchObject({
    error: expect.stringMatching(/what it drew wasn’t saved/),
    screens: first.screens,
    designMd: '# Theirs\n',
  })
  expect(readFileSync(found, 'utf8')).toBe('# Theirs\n')

  // Saved before it was closed, it needn't be drawn and paid again.
  rmSync(go)
  // With this flag left from the failed turn, the wait below would end before the new turn has
  // drawn anything.
  rmSync(`${go}.drawn`)
  t.planTurn(/A home page/, [...drawn, waits])
  must(await stage04.retry(t.id))
  await vi.waitFor(() => expect(existsSync(`${go}.drawn`)).toBe(true))
  // While Pen.dev refuses to talk, the read-back has to wait. That leaves time to save and quit
  // after the turn has ended but before its screens are read.
  t.pen.set({ refuseMs: 4000 })
  writeFileSync(go, '')
  const turns = async () => (await t.log(4)).filter(text => text.includes('"type":"drawn"'))
  // The log keeps the earlier turns too: the first design, the rework that was lost and this retry
  // make three.
  await vi.waitFor(async () => expect(await turns()).toHaveLength(3))
  // Saving has to come before quitting. `readBack` finds the application reopened in both cases,
  // and only a design saved since the turn lets it go on to read the screens.
  await t.pen.save()
  await t.pen.quit()
  expect(await done(t, stage04.state(t.id))).toMatchObject({
    error: null,
    screens: [
      { id: 'home', found: true },
      { id: 'tickets', found: true },
    ],
  })

  // Another iteration knows nothing of those runs.
  must(await approve(t))
  // Approving goes on in the background, and the next iteration can only start from screens that
  // are committed. So the merge must have arrived before the project moves on.
  await vi.waitFor(() => expect(t.remote.at('main', PEN)).toContain('"home"'))
  await t.db.updateTable('projects').set({ iteration: 2 }).execute()
  const anew = { status: 'not_started', approved_at: null, approved_by: null, last_run_id: null } as const
  await t.db.updateTable('stages').set(anew).where('kind', '=', 'screen_flow').execute()
  // The rows were changed directly in the database, so the state held for this project has to be
  // dropped before it is read again.
  stage04.forget(t.id)
  expect(must(await stage04.state(t.id)).screens).toEqual([])
  // No run of this iteration has listed any screens, so the prompt can only have "tickets" from
  // the committed screens file, matched with the frames still in the document. With `frames: []`
  // the agent adds none, yet both screens must be found.
  t.planTurn(
    /Task: rework[\s\S]*<current>[\s\S]*"id": "tickets"/,
    draws({ frames: [], screens: [HOME, TICKETS] }),
  )
  expect(await done(t, stage04.generate(t.id, ALL))).toMatchObject({
    screens: [{ found: true }, { found: true }],
  })
  // One turn each for the first design, the lost rework, its retry and the new iteration. The
  // retry's drawing was saved, so closing Pen.dev cost no fifth turn.
  expect(t.turns()).toHaveLength(4)
})

test('an import doesn’t take away what was drawn by hand before', async () => {
  const t = await testDesign()
  await t.db.updateTable('stages').set({ mode: 'import' }).where('kind', '=', 'screen_flow').execute()
  const pick = async (name: string) => {
    const file = join(t.folder, 'theirs.pen')
    const children = [{ id: name, type: 'frame', name, x: 0, y: 0, width: 390, height: 800 }]
    writeFileSync(file, JSON.stringify({ version: '2.20', children }))
    // Answers the file dialog that `pickPen` opens. The import is then given the token in place of
    // the path.
    t.shell.answers.push([file])
    const picked = must(await stage04.pickPen(t.shell.windows.all()[0]!))
    return { toolId: 'pen_dev', file: picked!.token } as const
  }
  t.planTurn(/import mode/, draws({ frames: [], screens: [HOME] }))
  must(await stage04.state(t.id))
  await done(t, stage04.import(t.id, await pick('home')))
  await t.pen.change(fill('home', '#00FF00'))
  // Saved but not committed: the green fill is only in the folder when the second import replaces
  // the file.
  await t.pen.save()
  await t.pen.quit()

  t.planTurn(/import mode/, draws({ frames: [], screens: [TICKETS] }))
  expect(await done(t, stage04.import(t.id, await pick('tickets')))).toMatchObject({ error: null })
  expect(t.checkout.read(PEN)).not.toContain('#00FF00')
  // The change by hand gets a commit of its own before the import's, so it is found exactly one
  // commit below the newest.
  expect(t.checkout.at('HEAD~1', PEN)).toContain('#00FF00')
})

test.each([
  ['', false],
  [', though another stage has had the folder since', true],
])('half of what an agent was writing when everything ended is never approved%s', async (_, isLeft) => {
  const t = await testDesign()
  const settings = { PLOVIN_APPS_DIR: t.apps }
  t.planTurn(MARK, draws({ screens: [TICKETS] }))
  const first = await done(t, stage04.generate(t.id, ALL))
  const designMd = `${first.designMd}By hand\n`
  // Written straight into the folder, with no upload or commit. The application has to notice it
  // before the agent overwrites the file with "# Half".
  t.checkout.write(MD, designMd)
  const app = await startApplication(t, { settings })
  const flag = join(t.folder, 'half')
  // The flag comes after the write and before the hang, so once it exists the file is half done
  // and the turn can't end by itself.
  t.planTurn(/Darker/, [{ write: MD, content: '# Half' }, { othersRun: `touch "${flag}"` }, { hang: true }])
  await app.ask('screen_flow.generate', t.id, { kind: 'all', feedback: 'Darker' })
  await vi.waitFor(() => expect(existsSync(flag)).toBe(true))
  app.end()
  const unwritten = `${PEN}.plovin-4711.tmp`
  t.checkout.write(unwritten, '{"version":')
  if (isLeft) {
    const project = must(await getProject(t.id))
    const checkout = { path: t.checkout.path, display: 'shop' }
    // Entering another stage takes the folder, and the half-written text may get committed on the
    // way. Looking at uncommitted changes is then not enough, which is what `since` in
    // `stashUnfinished` is for.
    await enterStage({ project, stage: project.stages[2]!, checkout })
  } else {
    await t.pen.quit()
  }

  const again = await startApplication(t, { settings })
  const view = await again.view('screen_flow')
  expect(view).toMatchObject({ error: expect.stringMatching(/^Interrupted: /), designMd })
  await again.ask('screen_flow.approve', t.id, true, view.approves?.mark)
  await vi.waitFor(() => expect(t.remote.at('main', MD)).toBe(designMd.trim()))
  // Git words this error differently when the path is still in the working folder, so both texts
  // count as absent from the branch.
  expect(() => t.remote.at('main', unwritten)).toThrow(/does not exist|exists on disk/)
})

test('a colleague sees the newest pictures, and can’t put an older design over it that was opened by hand', async () => {
  const t = await testDesign()
  t.planTurn(MARK, draws({ screens: [TICKETS] }))
  const { screens } = await done(t, stage04.generate(t.id, ALL))
  const apps = join(t.folder, 'his apps')
  mkdirSync(apps)
  // Ben gets a Pen.dev of his own, so that his open document stays at the older design while the
  // other one changes.
  const his = installPenDev(apps)
  onTestFinished(() => his.close())
  const person = await t.colleague()
  const ben = await startApplication(t, { person, settings: { PLOVIN_APPS_DIR: apps } })
  await ben.ask('screen_flow.open', t.id)
  // As if Ben had opened it himself.
  rmSync(join(person.userData, 'pen-dev.json'))

  await t.pen.change(fill(screens[0]?.nodeId, '#00FF00'))
  must(await stage04.sync(t.id))
  const { thumbsVersion } = await ben.view('screen_flow')
  expect(thumbsVersion).toBeGreaterThan(1)
  expect(await ben.ask('screen_flow.thumbnails', t.id)).toEqual(must(await stage04.thumbnails(t.id)))
  // The refusal is the one from `takePushed`: the branch has a newer design, and his differs too.
  // It has to come before anything is pushed, so the branch is checked for the green fill right
  // after.
  await expect(ben.ask('screen_flow.sync', t.id)).rejects.toThrow(/has changed design\.pen/)
  expect(t.remote.at('plovin/stage-04-screen-flow', PEN)).toContain('#00FF00')

  // Nor does he see the older one as the approved one.
  must(await approve(t))
  await his.quit()
  await ben.view('screen_flow', true)
  await ben.ask('screen_flow.open', t.id)
  await vi.waitFor(async () => expect(JSON.stringify(await his.shown())).toContain('#00FF00'))
})

test('a colleague’s older DESIGN.md doesn’t come back with their approval', async () => {
  const t = await testDesign()
  t.planTurn(MARK, draws({ screens: [TICKETS] }))
  await done(t, stage04.generate(t.id, ALL))
  const apps = join(t.folder, 'his apps')
  mkdirSync(apps)
  const his = installPenDev(apps)
  onTestFinished(() => his.close())
  const ben = await startApplication(t, {
    person: await t.colleague(),
    settings: { PLOVIN_APPS_DIR: apps },
  })
  // His checkout has the first version.
  await ben.ask('screen_flow.open', t.id)
  // Quitting may fail at first, so it is tried until it works.
  await vi.waitFor(() => his.quit())

  t.planTurn(/A home page/, draws({ frames: ['home'], screens: [HOME, TICKETS] }))
  const { designMd } = await done(t, stage04.generate(t.id, { kind: 'all', feedback: 'A home page' }))
  const shown = await ben.view('screen_flow', true)
  // His folder still has the first DESIGN.md. It differs from the shown one only because it is
  // older, so it mustn't count as an unsaved change that his approval would commit.
  expect(shown).toMatchObject({ designMd, unsaved: false })
  await ben.ask('screen_flow.approve', t.id, true, shown.approves?.mark)
  await vi.waitFor(() => expect(t.remote.at('main', MD)).toBe(designMd?.trim()))
})
