/*
 * Compares the words of a project's row with what `cardView` makes of hand-built cards, and checks
 * the search and the shortening of addresses. Two small builders fill in whatever a case leaves
 * out, and the clock is fixed, so that dates and times come out the same on any day. Most cases
 * are rows of a table: a title, the fields that matter, and the expected text.
 */
import { describe, expect, test } from 'vitest'
import type { ProjectActivity, ProjectCard } from '../../../main/session/records'
import { card } from '../../for-tests/people'
import { cardView, hostOf, matchProjects } from './card-view'

/**
 * Cases without an `at` fall back to the card's own last activity, which reads as "2 h ago" from
 * this moment.
 */
const NOW = Date.parse('2026-03-05T16:07:00Z')
/**
 * Starts with nothing known. A null lets `cardView` fall through to the card's own fields, so a
 * case names just what it is about.
 */
const activity = (more: Partial<ProjectActivity>): ProjectActivity => ({
  stageNumber: null,
  stageName: null,
  stageKind: null,
  artifactName: null,
  at: null,
  runNumber: null,
  runStatus: null,
  reason: null,
  openComments: null,
  version: null,
  url: null,
  ...more,
})
/**
 * Without a count of tools, a project at work shows its number of stages instead. Leaving out
 * `canApprove` gives the default, a user who may approve.
 */
const view = (more: Partial<ProjectCard>, canApprove?: boolean) =>
  cardView(card('Tidewatch', ['done', 'needs_review'], more), null, canApprove, NOW)

