// An import from Figma, whose application is never found on this system: only whether it is there is pretended.

import sharp from 'sharp'
import { expect, onTestFinished, test, vi } from 'vitest'
import { startFigma } from '../../../../../test/doubles/figma'
import { listStageRuns } from '../../../../session'
import { must } from '../../../../session/for-tests'
import { testStages } from '../../../for-tests'
import { done } from '../for-tests'
import { stage04 } from '../operations'

const { there } = vi.hoisted(() => ({ there: { url: '' } }))
const CLOSED = 'Open the file in Figma’s desktop app.'

vi.mock('./read', async original => {
  const real = await original<typeof import('./read')>()
  const figmaReady: typeof real.figmaReady = async () =>
    there.url
      ? { ok: true, url: there.url, read: ['get_metadata', 'get_screenshot'], blocked: ['add_frame'] }
      : { ok: false, reason: CLOSED }
  const readBackFigma: typeof real.readBackFigma = (checkout, inventory, signal) =>
    there.url
      ? real.readScreens(there.url, checkout, inventory, { signal })
      : Promise.reject(new Error(CLOSED))
  return { ...real, figmaReady, readBackFigma }
})

test('a design is imported from Figma, and stays there', async () => {
  const t = await testStages({ upTo: 'screen_flow' })
  await t.db.updateTable('stages').set({ mode: 'import' }).where('kind', '=', 'screen_flow').execute()
  const start = (link: string | null = null) => stage04.import(t.id, { toolId: 'figma', link })
  expect(await start()).toMatchObject({ error: { code: 'source_unavailable', message: CLOSED } })

  const png = await sharp({ create: { width: 390, height: 800, channels: 3, background: '#1D4ED8' } })
    .png()
    .toBuffer()
  const figma = await startFigma({ '12:34': png })
  onTestFinished(() => figma.close())
  there.url = figma.url
  expect(await start('https://example.com/design/abc')).toMatchObject({
    error: { code: 'validation_failed' },
  })
  t.planTurn(/import mode/, [{ say: 'PLOVIN_FIGMA_NOT_READY: nothing is selected.' }])
  expect(await done(t, start())).toMatchObject({
    error: expect.stringMatching(
      /^Figma wasn’t showing the design to import: nothing is selected\. Open the file/,
    ),
    failedTool: 'figma',
    phase: 'not_started',
  })

  // Figma is closed while the agent writes.
  const screen = { id: 'home', nodeId: '12:34', name: 'Home', purpose: '', features: [] }
  t.planTurn(/import mode/, [
    { write: '.vask/design/screens.json', content: JSON.stringify({ screens: [screen] }) },
    { write: '.vask/specs/DESIGN.md', content: '# Theirs\n' },
    { wait: 500 },
  ])
  must(await stage04.retry(t.id))
  await vi.waitFor(() => expect(t.turns()).toHaveLength(2))
  there.url = ''
  expect(await done(t, stage04.state(t.id))).toMatchObject({ error: CLOSED, failedTool: 'figma' })
  there.url = figma.url
  expect(await done(t, stage04.retry(t.id))).toMatchObject({
    error: null,
    screens: [{ nodeId: '12:34', found: true, width: 390 }],
    designMd: '# Theirs\n',
  })
  expect(t.turns()).toHaveLength(2)
  expect(Object.keys(must(await stage04.thumbnails(t.id)))).toEqual(['12:34'])

  must(await stage04.sync(t.id))
  must(await stage04.approve(t.id, true, stage04.peek(t.id)?.approves?.mark ?? ''))
  await vi.waitFor(() => expect(t.remote.at('main', '.vask/specs/DESIGN.md')).toBe('# Theirs'))
  expect(must(await listStageRuns(t.id, 4)).at(-1)).toMatchObject({
    status: 'done',
    outputs: [{ version: 1 }],
  })
})
