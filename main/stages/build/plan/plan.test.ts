/*
 * Checks a build plan's way from an agent's loose JSON to the written documents, and the prompt
 * that asks for it. The tests follow that path: scope and plan are read from text, the user's
 * decisions are applied to a base plan, and the result is rendered as Markdown and JSON. Later
 * tests cover the prompt text and replanning, where phases already built keep their features and
 * changes to them become features of their own. Most tests share SCOPE, and the editing and
 * writing tests also share BASE, so a changed name, week or id there moves expected values in
 * several places.
 */
import { expect, test } from 'vitest'
import { idOf } from '../../common/text'
import { keepBegun } from './begun'
import { changesOf, textBefore, withChanges } from './changes'
import { applyDecisions } from './curate'
import { featureTally, renderBuildPlan } from './document'
import { cleanDecision } from './fields'
import { parsePlan } from './parse'
import { renderPlanJson } from './plan-file'
import { generatePrompt, type Planning, planIteration } from './prompts'
import type { BasePlan, BegunPhase, CuratedPlan, PlanDecision, ScopeFeature } from './records'
import { parseScope } from './scope'

/**
 * Fills the optional fields with null, so a test names only what matters to it. Since toEqual
 * compares whole objects, expected features built here also assert that the remaining fields are
 * null.
 */
const feature = (id: string, name: string, more: Partial<ScopeFeature> = {}): ScopeFeature => ({
  id,
  name,
  description: null,
  priority: null,
  effort: null,
  ...more,
})
/**
 * The last two names have no Latin letters, and their ids are the plain "feature" and "feature-2",
 * so tests can tell whether a feature was matched by its name. Refunds has no effort and the last
 * feature no priority, which covers the gaps in the rendered text.
 */
const SCOPE = [
  feature('member-directory', 'Member Directory', {
    priority: 'Must',
    effort: 'M',
    description: 'Who is in.',
  }),
  feature('refunds', 'Refunds', { priority: 'Could' }),
  feature('feature', '検索', { priority: 'Must' }),
  feature('feature-2', '予約'),
]

/**
 * Goes through JSON text, because parsePlan takes the content of a file and not an object. The
 * result is null when no usable phase is left.
 */
const parsed = (file: unknown, scope = SCOPE) => parsePlan(JSON.stringify(file), scope)
const phasesOf = (phases: unknown[], scope = SCOPE) => parsed({ phases }, scope)?.phases

// ── Reading ──────────────────────────────────────────────────────────────────────────────────────────────────────

test('the scope has the efforts of the features’ own sections before those of the table', () => {
  // The doubled backslashes leave a single one in the text, so the name holds an escaped pipe that
  // must not split the table cell. The two features differ on purpose: one has efforts in its own
  // section, the other only in the table.
  const text = `# PRODUCT.md

| # | Feature | Priority | Phase | Effort | Depends on |
| --- | --- | --- | --- | --- | --- |
| 1 | Ticket \\| sales | Must | 1 | L | — |
| 2 | Refunds | Could | 1 | XL | — |

## Features

### Phase 1

#### Ticket \\| sales

Sells tickets.

- **Priority:** Must
- **Effort:** huge
- **Effort:** small (a day)

#### Refunds

- **Priority:** Could

## Backlog

- **Effort:** S
`
  // Ticket sales gets S: "huge" is no known effort, so the next line counts, and the table's L
  // loses to it. Refunds has no effort in its section and keeps the table's XL; the S under
  // Backlog must not reach it.
  expect(parseScope(text)).toEqual([
    feature('ticket-sales', 'Ticket | sales', {
      priority: 'Must',
      effort: 'S',
      description: 'Sells tickets.',
    }),
    feature('refunds', 'Refunds', { priority: 'Could', effort: 'XL' }),
  ])
})

// In the fourth case no entry leaves a usable name: "Phase 1:" is only a prefix, and a goal alone
// doesn't make a phase. In the last case the JSON itself is fine, but the text behind the code
// block makes the whole answer unusable.
test.each([
  ['no JSON', 'Here is the plan.'],
  ['no object', '[]'],
  ['no list of phases', '{"phases": {"name": "One"}}'],
  ['no phase with a name', '{"phases": [null, "One", {"name": " "}, {"name": "Phase 1:"}, {"goal": "x"}]}'],
  ['words behind the code block', '```json\n{"phases": [{"name": "One"}]}\n```\nThat is all.'],
])('%s is no plan', (_, text) => expect(parsePlan(text, SCOPE)).toBeNull())