describe('a row tells', () => {
  // Expected texts stand in the order label, status, line, detail, action, address. The stage
  // number comes from the activity first, then from the card's action: in the case with stage 12
  // it is the action's, no name is known, so the label is "12 · Stage 12" and the address stays at
  // the pipeline.
  test.each<[string, Partial<ProjectCard>, string[]]>([
    [
      'what is in production',
      {
        state: 'in_production',
        activity: activity({
          version: 'v1.4.2',
          at: '2026-03-02T10:00:00Z',
          url: 'https://tide.example:8443/a',
        }),
      },
      ['10 · In production', 'done', 'Deployed v1.4.2 · Mar 2', 'tide.example:8443', 'Open', '/pipeline'],
    ],
    [
      'when nothing of the release is known',
      { state: 'in_production' },
      ['10 · In production', 'done', 'Deployed · Mar 5', 'Production URL not recorded', 'Open', '/pipeline'],
    ],
    [
      'what a pipeline ends with that deploys nothing',
      {
        state: 'in_production',
        activity: activity({ stageNumber: 4, stageName: 'Screen flow', stageKind: 'screen_flow' }),
      },
      ['04 · Screen flow', 'done', 'Done · 2 h ago', '10 stages', 'Open', '/pipeline'],
    ],
    [
      'why a stage failed',
      {
        state: 'failed',
        activity: activity({ stageNumber: 8, stageName: 'Deploy', reason: 'No answer', runNumber: 3 }),
      },
      [
        '08 · Deploy',
        'failed',
        'No answer · 2 h ago',
        'Needs attention',
        'Open stage 08',
        '/pipeline/stage/8',
      ],
    ],
    [
      'which run was cut off',
      {
        state: 'failed',
        activity: activity({
          stageNumber: 4,
          stageName: 'Screen flow',
          stageKind: 'screen_flow',
          reason: 'Interrupted: Plovin was quit while this stage was running.',
          runNumber: 3,
          halt: 'interrupted',
        }),
      },
      [
        '04 · Screen flow',
        'interrupted',
        'Run #3 was interrupted · 2 h ago',
        'Can go on from there',
        'Open stage 04',
        '/pipeline/stage/4',
      ],
    ],
    [
      'which run failed, and that its stage has no screen',
      { state: 'failed', action: { stageNumber: 12 }, activity: activity({ runNumber: 3 }) },
      ['12 · Stage 12', 'failed', 'Run #3 failed · 2 h ago', 'Needs attention', 'Open stage 12', '/pipeline'],
    ],
    [
      'what waits for approval',
      {
        state: 'waiting_approval',
        activity: activity({
          stageNumber: 2,
          stageName: 'Features',
          artifactName: 'PRODUCT.md',
          openComments: 1,
        }),
      },
      [
        '02 · Features',
        'needs_review',
        'PRODUCT.md waiting for your approval · 2 h ago',
        '1 open comment',
        'Review PRODUCT.md',
        '/pipeline/stage/2',
      ],
    ],
    [
      'that something waits',
      { state: 'waiting_approval', currentStage: 2, currentStageName: 'Features' },
      [
        '02 · Features',
        'needs_review',
        'The output waiting for your approval · 2 h ago',
        'No open comments',
        'Review stage 02',
        '/pipeline/stage/2',
      ],
    ],
    [
      'what waits for answers, and leads to the questions',
      {
        state: 'waiting_approval',
        activity: activity({ stageNumber: 1, stageName: 'Premise', waitsFor: 'Your answers' }),
      },
      [
        '01 · Premise',
        'needs_review',
        'Waits for your answers · 2 h ago',
        'No open comments',
        'Open stage 01',
        '/pipeline/stage/1',
      ],
    ],
  ])('%s', (_, more, expected) => {
    const { stageLabel, status, line, detail, action } = view(more)
    expect([stageLabel, status, line, detail, action.label, action.to]).toEqual(expected)
  })

  // A run counts only with a number and a status that says something. Number 0 is falsy, so even a
  // running run 0 reads "Waiting to start", and a reason replaces the words for a canceled run.
  test.each<[string, Partial<ProjectActivity>]>([
    ['Run #9 in progress', { runNumber: 9, runStatus: 'running' }],
    ['Run #9 in progress', { runNumber: 9, runStatus: 'needs_review' }],
    ['Run #9 queued', { runNumber: 9, runStatus: 'queued' }],
    ['Run #9 canceled', { runNumber: 9, runStatus: 'canceled' }],
    ['Paused for the night', { runNumber: 9, runStatus: 'canceled', reason: 'Paused for the night' }],
    ['Waiting to start', { runNumber: 9, runStatus: 'done' }],
    ['Waiting to start', { runNumber: 0, runStatus: 'running' }],
  ])('%s', (line, run) => {
    expect(view({ activity: activity(run) })).toMatchObject({
      line: `${line} · 2 h ago`,
      detail: '10 stages',
    })
  })

  test('how many of the tools do their work', () => {
    const tools = { connected: 3, total: 48 }
    expect(cardView(card('Tidewatch'), tools, true, NOW).detail).toBe('3/48 tools healthy')
  })

  test('others that the approval isn’t theirs', () => {
    expect(view({ state: 'waiting_approval' }, false).line).toBe(
      'The output waiting for a builder’s approval · 2 h ago',
    )
  })
})

// Without a scheme the text can't be parsed as a URL, so it comes back whole.
test('what is no address stays as it is', () =>
  expect(hostOf('behind the firewall')).toBe('behind the firewall'))

test('projects are found by any of their words', () => {
  const cards = [
    card('Field Ops App'),
    card('Tidewatch', [], { description: 'For field crews' }),
    card('Other'),
  ]
  const found = (query: string) => matchProjects(cards, query).map(({ name }) => name)
  // Blanks around the query and its case don't matter.
  expect(found(' OPS ')).toEqual(['Field Ops App'])
  expect(found('field')).toEqual(['Field Ops App', 'Tidewatch'])
  // The query is looked for as one piece of text, not word by word, so the turned order finds
  // nothing.
  expect(found('app field')).toEqual([])
  expect(found('halden/o')).toEqual(['Other'])
  // A blank query is empty once trimmed and lets all cards through.
  expect(found(' ')).toHaveLength(3)
})
