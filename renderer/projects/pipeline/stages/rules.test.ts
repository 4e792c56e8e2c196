/*
 * Checks the sentences and tool choices that the pipeline screens derive from a stage, its run and
 * the state of the integrations. The functions under test are called directly with plain objects,
 * and nothing is rendered or mocked. Small builders fill in a complete enough stage, run or status
 * map, so that each row names only the fields that matter to it. Many rows break several
 * conditions at once, because the order in which the rules are checked decides which text the user
 * reads.
 */
import { describe, expect, test } from 'vitest'
import { TOOLS } from '../../../../common/tools'
import type { IntegrationStatus } from '../../../../main/integrations/records'
import type { Run, Stage } from '../../../../main/session/records'
import {
  approveBlock,
  gateText,
  progressLabel,
  runSummary,
  stageAgent,
  stageOutput,
  stageTools,
  startBlock,
} from './rules'

/**
 * Every tool in TOOLS gets an entry, and those not named count as disconnected. A name that TOOLS
 * doesn't have would be dropped silently.
 */
const statuses = (of: Partial<Record<string, IntegrationStatus>>) =>
  new Map(Object.keys(TOOLS).map(id => [id, { status: of[id] ?? 'disconnected' }] as const))
/**
 * Statuses that are known, with no tool connected. This differs from null, which means that they
 * aren't known yet.
 */
const NOTHING = statuses({})

/**
 * The cast allows fields to be left out, so a rule that reads another field of the stage finds
 * undefined here. Number 4 is also the current stage in the progress rows below.
 */
const stage = (more: Partial<Stage> = {}) =>
  ({
    number: 4,
    name: 'Screen flow',
    kind: 'screen_flow',
    status: 'not_started',
    tools: ['claude_code', 'pen_dev'],
    gateMode: 'approval',
    artifactName: 'design.pen',
    stale: false,
    ...more,
  }) as Stage

// With null, gemini is kept, as nothing is known against it. With NOTHING it is known to be
// disconnected, and the work falls to claude_code.
test.each([
  [['gemini'], null, 'gemini'],
  [['gemini'], statuses({ gemini: 'token_expiring' }), 'gemini'],
  [['gemini'], statuses({ gemini: 'unreachable', claude_code: 'connected' }), 'claude_code'],
  [['gemini'], NOTHING, 'claude_code'],
  [['gemini', 'opencode'], NOTHING, 'opencode'],
  [['gemini', 'claude_code'], statuses({ gemini: 'connected', opencode: 'connected' }), 'opencode'],
  [['opencode', 'semgrep'], statuses({ opencode: 'disconnected', claude_code: 'connected' }), 'opencode'],
])('a stage with %j is done by the agent that can do it', (tools, known, agent) => {
  expect(stageAgent(tools, known)).toBe(agent)
})

/**
 * Built by hand, because statuses() can't set a limit. Here chatgpt is connected and still passed
 * over, so its status alone doesn't decide.
 */
const LIMITED = new Map([
  ['chatgpt', { status: 'connected', limitedUntil: '2030-07-01T03:00:00Z' } as const],
  ['claude_code', { status: 'connected' } as const],
])

// The agent comes first, except in testing, where it follows the other tools. A deployment keeps
// its list as it stands, so docker stays ahead of claude_code. When chatgpt can do the visual
// identity it is the only tool shown, and figma is left out.
test.each([
  ['testing', ['claude_code', 'semgrep', 'sonarqube'], null, ['semgrep', 'sonarqube', 'claude_code']],
  ['premise', ['vask', 'claude_code'], null, ['claude_code', 'vask']],
  ['deploy_test', ['docker', 'claude_code'], null, ['docker', 'claude_code']],
  ['visual_identity', ['chatgpt', 'figma'], null, ['chatgpt']],
  ['visual_identity', ['chatgpt'], statuses({ chatgpt: 'unreachable' }), ['claude_code', 'plovin_platform']],
  ['visual_identity', ['chatgpt'], LIMITED, ['claude_code', 'plovin_platform']],
] as const)('the tools of a %s stage with %j', (kind, tools, known, used) => {
  expect(stageTools(stage({ kind, tools: [...tools] }), known)).toEqual(used)
})

test('the output is what was produced and still holds, else what will be', () => {
  const files = [
    { stageNumber: 4, approval: 'superseded', fileName: 'old.pen' },
    { stageNumber: 4, approval: 'pending', fileName: 'design.pen' },
    { stageNumber: 4, approval: 'approved', fileName: 'DESIGN.md' },
    { stageNumber: 1, approval: 'approved', fileName: 'SPEC.md' },
  ] as const
  // Of the four files, the superseded one and that of stage 1 are filtered out, and the other two
  // are joined in the order given.
  expect(stageOutput(stage(), files)).toEqual({ label: 'design.pen + DESIGN.md', kind: 'file' })
  // Only the superseded file is left in this slice, so the label falls back to the stage's
  // artifact name.
  expect(stageOutput(stage({ artifactName: 'flow.pen' }), files.slice(0, 1)).label).toBe('flow.pen')
  const building = stage({ number: 6, kind: 'implementation', artifactName: '' })
  expect(stageOutput(building, files)).toEqual({ label: 'repository', kind: 'repo' })
  expect(stageOutput(stage({ artifactName: '' }), []).label).toBe('—')
})

test('a release to production always asks for approval', () => {
  expect(gateText(stage({ gateMode: 'auto' }))).toMatch(/^continues on its own/)
  // The mode is still auto, but howGateOpens ignores it for this kind, so the approval rule is
  // what gets shown.
  expect(gateText(stage({ gateMode: 'auto', kind: 'deploy_production' }))).toBe(
    'pre-flight passes and you type DEPLOY',
  )
})