test('an agent’s file is taken as far as it can be', () => {
  // Each entry bends one rule: lists given as lines of text, features given by name or as objects,
  // a snake_case key, phase names with a numbered prefix, and numbers given as text or out of
  // range.
  const file = {
    summary: ' Two\nlines ',
    stack: 'Node.js\n\nHTML',
    phases: [
      {
        name: 'Phase 2 — Engagement',
        weeks: '2-3 weeks',
        features: ['refunds', 'Member Directory', 'unknown', 7],
      },
      {
        name: 'fase 3: Pagos',
        weeks: 40,
        exit_criteria: ['a', '', 'b', 'c', 'd'],
        features: ['refunds', '予約'],
      },
      {
        name: 'Rest',
        weeks: 0,
        goal: 'x'.repeat(500),
        features: [{ id: 'f9', name: '検索' }],
        risks: 'one\ntwo',
      },
    ],
    assumptions: [
      'One club.',
      { text: 'One club.' },
      { id: 'Own Host', text: 'We host it.' },
      { id: 'none' },
    ],
    estimates: [
      { stage: 6, hours: '80.3', basis: 'Two people' },
      { stage: 6, hours: 1 },
      { stageNumber: 2, hours: 3000 },
      { stage: 1, hours: 0.2 },
      { stage: 0, hours: 1 },
      { stage: 51, hours: 1 },
      { stage: 3, hours: 0 },
      null,
    ],
  }
  // The code block around the JSON is accepted here because nothing follows it.
  const plan = parsePlan(`\`\`\`json\n${JSON.stringify(file)}\n\`\`\``, SCOPE)
  // Phases are numbered by position, so "Phase 2 — Engagement" becomes number 1. Weeks are kept
  // within 1 to 26: "2-3 weeks" gives 2, 40 gives 26 and 0 gives 1. A feature stays in the first
  // phase that names it, so refunds is missing from the second. Estimates are sorted by stage, the
  // first for a stage wins, and hours go to the nearest half up to 2500: 80.3 gives 80.5.
  expect(plan).toEqual({
    summary: 'Two lines',
    team: null,
    checkpoints: null,
    stack: ['Node.js', 'HTML'],
    phases: [
      {
        number: 1,
        name: 'Engagement',
        goal: null,
        weeks: 2,
        exitCriteria: [],
        risks: [],
        features: ['refunds', 'member-directory'],
      },
      {
        number: 2,
        name: 'Pagos',
        goal: null,
        weeks: 26,
        exitCriteria: ['a', 'b', 'c'],
        risks: [],
        features: ['feature-2'],
      },
      {
        number: 3,
        name: 'Rest',
        goal: 'x'.repeat(400),
        weeks: 1,
        exitCriteria: [],
        risks: ['one', 'two'],
        features: ['feature'],
      },
    ],
    assumptions: [
      { id: 'one-club', text: 'One club.' },
      { id: 'one-club-2', text: 'One club.' },
      { id: 'own-host', text: 'We host it.' },
    ],
    estimates: [
      { stageNumber: 1, hours: 0, basis: null },
      { stageNumber: 2, hours: 2500, basis: null },
      { stageNumber: 6, hours: 80.5, basis: 'Two people' },
    ],
    extra: [],
  })
  // The first phase has an empty name and is dropped before the limit counts. Eight are left, P1
  // to P8, and seven of them are kept, so only P8 falls off the end.
  const nine = Array.from({ length: 9 }, (_, at) => ({ name: at ? `P${at}` : '' }))
  expect(
    phasesOf(nine)
      ?.map(({ name }) => name)
      .join(),
  ).toBe('P1,P2,P3,P4,P5,P6,P7')
})

