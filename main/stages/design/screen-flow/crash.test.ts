// Ends the application over and over while a user has the screens designed and approves them. Pen.dev goes on meanwhile.

import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { installPenDev } from '../../../../test/doubles/pen-dev'
import { listStageRuns } from '../../../session'
import { must } from '../../../session/testing'
import { type Clicks, GIT_WRITES, startApplication, survives } from '../../harness'
import { testStages } from '../../testing'

const ALL = { kind: 'all', feedback: null }

const clicks: Clicks<'screen_flow'> = ({ error, phase, approves }) => {
  if (error) {
    expect(error).toMatch(/^Interrupted: /)
    return ['retry']
  }
  if (phase === 'approved') return null
  return phase === 'not_started' ? ['generate', ALL] : ['approve', true, approves?.mark]
}

async function testDesign() {
  const t = await testStages({ upTo: 'screen_flow' })
  const apps = join(t.folder, 'apps')
  mkdirSync(apps)
  const pen = installPenDev(apps)
  onTestFinished(() => pen.close())
  return { ...t, pen, settings: { PLOVIN_APPS_DIR: apps } }
}

test.each([
  ['a request to the services', 'request', 5],
  ['a command of git that writes', GIT_WRITES, 5],
] as const)(
  'the screens get designed and approved however often the application dies around %s',
  async (_, by, every) => {
    const { settings, ...t } = await testDesign()
    const deaths = await survives(t, { stage: 'screen_flow', clicks, by, every, settings })
    expect(deaths).toBeGreaterThan(1)
    const runs = must(await listStageRuns(t.id, 4))
    expect(runs.at(-1)?.status).toBe('done')

    const app = await startApplication(t, { settings })
    const { screens } = await app.view('screen_flow')
    expect(screens).toMatchObject([{ id: 'ticket-sales', found: true }])
    await vi.waitFor(() => {
      const file = (name: string) => t.remote.at('main', `.vask/design/${name}`) ?? ''
      expect(file('design.pen')).toContain(screens[0]?.nodeId)
      expect(JSON.parse(file('screens.json')).screens).toMatchObject([{ nodeId: screens[0]?.nodeId }])
    }, 30_000)
  },
  900_000,
)
