// For the tests of stage 04: a project that is ready for its screens, with Pen.dev, and an agent that draws in it.

import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, vi } from 'vitest'
import { installPenDev } from '../../../../test/doubles/pen-dev'
import type { TurnStep } from '../../../../test/doubles/programs'
import type { Result } from '../../../core/result'
import { must } from '../../../session/for-tests'
import { type TestStages, testStages } from '../../for-tests'
import { stage04 } from './operations'
import type { Stage04View } from './records'

/** Stands in the prompts of stage 04: `planTurn(MARK, …)` says what the agent does in its next turn there. */
export const MARK = /stage 04 — Screen flow/

const frame = (screen: string, fill = '#FFFFFF') =>
  `Insert(null, ${JSON.stringify({
    type: 'frame',
    name: screen,
    width: 1440,
    height: 900,
    fill,
    metadata: { type: 'plovin-screen', screen },
    children: [{ type: 'text', content: screen, x: 80, y: 80, fontSize: 56, fill: '#111827' }],
  })})`

interface Drawn {
  /** New in this turn. */
  frames?: string[]
  screens: { id: string; features: string[] }[]
}

/** What a designer does in one turn. */
export const draws = ({ frames, screens }: Drawn): TurnStep[] => [
  ...(frames ?? screens.map(({ id }) => id)).map(id => ({ call: 'execute', input: { input: frame(id) } })),
  {
    write: '.vask/design/screens.json',
    content: JSON.stringify({ screens: screens.map(each => ({ ...each, name: each.id, nodeId: 'new' })) }),
  },
  { write: '.vask/specs/DESIGN.md', content: `# Design\n\n${screens.length} screens\n` },
  { say: 'Drawn.' },
]

export const HOME = { id: 'home', features: [] }
export const TICKETS = { id: 'tickets', features: ['ticket-sales'] }

export async function testDesign(input: Parameters<typeof testStages>[0] = {}) {
  const t = await testStages({ upTo: 'screen_flow', ...input })
  const apps = join(t.folder, 'apps')
  mkdirSync(apps)
  const pen = installPenDev(apps)
  onTestFinished(() => pen.close())
  t.settings({ PLOVIN_APPS_DIR: apps })
  return { ...t, pen, apps }
}

export async function done(t: TestStages, operation: Promise<Result<Stage04View>>): Promise<Stage04View> {
  must(await operation)
  await vi.waitFor(() => expect(stage04.peek(t.id)?.working).toBe(null), { interval: 20 })
  return stage04.peek(t.id)!
}

export const ALL = { kind: 'all', feedback: null } as const
/** Approves what the screen shows now. */
export const approve = (t: TestStages, acknowledge = false) =>
  stage04.approve(t.id, acknowledge, stage04.peek(t.id)?.approves?.mark ?? '')
