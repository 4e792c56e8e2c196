/*
 * Checks how stage 01 reads its log: the phase, the conversation on the screen, the failure and
 * the next prompt. Records are built from words: each word picks a line of `LINES`, which goes
 * through `parseLine` into `fold`, and `phaseOf`, `view` and `promptOf` then derive their answers
 * from the folded record. The order of the words is the order of the log, so moving a `turn`
 * changes what counts as heard. The helpers that need no log are called directly at the end.
 */
import { expect, test } from 'vitest'
import type { Project, Run, Stage } from '../../../session/records'
import { line, parseLine } from '../../common/log'
import { measure } from './documents'
import { blank, fold, phaseOf, type Stage01Memory, view } from './memory'
import { cleanAnswers } from './operations'
import { promptOf, systemPrompt } from './prompts'

/**
 * Serves both as something the user says and as an expected prompt, since the text alone approves
 * nothing: only the `brainstorm_approved` event does.
 */
const APPROVED = 'Brainstorm approved — write the SPEC.'
const LINES = {
  premise: line.user('Sell tickets'),
  card: line.assistant('Who comes first?'),
  answers: line.event({ type: 'answers', items: [{ id: 'q1', question: 'Who?', answer: null }] }),
  reply: line.user('Shorter'),
  session: line.event({ type: 'session', sessionId: 's1', model: 'claude' }),
  turn: line.event({ type: 'turn', ok: true, costUsd: 0.1, durationMs: 5, error: null }),
  failed: line.event({ type: 'turn', ok: false, costUsd: 0.1, durationMs: 5, error: 'It broke.' }),
  brainstorm: line.event({
    type: 'artifact',
    file: 'brainstorm.md',
    artifactId: 'a1',
    version: 1,
    sha256: 'x',
  }),
  approved: line.user(APPROVED),
  approval: line.event({ type: 'brainstorm_approved' }),
  spec: line.event({ type: 'artifact', file: 'SPEC.md', artifactId: 'a2', version: 1, sha256: 'y' }),
  foreign: { ...line.tool(''), text: 'plovin:git {"action":"commit"}' },
  broken: { ...line.tool(''), text: 'plovin:event {"type":' },
  empty: { ...line.tool(''), text: 'plovin:event' },
  plain: { ...line.tool(''), text: 'npm test' },
}
type Name = keyof typeof LINES

/**
 * Without `feedback`, `feedbackOf` finds null and the phase follows from the log alone.
 * `artifacts` stays empty, as `fold` notes uploads only in `uploadedDigests`.
 */
function recordNamed(
  names: string,
  { status = 'running', feedback }: { status?: Run['status']; feedback?: string } = {},
) {
  // The message is blank on purpose, so that a failed run has to fall back to the general text of
  // `runFailure`.
  const run = { number: 1, status, inputs: { params: { feedback } }, error: { code: null, message: '  ' } }
  const record = {
    ...blank(),
    project: { premise: ' Sell tickets ', facts: {} } as Project,
    stage: { status: 'running' } as Stage,
    runs: [run as unknown as Run],
    working: null,
    error: null,
  } as unknown as Stage01Memory
  for (const name of names.split(' ') as Name[]) {
    // `run: 1` has to match the number of the run above, because `fold` books costs under it and
    // `view` looks them up by it.
    const parsed = parseLine(LINES[name].text, '2030-01-01T00:00:00Z', { run: 1 })
    if (parsed) fold(record, parsed)
  }
  return record
}

// The last column counts entries. A session, a successful turn and the approval event add none,
// while an artifact adds one: premise, brainstorm, approved and spec make 4. In the last row the
// SPEC decides the phase though no brainstorm was uploaded.
test.each([
  ['premise foreign broken empty plain', 'not_started', 1],
  ['premise card session turn', 'answering', 2],
  ['premise session turn brainstorm', 'brainstorm_review', 2],
  ['premise session turn brainstorm approved approval', 'spec_questions', 3],
  ['premise session turn brainstorm approved approval spec', 'spec_review', 4],
  ['premise session turn spec', 'spec_review', 2],
])('%s: %s', (names, phase, entries) => {
  const record = recordNamed(names)
  expect(phaseOf(record)).toBe(phase)
  expect(view(record).conversation).toHaveLength(entries)
  expect(phaseOf({ ...record, stage: { ...record.stage, status: 'done' } })).toBe('approved')
})

