// Ends the application over and over while a user gives their product a face. After each start they do what the screen
// offers them, and nothing else.

import { existsSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { IDENTITY } from '../../../../test/doubles/agents/sample-product.mjs'
import { listStageRuns } from '../../../session'
import { must } from '../../../session/for-tests'
import { testStages } from '../../for-tests'
import { type Clicks, Died, GIT_WRITES, startApplication, survives } from '../../whole-applications'
import { imageModel } from './for-tests'

const MARK = /stage 03 — Visual identity/
const PROPOSAL = { write: '.vask/identity/identity.json', content: JSON.stringify(IDENTITY) }

/**
 * Gives the next click for what the screen shows, or null once the identity is approved. It keeps
 * no memory of its own, so it goes on correctly after any restart. The error is looked at first,
 * since it can come with any phase.
 */
const clicks: Clicks<'visual_identity'> = ({ error, phase, selected, directions, approves }) => {
  if (error) {
    // Nothing else goes wrong here.
    expect(error).toMatch(/^Interrupted: /)
    return ['retry']
  }
  if (phase === 'not_started') return ['generate', {}]
  if (phase === 'approved') return null
  expect(phase).toBe('review')
  if (!selected) return ['decide', { kind: 'select', directionId: 'B' }]
  // `directions[1]` is B, which was selected before. `edited` tells whether the radius is already
  // saved: without it, the same edit would be made again and again and never lead to an approval.
  const { tokens, edited } = directions[1]!
  return edited
    ? ['approve', approves?.mark]
    : ['decide', { kind: 'tokens', directionId: 'B', tokens: { ...tokens, radius: 13 } }]
}

/**
 * Names of the JSON and JSON Lines files in a folder, at any depth. A folder that doesn't exist
 * counts as empty.
 */
const files = (folder: string) =>
  existsSync(folder)
    ? readdirSync(folder, { recursive: true, encoding: 'utf8' }).filter(name => /\.jsonl?$/.test(name))
    : []

test.each([
  ['a request to the services', 'request', 7],
  ['a command of git that writes', GIT_WRITES, 7],
] as const)(
  'the identity gets approved however often the application dies around %s, and no turn is paid twice',
  async (_, by, every) => {
    const images = await imageModel()
    const t = await testStages({ upTo: 'visual_identity', models: images.models })
    // Far more turns are planned than needed. A turn that was wrongly asked for again gets its
    // answer, and is then found by the count below.
    for (let times = 0; times < 80; times++) t.planTurn(MARK, [PROPOSAL, { say: 'Three directions.' }])
    expect(
      await survives(t, { stage: 'visual_identity', clicks, diesBy: by, triesEvery: every }),
    ).toBeGreaterThan(1)
    expect(t.turns()).toHaveLength(1)
    // Only a picture that was answered in the very moment is drawn again.
    expect(images.prompts().length).toBeLessThanOrEqual(by === 'request' ? 6 : 3)

    // The identity is stage 3 in this pipeline.
    const runs = must(await listStageRuns(t.id, 3))
    expect(runs.at(-1)?.status).toBe('done')
    const app = await startApplication(t)
    const { deliverables } = await app.view('visual_identity')
    // The files may reach the main branch only some time after the approval. Once they have,
    // nothing may be left in the folders for unfinished work either.
    await vi.waitFor(() => {
      for (const { fileName, content } of deliverables) {
        expect(t.remote.at('main', `.vask/identity/${fileName}`)).toBe(content.trimEnd())
      }
      for (const folder of ['steps', 'outbox']) expect(files(join(t.userData, folder))).toEqual([])
    })
    // The edit of the radius has survived every stop between the click and the styleguide.
    expect(deliverables.at(-1)?.content).toContain('Corner radius: 13 px')
  },
)

test('a colleague goes on with what was proposed and drawn before another computer died', async () => {
  const images = await imageModel()
  const t = await testStages({ upTo: 'visual_identity', models: images.models })
  t.planTurn(MARK, [PROPOSAL])
  // Right before the second picture.
  const ines = await startApplication(t, { diesBy: { requests: /images\/generations/ }, diesAt: 3 })
  await ines.ask('visual_identity.generate', t.id, {})
  // Waiting for the end of the work fails with `Died`, which shows that the application ended in
  // the middle of it.
  await expect(ines.idle('visual_identity')).rejects.toThrow(Died)

  const ben = await startApplication(t, { person: await t.colleague() })
  const { run, elsewhere } = await ben.view('visual_identity')
  // The run still belongs to the other computer, so it has to be taken over before the retry.
  expect(elsewhere).not.toBe(null)
  await ben.ask('pipeline:take-over', run?.id)
  await ben.ask('visual_identity.retry', t.id)
  // The work goes on in the same run, number 1. One turn and three pictures in all mean that the
  // proposal and the first mark were taken over and only the missing marks were drawn.
  expect(await ben.idle('visual_identity')).toMatchObject({
    phase: 'review',
    error: null,
    run: { number: 1 },
  })
  expect(t.turns()).toHaveLength(1)
  expect(images.prompts()).toHaveLength(3)

  // Her clone has none of what he has pushed, and files of its own with the same names.
  const again = await startApplication(t)
  // She chooses and approves on the first computer what was finished on the second, so the files
  // on the main branch have to be those of the shared state and not the ones left in her clone.
  await again.ask('visual_identity.decide', t.id, { kind: 'select', directionId: 'C' })
  const { approves, deliverables } = await again.view('visual_identity')
  await again.ask('visual_identity.approve', t.id, approves?.mark)
  await vi.waitFor(() => {
    for (const { fileName, content } of deliverables) {
      expect(t.remote.at('main', `.vask/identity/${fileName}`)).toBe(content.trimEnd())
    }
  })
})
