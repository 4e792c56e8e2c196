/*
 * Runs waitsFor over a table of stage views and compares the one text, or null, that it answers.
 */
import { expect, test } from 'vitest'
import type { StageView } from '../core/bridge/stage-view'
import { waitsFor } from './waits-for'

/**
 * A view in which nobody works and nothing is asked. Rows override only what matters to them.
 */
const AT_REST = { working: null, elsewhere: null, waits: null, run: null }

// Columns: title, stage status, further view fields, expected text. Rows with two candidates fix
// the precedence: being cut off beats the gate's reasons, a run's own error beats the cut-off
// text, and a done stage needs nothing even if it still has a question.
test.each<[string, string, object, string | null]>([
  ['is at work', 'running', { working: {}, error: 'An earlier one.' }, null],
  ['asks', 'running', { waits: 'Your answers' }, 'Your answers'],
  ['nobody is at', 'running', {}, 'The run was cut off: resume it first.'],
  [
    'was cut off in the middle of its checks',
    'running',
    { phase: 'interrupted', gateReasons: ['2 checks still run.'] },
    'The run was cut off: resume it first.',
  ],
  [
    'has an open finding',
    'needs_review',
    { phase: 'failing', gateReasons: ['1 open finding.'] },
    '1 open finding.',
  ],
  ['failed within its run', 'running', { error: 'No space left.' }, 'No space left.'],
  ['has more than one result', 'needs_review', { waits: 'Your choice of a logo' }, 'Your choice of a logo'],
  ['is done', 'done', { waits: 'Your answers' }, null],
])('a stage that %s', (_, status, more, waits) =>
  expect(waitsFor({ ...AT_REST, stage: { status }, ...more } as unknown as StageView)).toBe(waits),
)
