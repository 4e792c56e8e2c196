// Only what people were shown is approved: a screen that wasn't drawn, that nobody has listed or that somebody has replaced isn't.

import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { installPenDev } from '../../../../test/doubles/pen-dev'
import { must } from '../../../session/for-tests'
import { startApplication } from '../../whole-applications'
import { ALL, approve, done, draws, HOME, MARK, TICKETS, testDesign } from './for-tests'
import { stage04 } from './operations'

const PEN = '.vask/design/design.pen'

// Both applications show one screen with the same id, name and size. What differs is the fill, so
// the refusal has to come from the design itself and not from the list of screens.
test('a colleague’s new drawing of the same screens has to be looked at before it is approved', async () => {
  const t = await testDesign()
  t.planTurn(MARK, draws({ screens: [TICKETS] }))
  const seen = await done(t, stage04.generate(t.id, ALL))
  const apps = join(t.folder, 'his apps')
  mkdirSync(apps)
  const his = installPenDev(apps)
  onTestFinished(() => his.close())
  const settings = { PLOVIN_APPS_DIR: apps }
  const ben = await startApplication(t, { person: await t.colleague(), settings })
  await ben.ask('screen_flow.open', t.id)
  const green = `Update(${JSON.stringify(seen.screens[0]?.nodeId)}, { fill: '#00FF00' })`
  // Tried again until it succeeds, since the document may not be open in Ben's Pen.dev yet.
  await vi.waitFor(() => his.change(green))
  await ben.ask('screen_flow.sync', t.id)
  // With Pen.dev closed here, the approval can't sync from it and falls back on the design file,
  // whose digest must match the design that the screens were read from.
  await t.pen.quit()

  // This mark dates from before Ben's sync, so it stands for the old drawing.
  expect(await stage04.approve(t.id, false, seen.approves!.mark)).toMatchObject({
    error: { code: 'conflict' },
  })
  must(await approve(t))
  await vi.waitFor(() => expect(t.remote.at('main', PEN)).toContain('#00FF00'))
})

test('a frame with nothing in it shows no feature', async () => {
  const t = await testDesign()
  // The frame has the right name and a full size, and the agent lists it below as a screen. Its
  // empty `children` are what leave the feature uncovered.
  const empty = { type: 'frame', name: 'tickets', width: 1440, height: 900, fill: '#FFFFFF', children: [] }
  t.planTurn(MARK, [
    { call: 'execute', input: { input: `Insert(null, ${JSON.stringify(empty)})` } },
    ...draws({ frames: ['home'], screens: [HOME, TICKETS] }),
  ])
  expect(await done(t, stage04.generate(t.id, ALL))).toMatchObject({
    covered: 0,
    gaps: [{ featureId: 'ticket-sales', screenId: 'tickets' }],
  })
})

test('a screen that the agent has left out of its list is still shown while the design has it', async () => {
  const t = await testDesign()
  t.planTurn(MARK, draws({ screens: [HOME] }))
  await done(t, stage04.generate(t.id, ALL))
  t.planTurn(/"featureId": "ticket-sales"/, draws({ frames: ['tickets'], screens: [TICKETS] }))
  const { screens } = await done(t, stage04.generate(t.id, { kind: 'gaps' }))
  // The listed screen comes first, and the one that is merely found in the design follows it.
  expect(screens).toMatchObject([{ id: 'tickets' }, { id: 'home', found: true }])
})

test('what a stopped agent has left in the design is shown before it can be approved', async () => {
  const t = await testDesign()
  t.planTurn(MARK, draws({ screens: [TICKETS] }))
  await done(t, stage04.generate(t.id, ALL))
  // The first step draws the frame. The rest, with the list of screens, is cut off, and the turn
  // then hangs until it is cancelled.
  t.planTurn(/A home page/, [...draws({ frames: ['home'], screens: [] }).slice(0, 1), { hang: true }])
  must(await stage04.generate(t.id, { kind: 'all', feedback: 'A home page' }))
  await vi.waitFor(async () => expect(JSON.stringify(await t.pen.shown())).toContain('"home"'))
  stage04.cancel(t.id)
  await done(t, stage04.state(t.id))
  expect(await approve(t)).toMatchObject({ error: { code: 'conflict' } })
  const left = () => stage04.peek(t.id)?.screens.at(-1)
  expect(left()).toMatchObject({ id: 'home', found: true, doubt: 'unlisted' })
  // Once the frame is gone, a sync drops the unlisted screen too, since nothing but the design
  // vouched for it.
  await t.pen.change(`Delete(${JSON.stringify(left()?.nodeId)})`)
  expect(must(await stage04.sync(t.id)).screens).toMatchObject([{ id: 'tickets' }])
})
