/*
 * Pins down, table by table, who has to act at a stage and why a run came to nothing. The first
 * table covers `haltOf` alone, and the next ones what follows from it once `whoseTurn` has weighed
 * status, kind, device and open requests: the status in lists, the cut-off standing and the
 * sentence that holds uploads back. The last table takes the view of one computer, where `turnAt`
 * settles what it knows locally before it falls back on `whoseTurn`. Cases share no state, so rows
 * can be added or moved freely.
 */
import { expect, test } from 'vitest'
import {
  haltOf,
  type StageSeen,
  type StageShown,
  shownStatus,
  standingOf,
  turnAt,
  type WhoseTurn,
  whoseTurn,
  whyNoUpload,
} from './whose-turn'

/**
 * The cast lets a plain `object` stand in for the error, and borrows the parameter type of
 * `haltOf` because the module doesn't export it.
 */
const canceled = (error: object | null) => ({ status: 'canceled', error }) as Parameters<typeof haltOf>[0]

// For a canceled run, the code "canceled" and no code at all both mean stopped, "replaced" stands
// for itself, and any other code means that the run never began. For a failed run only
// "interrupted" is told apart.
test.each<[string, Parameters<typeof haltOf>[0], ReturnType<typeof haltOf>]>([
  ['is on its way', { status: 'running' }, null],
  ['was stopped', canceled({ code: 'canceled', message: 'Stopped.' }), 'stopped'],
  ['was stopped by the service, which knows no reason', canceled(null), 'stopped'],
  ['couldn’t begin', canceled({ code: 'no_images', message: 'Nobody draws.' }), 'not_begun'],
  ['had to make room', canceled({ code: 'replaced', message: '' }), 'replaced'],
  ['was cut off', { status: 'failed', error: { code: 'interrupted' } }, 'interrupted'],
  ['failed', { status: 'failed', error: { code: 'exit' } }, 'failed'],
])('a run that %s', (_, run, halt) => expect(haltOf(run)).toBe(halt))

/**
 * Folds a turn into one string to keep the table flat. A person's turn with neither `does` nor
 * `halt` joins to an empty string and reads "approval", which is what a null `does` means.
 */
const said = (stage: StageSeen) => {
  const turn = whoseTurn(stage)
  return turn.who === 'person' ? [turn.does, turn.halt].filter(Boolean).join(', ') || 'approval' : turn.who
}

// Kind decides for queued stages: `testing` has no entry among those begun by people, so an agent
// goes on, while `deploy_production` has the entry null, which still means a person. A device
// outweighs even a failure.
test.each<[string, StageSeen, string, StageSeen['status']]>([
  ['works', { status: 'running' }, 'agent', 'running'],
  ['asks', { status: 'running', waitsFor: 'Your answers' }, 'Your answers', 'needs_review'],
  ['begins by itself', { status: 'queued', kind: 'testing' }, 'agent', 'queued'],
  [
    'has no setup',
    { status: 'queued', kind: 'deploy_test', waitsFor: 'Your setup' },
    'Your setup',
    'needs_review',
  ],
  [
    'only a person begins, though nobody has said so',
    { status: 'queued', kind: 'deploy_production' },
    'approval',
    'needs_review',
  ],
  ['is in review', { status: 'needs_review' }, 'approval', 'needs_review'],
  ['failed', { status: 'failed' }, 'failed', 'failed'],
  ['failed, and is being mended', { status: 'failed', device: 'one' }, 'agent', 'running'],
  [
    'is next, and was stopped',
    { status: 'not_started', isNext: true, run: canceled(null) },
    'stopped',
    'not_started',
  ],
  ['comes later', { status: 'not_started' }, 'nobody', 'not_started'],
  ['is done', { status: 'done', kind: 'premise' }, 'nobody', 'done'],
  ['stands as only a newer service knows', { status: 'parked' as 'done' }, 'nobody', 'parked' as 'done'],
])('a stage that %s', (_, stage, whose, shown) => {
  expect(said(stage)).toBe(whose)
  expect(shownStatus(stage)).toBe(shown)
})

// The run's own error comes first, and `halt` fills in only where the run is absent. With a device
// the turn is the agent's, so "interrupted" gives way to "running".
test.each<[string, StageSeen, ReturnType<typeof standingOf>]>([
  [
    'its run says so',
    { status: 'failed', run: { status: 'failed', error: { code: 'interrupted' } } },
    'interrupted',
  ],
  ['the services say so', { status: 'failed', halt: 'interrupted' }, 'interrupted'],
  ['it failed by itself', { status: 'failed', halt: 'failed' }, 'failed'],
  ['an agent is at it again', { status: 'failed', halt: 'interrupted', device: 'one' }, 'running'],
])('whether a stage was cut off, when %s', (_, stage, standing) => expect(standingOf(stage)).toBe(standing))

// Only running and queued stages hold uploads back, hence null for `needs_review`. A release has
// no wording of its own and falls back to "your approval".
test.each<[Partial<StageSeen>, string | null]>([
  [{ status: 'running' }, 'Stage 01 is working right now. Upload once it stops.'],
  [{ status: 'running', waitsFor: 'Your answers' }, 'Stage 01 waits for your answers. Upload after that.'],
  [{ status: 'queued', kind: 'premise' }, 'Stage 01 waits for your go-ahead. Upload after that.'],
  [{ status: 'queued', kind: 'deploy_production' }, 'Stage 01 waits for your approval. Upload after that.'],
  [{ status: 'needs_review' }, null],
])('a stage that stands like %j holds uploads back: %s', (stage, why) =>
  expect(whyNoUpload({ number: 1, ...stage } as Parameters<typeof whyNoUpload>[0])).toBe(why),
)

/**
 * An idle computer by default. `stage` comes after the spread so that it is always built from
 * `status` and `waitsFor`.
 */
const view = (more: Partial<StageShown> & Pick<StageSeen, 'status' | 'waitsFor'>): StageShown => ({
  run: null,
  working: null,
  elsewhere: null,
  waits: null,
  ...more,
  stage: { status: more.status, waitsFor: more.waitsFor },
})

// Order matters in `turnAt`: work under way hides an earlier error, and an error outranks what is
// being waited for. A running stage without worker, error or request counts as interrupted.
test.each<[string, StageShown, WhoseTurn]>([
  ['is worked on', view({ status: 'running', working: {}, error: 'An earlier one.' }), { who: 'agent' }],
  ['is worked on elsewhere', view({ status: 'queued', elsewhere: {} }), { who: 'agent' }],
  [
    'has a turn that failed within its run, which stays open',
    view({ status: 'running', error: 'The step failed.' }),
    { who: 'person', does: null, halt: 'failed' },
  ],
  [
    'has a task that nobody can finish without help',
    view({ status: 'running', error: 'It is blocked.', waits: 'Your help with T2' }),
    { who: 'person', does: 'Your help with T2', halt: 'failed' },
  ],
  ['was left', view({ status: 'running' }), { who: 'person', does: null, halt: 'interrupted' }],
  [
    'asks',
    view({ status: 'running', waits: 'Your answers' }),
    { who: 'person', does: 'Your answers', halt: null },
  ],
  [
    'couldn’t begin on another computer',
    view({ status: 'queued', waitsFor: 'Your help' }),
    { who: 'person', does: 'Your help', halt: null },
  ],
  [
    'goes out at a time',
    view({ status: 'queued', phase: 'scheduled', schedule: { at: '2027-01-02', overdue: false } }),
    { who: 'time', at: '2027-01-02' },
  ],
])('on this computer, a stage that %s', (_, shown, turn) => expect(turnAt(shown)).toEqual(turn))