test('without a list of features the agent’s own are taken, each once', () => {
  // The second entry has the id that "Log in" yields, so the first one's name stays. The empty id
  // falls back to one made from the name, which also makes the later plain "検索" a duplicate. The
  // empty object has nothing to name it and is dropped.
  const own = [
    'Log in',
    { id: 'log-in', name: 'Again' },
    { id: '', name: '検索', effort: 'large' },
    '予約',
    '検索',
    {},
  ]
  const plan = parsed({ phases: [{ name: 'One', features: own }] }, [])
  // The ids of the Japanese names are computed with idOf instead of written out, so the test holds
  // for whatever idOf makes of them, as long as the parser uses the same function.
  const ids = ['log-in', idOf('検索'), idOf('予約')] as const
  expect(plan?.extra).toEqual([
    feature(ids[0], 'Log in'),
    feature(ids[1], '検索', { effort: 'L' }),
    feature(ids[2], '予約'),
  ])
  expect(plan?.phases[0]?.features).toEqual(ids)
})

// ── Editing ──────────────────────────────────────────────────────────────────────────────────────────────────────

test.each<[unknown, PlanDecision | null]>([
  [
    { kind: 'move', featureId: ' refunds ', phase: 1, index: 0 },
    { kind: 'move', featureId: 'refunds', phase: 1, index: 0 },
  ],
  [{ kind: 'move', featureId: 'refunds', phase: '1', index: 0 }, null],
  [{ kind: 'move', featureId: ' ', phase: 1, index: 0 }, null],
  [{ kind: 'move', featureId: 'refunds', phase: 1, index: -1 }, null],
  [{ kind: 'assumption', assumptionId: 'a', confirmed: 'yes' }, null],
  [
    { kind: 'phase', phase: 1, fields: { goal: ' ', other: 1 } },
    { kind: 'phase', phase: 1, fields: { goal: null } },
  ],
  [{ kind: 'phase', phase: 1, fields: { weeks: 0, goal: 'x' } }, null],
  [{ kind: 'phase', phase: 1, fields: { name: ' ' } }, null],
  [{ kind: 'phase', phase: 1, fields: {} }, null],
  [{ kind: 'phase', phase: 1 }, null],
  [{ kind: 'drop' }, null],
  [undefined, null],
])('%j is read as %j', (raw, decision) => expect(cleanDecision(raw)).toEqual(decision))

/**
 * The phases take 2, 1 and 4 weeks, so they start in weeks 1, 3 and 4 and end with week 7. The
 * second is empty, and "gone" is in no scope, as after a feature was removed from the product
 * document. The pipes in the texts are there to check the escaping in table cells.
 */
const BASE: BasePlan = {
  summary: null,
  team: 'Ana | Ben',
  checkpoints: null,
  stack: ['Node.js', 'HTML'],
  phases: [
    {
      number: 1,
      name: 'One',
      goal: 'It runs.',
      weeks: 2,
      exitCriteria: ['a | b', 'c'],
      risks: ['Late'],
      features: ['member-directory', 'refunds'],
    },
    { number: 2, name: 'Two', goal: null, weeks: 1, exitCriteria: [], risks: [], features: [] },
    { number: 3, name: 'Three', goal: null, weeks: 4, exitCriteria: [], risks: [], features: ['gone'] },
  ],
  assumptions: [
    { id: 'a', text: 'One club.' },
    { id: 'b', text: 'We host it.' },
  ],
  estimates: [
    { stageNumber: 6, hours: 160, basis: null },
    { stageNumber: 9, hours: 12.5, basis: 'One | tester' },
  ],
  extra: [],
}
/**
 * The confirmed ids come from outside the decisions. A later decision on the same assumption
 * overrides them, and so does a later one among the decisions.
 */
const curated = (decisions: PlanDecision[] = [], confirmed: string[] = []): CuratedPlan =>
  applyDecisions(BASE, decisions, new Set(confirmed), SCOPE)
/**
 * Without the const assertion, kind would widen to string and the object would no longer fit
 * PlanDecision.
 */
const move = (featureId: string, phase: number, index: number) =>
  ({ kind: 'move', featureId, phase, index }) as const