// The current stage is looked up by its number, not its position, hence "Stage 4 of 1" for a
// single stage numbered 4. In production, currentStage is ignored and the length of the list
// stands for both numbers. With no stages, the part about the stage is left out.
test.each([
  [{}, 'Stage 4 of 1 · Screen flow not started'],
  [{ paused: true, stages: [] }, 'Stage 4 of 0 · paused'],
  [
    { stages: [stage({ status: 'running', waitsFor: 'Your answers' })] },
    'Stage 4 of 1 · Screen flow waits for your answers',
  ],
  [{ pipelineKind: 'loop', iteration: 3, state: 'in_production' }, 'Iteration 3 · Stage 1 of 1 · Done'],
  [
    { state: 'in_production', stages: [stage({ kind: 'deploy_production' })] },
    'Stage 1 of 1 · In production',
  ],
] as const)('progress with %j: %s', (more, label) => {
  const project = {
    pipelineKind: 'linear',
    iteration: 1,
    state: 'running',
    currentStage: 4,
    paused: false,
  } as const
  expect(
    progressLabel({ ...project, stages: [stage()], ...more } as typeof project & { stages: Stage[] }),
  ).toBe(label)
})

describe('a run in one line', () => {
  // The times are plain words, since runSummary only hands them to the given function. The result
  // then shows which of the two it picked.
  const run = (more: Partial<Run>) =>
    ({ number: 9, startedAt: 'start', finishedAt: null, durationMs: null, trigger: 'user', ...more }) as Run
  const age = (time: string) => `${time} ago`

  // A queued run shows no time even if it has a finishedAt, and a canceled one doesn't say who
  // started it. "Rui" doesn't look like a member id, so it is used as the name itself.
  test.each([
    [{ status: 'running', triggeredBy: 'mbr_ines1234' }, 'Run #9 · started start ago by Ines'],
    [{ status: 'running', trigger: 'auto' }, 'Run #9 · started start ago automatically'],
    [{ status: 'queued', finishedAt: 'end', triggeredBy: 'Rui' }, 'Run #9 · queued by Rui'],
    [
      { status: 'done', finishedAt: 'end', durationMs: 61_000 },
      'Run #9 · finished end ago · 1m 01s manually',
    ],
    [{ status: 'canceled', finishedAt: 'end', triggeredBy: 'Rui' }, 'Run #9 · canceled end ago'],
  ] as const)('%j: %s', (more, line) => {
    // Only some rows have triggeredBy, so it has to be tested with "in" before it is read.
    const name = 'triggeredBy' in more && more.triggeredBy === 'mbr_ines1234' ? 'Ines' : null
    expect(runSummary(run(more), age, name)).toBe(line)
  })

  test('never shows the id of a member whose name isn’t known', () => {
    // The part after "mbr_" has eight characters, the fewest that isMemberId accepts.
    expect(runSummary(run({ status: 'queued', triggeredBy: 'mbr_ines1234' }), age)).toBe(
      'Run #9 · queued manually',
    )
  })
})

describe('why a stage can’t be started', () => {
  const earlier = (status: Stage['status']) => stage({ number: 2, status })
  const held = statuses({ slack: 'unreachable', docker: 'unreachable' })
  const tools = ['slack', 'docker']

  // Each reason hides those checked after it: stale, an earlier open stage, paused, offline, then
  // tools. The fourth row is offline with docker unreachable, and only the connection is
  // mentioned.
  test.each([
    ['it is stale', { stale: true }, {}, 'This stage is stale: re-approve the earlier stage first.'],
    [
      'an earlier one waits, whatever else is wrong',
      {},
      { paused: true, before: 'needs_review' },
      'Approve stage 02 first.',
    ],
    ['the pipeline is paused', {}, { paused: true }, 'The pipeline is paused. Resume it to start a stage.'],
    ['there is no connection', { tools }, { online: false }, 'Needs an internet connection'],
    ['it may', { status: 'failed', tools: ['slack'] }, {}, null],
  ] as const)('%s', (_, more, world, reason) => {
    const {
      paused = false,
      before = 'done',
      online = true,
    } = world as {
      paused?: boolean
      before?: Stage['status']
      online?: boolean
    }
    const own = stage(more as Partial<Stage>)
    // A null block would give undefined here, so the row that expects null also proves that a
    // block was returned.
    expect(startBlock({ stages: [earlier(before), own], paused }, own, online, held)?.reason).toBe(reason)
  })

  test('a tool holds it, but no notification tool does', () => {
    const own = stage({ kind: 'deploy_test', tools })
    const project = { stages: [own], paused: false }
    expect(startBlock(project, own, true, held)).toEqual({
      reason: 'Docker is unreachable: test its connection in Integrations, then start the stage.',
      toolId: 'docker',
    })
    // The same tools hold nothing while their statuses aren't known.
    expect(startBlock(project, own, true, null)).toEqual({ reason: null })
  })

  test('one that works or is done has nothing to start', () => {
    // The pipeline is paused too, but the stage's own status is checked first. Null means no start
    // button, unlike a null reason, which means that it can start.
    expect(startBlock({ stages: [], paused: true }, stage({ status: 'running' }), false)).toBeNull()
  })
})

// Staleness outranks an earlier stage awaiting approval, and that outranks the stage's own status.
test.each([
  [{ status: 'needs_review', stale: true }, 2, /^This stage is stale/],
  [{ status: 'running' }, 2, /^Approve stage 02 first/],
  [{ status: 'queued' }, null, /^The stage is still working/],
  [{ status: 'failed' }, null, /^The last run failed/],
] as const)('%j can’t be approved', (more, before, reason) => {
  expect(approveBlock(stage(more), before)).toMatch(reason)
  expect(approveBlock(stage({ status: 'needs_review' }))).toBeNull()
})
