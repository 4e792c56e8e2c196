// Ends the application over and over while a user has the screens designed and approves them. Pen.dev goes on meanwhile.

import { expect, test, vi } from 'vitest'
import { listStageRuns } from '../../../session'
import { must } from '../../../session/for-tests'
import { type Clicks, GIT_WRITES, startApplication, survives } from '../../whole-applications'
import { ALL, testDesign } from './for-tests'

/**
 * Picks the next click from what the view shows, as a user would after each restart. Null means
 * that there is nothing left to do. An error other than an interruption fails the test at once, so
 * a retry can't hide it.
 */
const clicks: Clicks<'screen_flow'> = ({ error, phase, approves }) => {
  if (error) {
    expect(error).toMatch(/^Interrupted: /)
    return ['retry']
  }
  if (phase === 'approved') return null
  return phase === 'not_started' ? ['generate', ALL] : ['approve', true, approves?.mark]
}

test.each([
  ['a request to the services', 'request', 9],
  ['a command of git that writes', GIT_WRITES, 5],
] as const)(
  'the screens get designed and approved however often the application dies around %s',
  async (_, by, every) => {
    const t = await testDesign()
    const deaths = await survives(t, {
      stage: 'screen_flow',
      clicks,
      diesBy: by,
      triesEvery: every,
      settings: { PLOVIN_APPS_DIR: t.apps },
    })
    // Without this, the test would also pass if the application had hardly ever been ended.
    expect(deaths).toBeGreaterThan(1)
    const runs = must(await listStageRuns(t.id, 4))
    expect(runs.at(-1)?.status).toBe('done')
    // An agent that has answered isn't asked again. A request may also come while it still works.
    if (by === GIT_WRITES) expect(t.turns()).toHaveLength(1)

    const app = await startApplication(t, { settings: { PLOVIN_APPS_DIR: t.apps } })
    const { screens } = await app.view('screen_flow')
    expect(screens).toMatchObject([{ id: 'ticket-sales', found: true }])
    // The same node id must be in both files, or the list would point to a drawing that isn't in
    // the design. While screens.json is missing, `JSON.parse('')` throws, and `waitFor` tries
    // again.
    await vi.waitFor(() => {
      const file = (name: string) => t.remote.at('main', `.vask/design/${name}`) ?? ''
      expect(file('design.pen')).toContain(screens[0]?.nodeId)
      expect(JSON.parse(file('screens.json')).screens).toMatchObject([{ nodeId: screens[0]?.nodeId }])
    })
  },
)

test.each([
  ['once', 1],
  ['again when Pen.dev was closed with it', 2],
])('a drawing turn that was over when the application died is paid %s', async (_, turns) => {
  const t = await testDesign()
  const app = await startApplication(t, { settings: { PLOVIN_APPS_DIR: t.apps } })
  await app.ask('screen_flow.generate', t.id, ALL)
  const drawn = async () => expect(JSON.stringify(await t.pen.shown())).toContain('frame-ticket-sales')
  await vi.waitFor(drawn)
  // So the application is still waiting for Pen.dev when it dies.
  t.pen.set({ refuseMs: 600_000 })
  // From this entry on, the turn counts as over, though its screens aren't read back yet.
  await vi.waitFor(async () => expect((await t.log(4)).join('\n')).toContain('"type":"drawn"'))
  app.end()
  t.pen.set({})
  // The drawing was never saved, so it is lost with Pen.dev, and the retry needs a second turn. If
  // Pen.dev stays open, `design` reads the screens back first and returns before it would run an
  // agent, so one turn is enough.
  if (turns === 2) await t.pen.quit()

  const again = await startApplication(t, { settings: { PLOVIN_APPS_DIR: t.apps } })
  expect((await again.view('screen_flow')).error).toMatch(/^Interrupted: /)
  await again.ask('screen_flow.retry', t.id)
  expect(await again.idle('screen_flow')).toMatchObject({ error: null, screens: [{ found: true }] })
  expect(t.turns()).toHaveLength(turns)
})
