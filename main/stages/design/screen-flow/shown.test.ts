// Only what people were shown is approved: a screen that wasn't drawn, that nobody has listed or that somebody has replaced isn't.

import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { installPenDev } from '../../../../test/doubles/pen-dev'
import { must } from '../../../session/for-tests'
import { startApplication } from '../../whole-applications'
import { ALL, approve, done, draws, MARK, TICKETS, testDesign } from './for-tests'
import { stage04 } from './operations'

const PEN = '.vask/design/design.pen'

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
  await vi.waitFor(() => his.change(green))
  await ben.ask('screen_flow.sync', t.id)
  await t.pen.quit()

  expect(await stage04.approve(t.id, false, seen.approves!.mark)).toMatchObject({
    error: { code: 'conflict' },
  })
  must(await approve(t))
  await vi.waitFor(() => expect(t.remote.at('main', PEN)).toContain('#00FF00'))
})
