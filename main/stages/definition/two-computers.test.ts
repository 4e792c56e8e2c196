// Two people at one stage: what one of them sees of the other's work, and how they go on with it.

import { expect, test } from 'vitest'
import { startApplication } from '../harness'
import { testStages } from '../testing'

const BRAINSTORM = { write: '.vask/specs/brainstorm.md', content: '# Tickets\n' }

test('a run that another computer works on is left alone, until somebody continues it here', async () => {
  const t = await testStages()
  t.planTurn(/vask:start/, [{ say: 'Who comes first?' }])
  t.planTurn(/Small clubs/, [{ say: 'I think.' }, { hang: true }])
  const ben = await startApplication(t, { person: await t.colleague() })
  await ben.ask('premise.start', t.id)
  await ben.idle('premise')
  await ben.ask('premise.reply', t.id, 'Small clubs')
  await expect.poll(() => t.turns().length, { timeout: 30_000 }).toBe(2)

  const ines = await startApplication(t)
  const seen = await ines.view('premise')
  expect(seen).toMatchObject({ working: null, error: null, elsewhere: { quietMs: expect.any(Number) } })
  await expect(ines.ask('premise.reply', t.id, 'Hello')).rejects.toThrow('Another computer is working')

  await ines.ask('pipeline:take-over', seen.run?.id)
  expect(await ines.view('premise')).toMatchObject({
    elsewhere: null,
    error: expect.stringMatching(/^Interrupted: /),
  })
  t.planTurn(/Small clubs/, [BRAINSTORM, { say: 'Read it.' }])
  await ines.ask('premise.retry', t.id)
  expect(await ines.idle('premise')).toMatchObject({
    phase: 'brainstorm_review',
    error: null,
    run: { number: 1, status: 'running' },
  })
  // Ben's agent ends, and his computer shows what has come of the run meanwhile.
  const theirs = async () => {
    const { phase, error, working } = await ben.view('premise')
    return { phase, error, working }
  }
  await expect
    .poll(theirs, { timeout: 60_000 })
    .toEqual({ phase: 'brainstorm_review', error: null, working: null })
}, 180_000)