// The expected text has a bar between phases and a space between features, so an empty phase shows
// as two bars in a row. Index 99 means the end of the phase, and a move to phase 4, which doesn't
// exist, leaves the plan as it was.
test.each<[string, PlanDecision[], string]>([
  ['nothing', [], 'member-directory refunds||gone'],
  ['a move past the end', [move('member-directory', 3, 99)], 'refunds||gone member-directory'],
  ['a move within the phase', [move('refunds', 1, 0)], 'refunds member-directory||gone'],
  ['a feature that stood nowhere', [move('feature', 2, 0)], 'member-directory refunds|feature|gone'],
  ['a move to a phase that isn’t there', [move('refunds', 4, 0)], 'member-directory refunds||gone'],
])('%s changes where features stand', (_, decisions, expected) => {
  const plan = curated(decisions)
  expect(plan.phases.map(({ features }) => features.join(' ')).join('|')).toBe(expected)
  const planned = plan.phases.flatMap(({ features }) => features)
  // The unplanned features must be the rest of SCOPE, in its order. In the first case these are
  // "feature" and "feature-2"; "gone" plays no part, since it isn't in SCOPE.
  expect(plan.unplanned).toEqual(SCOPE.flatMap(({ id }) => (planned.includes(id) ? [] : [id])))
})

test('an edited phase moves those behind it, and the last word on an assumption counts', () => {
  const confirm = (assumptionId: string, confirmed: boolean) =>
    ({ kind: 'assumption', assumptionId, confirmed }) as const
  const longer = { kind: 'phase', phase: 2, fields: { weeks: 3 } } as const
  const plan = curated([confirm('a', true), longer, confirm('a', false)], ['b'])
  // With phase 2 at 3 weeks instead of 1, the starts are 1, 1 + 2 = 3 and 3 + 3 = 6, and the total
  // is 2 + 3 + 4 = 9. Only the phase that a decision names counts as edited, not the one that
  // moved because of it.
  expect(plan.phases.map(({ startWeek, edited }) => [startWeek, edited])).toEqual([
    [1, false],
    [3, true],
    [6, false],
  ])
  expect(plan).toMatchObject({ weeks: 9, assumptions: [{ confirmed: false }, { confirmed: true }] })
})

// ── Writing ──────────────────────────────────────────────────────────────────────────────────────────────────────

const document = {
  projectName: 'Club',
  inputs: ['PRODUCT.md v2', 'DESIGN.md v1'],
  features: SCOPE,
  note: 'Go on.',
  agent: 'Claude Code',
  stages: [{ number: 6, name: 'Implementation' }],
  featuresDoc: 'PRODUCT.md',
}

test('Build-plan.md tells people everything of the plan', () => {
  // Three features are counted, but only two have a priority: "gone" is unknown to the scope, so
  // it adds to the total and to no group. Pipes are escaped in the tables and left alone in the
  // lists. Stage 9 isn't among the given stages, so it is called by its number, and the hours add
  // up to 160 + 12.5 = 172.5.
  expect(renderBuildPlan({ ...document, plan: curated([], ['b']) })).toMatchInlineSnapshot(`
    "# Build-plan.md — Club

    > 3 phases over 7 weeks, from PRODUCT.md v2 and DESIGN.md v1. Generated by Claude Code and curated in Plovin Arbenza.

    ## Plan

    | Item | Value |
    | --- | --- |
    | Duration | 7 weeks |
    | Features | 3 (1 Must · 1 Could) |
    | Team | Ana \\| Ben |
    | Stack | Node.js · HTML |

    | Phase | Weeks | Features | Exit criteria |
    | --- | --- | --- | --- |
    | 1 · One | 1–2 | 2 | a \\| b c |
    | 2 · Two | 3 | 0 | — |
    | 3 · Three | 4–7 | 1 | — |

    ## Phase 1 · One

    _Weeks 1–2 · 2 features_

    It runs.

    ### Features

    1. **Member Directory** (\`member-directory\`) — Must · effort M. Who is in.
    2. **Refunds** (\`refunds\`) — Could

    ### Exit criteria

    - a | b
    - c

    ### Risks

    - Late

    ## Phase 2 · Two

    _Week 3 · 0 features_

    ### Features

    No features in this phase.

    ### Exit criteria

    - —

    ## Phase 3 · Three

    _Weeks 4–7 · 1 feature_

    ### Features

    1. **gone** (\`gone\`)

    ### Exit criteria

    - —

    ## Not planned yet

    In scope in PRODUCT.md but in no phase:

    - 検索 (\`feature\`)
    - 予約 (\`feature-2\`)

    ## Man-hour estimate

    What each stage would take a human team without AI agents. Diviz Uzaduza compares what it actually took against it.

    | Stage | Hours | Basis |
    | --- | --- | --- |
    | 06 · Implementation | 160 | — |
    | 09 · Stage 9 | 12.5 | One \\| tester |
    | **All stages** | **172.5** | |

    ## Assumptions

    - [ ] One club. — **not confirmed**
    - [x] We host it.

    1 assumption is not confirmed: the coding agent checks it with the reviewer before building what depends on it.

    **Approval note:** Go on.
    "
  `)
})

