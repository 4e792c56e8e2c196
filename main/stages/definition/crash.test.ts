// Ends the application over and over while a user takes a product through both stages. After each start they do what the
// screen offers them, and nothing else.

import { existsSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { getArtifactContent, getArtifacts, listStageRuns } from '../../session'
import { must } from '../../session/for-tests'
import { type TestStages, testStages } from '../for-tests'
import { type Clicks, click, GIT_WRITES, startApplication, survives } from '../whole-applications'

const ANSWERS = [{ id: 'q1', question: 'Who comes first?', answer: 'Small clubs' }]

/** Nothing else goes wrong here. */
const retry = (error: string): ['retry'] => {
  // Any other message fails the test here, so a fault that the deaths bring to light can't be
  // clicked away as one more retry.
  expect(error).toMatch(/^Interrupted: /)
  return ['retry']
}

/**
 * Each function gets what the screen shows and returns the one operation to ask for, with its
 * arguments. Null means that the stage is approved and nothing is left to click. An error comes
 * first, whatever the phase: the stage has to be taken up again before its phase counts.
 */
const CLICKS: { premise: Clicks<'premise'>; features: Clicks<'features'> } = {
  premise({ error, phase, conversation, approves }) {
    if (error) return retry(error)
    if (phase === 'answering') {
      // A user who has answered must not wait for an agent that isn't there.
      expect(conversation.findLast(({ kind }) => kind !== 'note')?.kind).toBe('assistant')
      return ['answer', ANSWERS]
    }
    // This agent asks nothing before it writes the SPEC.
    if (phase === 'spec_questions') throw new Error('The SPEC is missing.')
    if (phase === 'approved') return null
    if (phase === 'spec_review') return ['approve', approves?.mark]
    return [phase === 'not_started' ? 'start' : 'approveBrainstorm']
  },
  features({ error, phase, features, approves }) {
    if (error) return retry(error)
    if (phase === 'not_started') return ['generate', { targetRelease: 'v1' }, null]
    if (phase === 'approved') return null
    expect(phase).toBe('review')
    // Decided from the list as it is shown, not from what was clicked before. If a death has
    // swallowed the decision, "refunds" is still included and the click is made again; once it is
    // out, the next click approves.
    const unwanted = features.some(({ id, included }) => id === 'refunds' && included)
    return unwanted
      ? ['decide', { kind: 'include', featureId: 'refunds', included: false }]
      : ['approve', approves?.mark]
  },
}

/**
 * The newline at the end matters: the comparison with the base branch below adds one to what it
 * reads there.
 */
const SPEC = '# Tickets\n\n## Users\n'
const FEATURES = [
  { id: 'ticket-sales', name: 'Ticket sales', priority: 'must' },
  { id: 'refunds', name: 'Refunds', priority: 'could' },
]

/**
 * Plans the agent's four turns: the opening question, the brainstorm, the SPEC and the feature
 * list. A restarted application may have to ask for a turn again, so each is planned 80 times.
 */
function planTurns({ planTurn }: TestStages) {
  const specs = '.vask/specs'
  // The id is the one that `ANSWERS` refers to.
  const card = JSON.stringify({ questions: [{ id: 'q1', question: 'Who comes first?', kind: 'text' }] })
  for (let times = 0; times < 80; times++) {
    planTurn(/stage 02 — Features/, [
      { write: `${specs}/features.json`, content: JSON.stringify(FEATURES) },
      { say: 'Two features.' },
    ])
    planTurn(/My answers/, [
      { write: `${specs}/brainstorm.md`, content: '# Tickets\n\n## Problem\n' },
      { say: 'Read it.' },
    ])
    planTurn(/vask:spec/, [{ write: `${specs}/SPEC.md`, content: SPEC }, { say: 'Approve it.' }])
    planTurn(/vask:start/, [{ say: `Tell me.\n\`\`\`plovin-questions\n${card}\n\`\`\`` }])
  }
}

/**
 * A folder that doesn't exist counts as empty. Subfolders are searched too, but only names that
 * end in .json or .jsonl are returned.
 */
const filesIn = (folder: string) =>
  existsSync(folder)
    ? readdirSync(folder, { recursive: true, encoding: 'utf8' }).filter(name => /\.jsonl?$/.test(name))
    : []

test.each([
  ['a request to the services', 'request', 7],
  ['a command of git that writes', GIT_WRITES, 7],
] as const)('both stages get done however often the application dies around %s', async (_, by, every) => {
  const t = await testStages()
  planTurns(t)
  // The order matters, as the features are made from the approved SPEC. The index also gives the
  // stage's number: 0 for "premise" becomes stage 1.
  for (const [index, stage] of (['premise', 'features'] as const).entries()) {
    const deaths = await survives(t, {
      stage,
      clicks: CLICKS[stage] as Clicks<typeof stage>,
      diesBy: by,
      triesEvery: every,
    })
    // Without repeated deaths, the checks that follow would prove nothing about surviving them.
    expect(deaths).toBeGreaterThan(1)
    const runs = must(await listStageRuns(t.id, index + 1))
    expect(runs.at(-1)?.status).toBe('done')
    // With three runs, the first two must have been interrupted, and only the third is done.
    for (const run of runs.slice(0, -1)) {
      expect(run).toMatchObject({ status: 'failed', error: { code: 'interrupted' } })
    }
    // Nothing may be left over that a later start would take up again.
    for (const folder of ['steps', 'outbox']) expect(filesIn(join(t.userData, folder))).toEqual([])
  }
  const artifact = async (name: string) => {
    const found = must(await getArtifacts(t.id)).find(({ fileName }) => fileName === name)!
    return { ...found, content: must(await getArtifactContent(found.id)) }
  }
  expect(await artifact('SPEC.md')).toMatchObject({ approval: 'approved', content: SPEC })
  const product = await artifact('PRODUCT.md')
  // The feature that was decided against has to stay in the document.
  expect(product).toMatchObject({ approval: 'approved', content: expect.stringContaining('- **Refunds**') })

  // An agent that has answered isn't asked again. A request may also come while it still works.
  if (by === GIT_WRITES) expect(t.turns()).toHaveLength(4)

  // What was approved is on the base branch, at the latest when somebody looks at the stage again.
  const app = await startApplication(t)
  const { conversation } = await app.view('premise')
  await app.view('features')
  await vi.waitFor(() => {
    expect(`${t.remote.at('main', '.vask/specs/SPEC.md')}\n`).toBe(SPEC)
    expect(t.remote.at('main', '.vask/specs/PRODUCT.md')).toBe(product.content.trimEnd())
  })
  // Answers are spread into their single items and the agent's entries are dropped, so that a
  // message lost or written twice by a restart shows up in the comparison.
  const said = conversation.flatMap((entry): unknown => {
    if (entry.kind === 'user') return entry.text
    if (entry.kind === 'answers') return entry.items
    return []
  })
  expect(said).toEqual(['Sell tickets at the door', ANSWERS[0], 'Brainstorm approved — write the SPEC.'])
})

test('when the user quits, the stage says so, and goes on later', async () => {
  const t = await testStages()
  // This turn never ends, which keeps the stage at work until the user quits.
  t.planTurn(/vask:start/, [{ say: 'I think.' }, { hang: true }])
  const app = await startApplication(t)
  await app.ask('premise.start', t.id)
  // The start is answered before the agent has been asked, so wait for its turn to begin.
  await expect.poll(() => t.turns().length).toBe(1)
  await app.ask('quit')

  const again = await startApplication(t)
  const view = await again.view('premise')
  const message = 'Interrupted: Plovin was quit while this stage was running.'
  expect(view).toMatchObject({ error: message, working: null, stage: { status: 'failed' } })
  // Planned only now, so that the first start could get no turn but the hanging one.
  planTurns(t)
  await click(again, t.id, 'premise', CLICKS.premise)
  expect((await again.view('premise')).phase).toBe('approved')
})