const START = '/vask:start Sell tickets'
const ANSWERS = 'My answers:\n\n1. Who?\n   (skipped)'
const SPEC = expect.stringMatching(/^\/vask:spec [^\n]+$/)
// A successful turn sets `heardCount` to the entries so far, a failed one to 0. After `premise
// card session turn` it is 2, so only the answers at index 2 are told; with `failed` behind them,
// the premise is told again too. In the last row nothing is unheard, which gives null even without
// a resumed session.
test.each([
  ['the beginning', 'premise', false, START],
  ['an answer to a session that goes on', 'premise card session turn answers', true, ANSWERS],
  [
    'an answer after the session was lost',
    'premise card session turn answers failed',
    false,
    `${START}\n\n${ANSWERS}`,
  ],
  [
    'two messages, one of which never arrived',
    'premise session turn answers reply',
    true,
    `${ANSWERS}\n\nShorter`,
  ],
  [
    'the SPEC, in a new session',
    'premise session turn answers turn brainstorm approved approval',
    false,
    SPEC,
  ],
  ['words like those of an approval', 'premise session turn brainstorm approved', true, APPROVED],
  ['nothing, when the agent has heard it all', 'premise card session turn', false, null],
])('the agent is told: %s', (_, names, resumed, prompt) =>
  expect(promptOf(recordNamed(names), { isResumed: resumed })).toEqual(prompt),
)

test.each([
  [
    'import',
    `${START}\n\nThis repository already holds the product’s code. Read it first, and start from what is there.`,
  ],
  ['existing', START],
] as const)('with a repository that is there (%s), the agent is told: %s', (source, prompt) => {
  const record = recordNamed('premise')
  expect(promptOf({ ...record, project: { ...record.project, source } }, { isResumed: false })).toBe(prompt)
})

test('what a repository says of itself, no person has said', () => {
  const record = recordNamed('premise session turn')
  // Kept with its outer spaces: `withOrigin` compares the description with the untrimmed premise,
  // but the first message with the trimmed one.
  const { premise } = record.project
  const first = (project: object) =>
    view({ ...record, project: { ...record.project, ...project } }).conversation.find(
      ({ kind }) => kind === 'user',
    )
  expect(first({ source: 'import', description: premise })).toMatchObject({ isRepositorys: true })
  expect(first({ source: 'import', description: 'Another text' })).not.toHaveProperty('isRepositorys')
  expect(first({ source: 'create', description: premise })).not.toHaveProperty('isRepositorys')
})

test('a change of an earlier iteration’s SPEC can be asked for again', () => {
  // No SPEC is in this log, so `spec_review` follows from the run's feedback alone.
  const record = recordNamed('reply failed', { feedback: 'Shorter', status: 'failed' })
  expect(phaseOf(record)).toBe('spec_review')
  expect(promptOf(record, { isResumed: false })).toMatch(
    /^Change request for .vask\/specs\/SPEC.md: Shorter\n\nApply it/,
  )
  expect(view(record)).toMatchObject({ error: 'The last run failed.', failure: 'error', costUsd: 0.1 })

  const error = { code: 'interrupted', message: 'Interrupted: Plovin was quit.' }
  // Now the message has text, so it is shown in place of the general one.
  const cutOff = { ...record, runs: record.runs.map(run => ({ ...run, error })) }
  expect(view(cutOff)).toMatchObject({ error: error.message, failure: 'interrupted' })
})

const answer = { id: 'q', question: ' Who? ', answer: ' All ' }
// Each row holds the arguments, so `[[], null]` sends an empty list. A null inside the result
// means a skipped question; null as the result means the whole input is refused.
test.each([
  [[answer], [{ id: 'q', question: 'Who?', answer: 'All' }]],
  [[{ ...answer, answer: '  ' }], [{ id: 'q', question: 'Who?', answer: null }]],
  [[], null],
  [Array(21).fill(answer), null],
  [[{ ...answer, answer: 3 }], null],
  [[null], null],
  ['All', null],
])('answers %j', (sent, clean) => expect(cleanAnswers(sent)).toEqual(clean))

// `### Five` and `##six` are no sections, since whitespace must follow exactly two signs, but
// their words count: One, Two, three, four, Five, six.
test('words are counted without the marks of Markdown, and sections by their headings', () => {
  expect(measure('# One\n\n## Two\n\n- **three** | four\n### Five\n##six')).toEqual({
    words: 6,
    sections: 1,
  })
})

test('an agent is told only what is true of the product: that it is a landing page, or goes live as a container', () => {
  const told = (mode: 'landing' | null, ...tools: string[]) =>
    systemPrompt({ mode }, { name: 'Tickets', stages: [{ kind: 'deploy_production', tools } as Stage] })
  // The absent sentence is checked as well, or a prompt that gave both to every product would
  // pass.
  expect(told('landing', 'vercel')).toContain('landing page')
  expect(told('landing', 'vercel')).not.toContain('as one container')
  expect(told(null, 'docker')).not.toContain('landing page')
  expect(told(null, 'docker')).toContain('as one container')
})