test('a plan without extras has a document without empty sections', () => {
  // The scope is empty as well. Otherwise its features would count as unplanned, and the section
  // for them would appear.
  const plan = applyDecisions({ ...BASE, assumptions: [], estimates: [] }, [], new Set(), [])
  const text = renderBuildPlan({ ...document, plan, inputs: [], note: null })
  expect(text).toContain('> 3 phases over 7 weeks. Generated by')
  expect(text).toMatch(/\n## Assumptions\n\nNone\.\n$/)
  expect(text).not.toMatch(/Man-hour|Not planned|undefined|null/)
  // renderPlanJson leaves out the key only when the list is missing, as an empty array would still
  // be written. So this also checks that applyDecisions turns an empty list of estimates into
  // none.
  expect(renderPlanJson(plan, [])).not.toContain('estimates')
})

test('a tally has the document’s own words for priorities', () => {
  const features = ['Must', 'Später', 'Must', 'Could', null].map((priority, at) =>
    feature(`f${at}`, 'F', { priority }),
  )
  const ids = features.map(({ id }) => id)
  // The feature without a priority is in the total but in no group: 5 = 1 + 2 + 1 and the one
  // without. A priority the code doesn't know keeps its word and stands before Must.
  expect(featureTally(ids, features)).toBe('5 (1 Später · 2 Must · 1 Could)')
  // With no priority to group by, the brackets go too.
  expect(featureTally(['f4'], features)).toBe('1')
})

test('the next stage finds the features’ names in the plan file', () => {
  // No decisions are applied, so that reading the file again at the end can give exactly BASE.
  // Start weeks, feature names and confirmations are written, but the parser must leave them out
  // of its result.
  const file = JSON.parse(renderPlanJson(curated(), SCOPE))
  // JSON.parse keeps the order of such keys, so the joined names check the order in the file and
  // not only that the keys are there.
  expect(Object.keys(file).join()).toBe(
    'summary,team,checkpoints,stack,weeks,phases,assumptions,unplanned,estimates',
  )
  expect(file.phases.map(({ features }: never) => features)).toEqual([
    [
      { id: 'member-directory', name: 'Member Directory', effort: 'M' },
      { id: 'refunds', name: 'Refunds', effort: null },
    ],
    [],
    [{ id: 'gone', name: 'gone', effort: null }],
  ])
  // What the application has written, it reads as the agent's.
  expect(parsePlan(JSON.stringify(file), [...SCOPE, feature('gone', 'Gone')])).toEqual(BASE)
})

// ── Asking ───────────────────────────────────────────────────────────────────────────────────────────────────────

const REFUNDS = { number: 1, name: 'Basics', features: ['Refunds'], isMerged: true }

/**
 * The cases below replace single fields of this one. The premise is longer than the prompt allows,
 * which shows where it is cut, and the product has no heading for shipped features.
 */
const PLANNING: Planning = {
  product: { name: 'PRODUCT.md', version: 2, content: '# Features\n' },
  design: null,
  spec: null,
  features: SCOPE,
  current: null,
  feedback: null,
  files: [],
  begun: [],
  changes: [],
  stages: document.stages,
  premise: 'p'.repeat(5000),
  featuresDoc: 'PRODUCT.md',
  iteration: null,
}
const DESIGN = { name: 'DESIGN.md', version: 1, content: 'Screens' }
const SPEC = { name: 'SPEC.md', version: 3, content: 'Users' }

// Each row has the fields to replace, the texts the prompt must hold and the texts it must not.
// The forbidden ones matter as much: the premise is given in the first row, for example, but may
// show only when a design is the sole input.
test.each<[string, Partial<Planning>, string[], string[]]>([
  [
    'features',
    {},
    ['<product>\n# Features\n</product>', 'every id from <features>', '2 to 5 phases', '- estimates'],
    ['<premise>', 'loop pipeline', 'regeneration'],
  ],
  [
    'a SPEC and a design',
    { product: null, features: [], design: DESIGN, spec: SPEC },
    [
      '<design>',
      '<spec>',
      'take the features from it',
      'the SPEC’s user-facing features',
      '{"id", "name", "effort"}',
      'the SPEC is written in',
    ],
    ['<features>', '<premise>'],
  ],
  [
    'a design alone',
    { product: null, features: [], design: DESIGN, files: ['.vask/design/screens.json'] },
    [
      'builds an existing design',
      `<premise>\n${'p'.repeat(4000)}\n</premise>`,
      'constraints: .vask/design/screens.json.',
      'DESIGN.md is written in',
    ],
    ['<features>'],
  ],
  [
    'a later iteration',
    {
      iteration: 3,
      product: { ...SPEC, name: 'PRODUCT.md', content: '## Shipped in earlier iterations \n' },
    },
    [
      'iteration 3 of a loop',
      '“Shipped in earlier iterations”',
      'listed in <features>. Never',
      '1 to 3 phases',
    ],
    [],
  ],
  [
    'a regeneration',
    { current: curated([{ kind: 'phase', phase: 2, fields: { weeks: 3 } }]), feedback: 'Fewer', stages: [] },
    ['"userEdited": true', '"unplanned"', 'for this run:\nFewer'],
    ['startWeek', '"edited"', '<stages>', '- estimates'],
  ],
  [
    'what has changed of the built phases',
    {
      begun: [{ number: 1, name: 'Basics', features: ['Refunds'] }],
      changes: changesOf({ before: new Map([['Refunds', 'By mail.']]), now: new Map() }, [], [REFUNDS], []),
    },
    [
      '"changes": "Refunds"',
      '"before": "By mail."',
      'and those from <changes>.',
      'the feedback asks to take it out',
    ],
    [],
  ],
])('the agent is asked to plan from %s', (_, more, said, unsaid) => {
  const prompt = generatePrompt({ ...PLANNING, ...more })
  for (const text of said) expect(prompt).toContain(text)
  for (const text of unsaid) expect(prompt).not.toContain(text)
})

// The first iteration gives null although it belongs to a loop, and a linear pipeline gives null
// whatever its iteration says.
test.each([
  [{ iteration: 3, pipelineKind: 'loop' }, 3],
  [{ iteration: 1, pipelineKind: 'loop' }, null],
  [{ iteration: 3, pipelineKind: 'linear' }, null],
] as const)('%o is planned as iteration %s', (project, iteration) =>
  expect(planIteration(project)).toBe(iteration),
)

test('a built feature that a new plan puts into a later phase isn’t built there again', () => {
  const phases = [
    { name: 'Basics', features: ['member-directory'] },
    { name: 'Money', features: ['refunds', 'feature'] },
  ]
  // Built phases name their features by title, while a plan holds ids, so keepBegun needs the
  // scope to match "Refunds" with "refunds".
  const built = { number: 1, name: 'Basics', features: ['Member Directory', 'Refunds'], isMerged: true }
  const kept = keepBegun(parsed({ phases })!, [built], SCOPE)
  // The new plan had moved refunds to Money. It goes back to the phase that built it and is taken
  // out of the later one, which keeps only what is still to be built.
  expect(kept.phases.map(({ name, features }) => [name, features])).toEqual([
    ['Basics', ['member-directory', 'refunds']],
    ['Money', ['feature']],
  ])
})

// The older text is rebuilt backwards from the new one: in the first case "b" is taken out and
// "old" put back between "a" and "c". A diff with no hunks means nothing has changed, while no
// diff at all gives an empty text. When the present text doesn't fit the hunk, as in the last
// case, the result comes from the hunk's own old lines.
test.each([
  ['a\nb\nc\n', '@@ -1,3 +1,3 @@\n a\n-old\n+b\n c\n', 'a\nold\nc\n'],
  ['a\n', '', 'a\n'],
  // The two couldn't be compared.
  ['a\n', null, ''],
  // Replaced as a whole, or changed again meanwhile.
  ['a\n', '@@ -1,3 +1,2 @@\n-x\n-y\n-\n+a\n+\n', 'x\ny\n'],
  ['other\n', '@@ -1,2 +1,2 @@\n a\n-old\n+b\n', 'a\nold'],
])('what %j was before %j', (now, hunks, before) =>
  expect(textBefore(now, hunks === null ? '' : `--- P\n+++ P\n${hunks}`)).toBe(before),
)

test('each change of a built feature is work of its own, until that is built as well', () => {
  const said = (text: string) => new Map([['Refunds', text]])
  const basics = { name: 'Basics', features: ['refunds'] }
  /** The features of its phases, and what it takes for granted. */
  const planned = (
    from: string,
    to: string,
    begun: BegunPhase[],
    known: ScopeFeature[],
    phases: unknown[],
  ) => {
    // The first map has the text from when the features were built, the second the text of now.
    // What is passed as known are the extra features of the plan before, so that a change keeps
    // its id from plan to plan.
    const changes = changesOf({ before: said(from), now: said(to) }, SCOPE, begun, known)
    // The changes have to be in the scope before the plan is parsed, or an id such as
    // "refunds-change" would be unknown and dropped.
    const scope = [...SCOPE, ...changes]
    // The built phases are put back first. Only then can withChanges tell which changes still
    // stand in no phase and need an assumption.
    const plan = withChanges(keepBegun(parsed({ phases }, scope)!, begun, scope, known), changes)
    return { ...plan, of: plan.phases.map(({ features }) => features.join()), changes }
  }
  // The same phase is given twice. The text hasn't changed, so the second mention of refunds is no
  // new work, and the phase that is left empty goes away.
  const none = planned('By mail.', 'By mail.', [REFUNDS], [], [basics, basics])
  expect([none.of, none.assumptions]).toEqual([['refunds'], []])
  // The user, or a new design, may still ask for something else.
  const wanted = planned(
    'By mail.',
    'By mail.',
    [REFUNDS],
    [],
    [basics, { name: 'Blue', features: ['refunds-change'] }],
  )
  expect(wanted.of).toEqual(['refunds', 'refunds-change'])
  // The change stood in the plan before and is now in no phase. The user is told so by an
  // assumption, even though the document's text is the same.
  const forgotten = planned('By mail.', 'By mail.', [REFUNDS], wanted.extra, [basics])
  expect(forgotten.assumptions).toMatchObject([{ text: 'What was changed in Refunds needs no more work.' }])
  // After a redesign, the same unplaced change gets an assumption although no text has changed.
  // The next line has the change in a phase, so nothing needs to be confirmed.
  expect(withChanges(none, none.changes, { isRedesigned: true }).assumptions).toHaveLength(1)
  expect(withChanges(wanted, wanted.changes, { isRedesigned: true }).assumptions).toEqual([])

  // Agents also name the feature itself, once more or only where it is changed.
  for (const phases of [
    [basics, { ...basics, name: 'Cash' }],
    [{ name: 'Basics' }, { ...basics, name: 'Cash' }],
  ]) {
    // Both plans name refunds in a later phase although it is built. Since its text has changed,
    // that mention is read as the change, and the built phase keeps the original.
    const first = planned('By mail.', 'In cash.', [REFUNDS], [], phases)
    expect([first.of, first.assumptions]).toEqual([['refunds', 'refunds-change'], []])
    expect(first.extra).toMatchObject([
      {
        name: 'Refunds (change)',
        priority: 'Could',
        changes: { id: 'refunds', before: 'By mail.', dropped: false },
      },
    ])

    // Changed again before that is built, it is still one change, from what is built.
    const again = planned('In cash.', 'By card.', [REFUNDS], first.extra, [basics])
    // The text went from mail to cash to card, but cash was never built. So "before" must stay "By
    // mail.", which is what the code does at this point.
    expect(again.changes).toMatchObject([{ id: 'refunds-change', changes: { before: 'By mail.' } }])
    expect(again.assumptions.map(({ text }) => text)).toEqual([
      'What was changed in Refunds needs no more work.',
    ])

    // Now the first change is built too, so its id is used up. The next one gets the number 2, and
    // the built Cash phase returns to the plan although the agent's phases leave it out.
    const cash = { number: 2, name: 'Cash', features: ['Refunds (change)'], isMerged: true }
    const card = { name: 'Card', features: ['refunds-change-2'] }
    const second = planned('In cash.', 'By card.', [REFUNDS, cash], first.extra, [basics, card])
    expect(second.of).toEqual(['refunds', 'refunds-change', 'refunds-change-2'])
    expect(second.extra.map(({ name }) => name)).toEqual(['Refunds (change)', 'Refunds (change 2)'])
  }
})
