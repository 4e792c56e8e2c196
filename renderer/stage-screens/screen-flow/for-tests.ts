/** What stage 04 shows of itself from the first look to the approval, for the tests of its screen. */
import type { Flow, ShownScreen, Stage04View } from '../../../main/stages/design/screen-flow/records'
import { APPROVED, ago, artifactOf, runOf, stageOf, unwritten } from '../for-tests'

/**
 * Lowercases the name and turns each run of characters other than letters, digits and underscores
 * into one hyphen, so “Limits for each harbour” becomes `limits-for-each-harbour`. Features,
 * screens and flow steps refer to one another by these ids, so renaming one here means changing
 * the ids written out by hand further down. Two names that differ only in case or punctuation get
 * the same id.
 */
const idOf = (name: string) => name.toLowerCase().replaceAll(/\W+/g, '-')

/**
 * `more` is spread last, so a caller can replace `lastRunId` as well as add the status or the
 * approval.
 */
const stage04 = (more: Partial<Stage04View['stage']> = {}) => stageOf(4, { lastRunId: 'run_2', ...more })

/**
 * Thirteen names, each with an id made from it. `ready` takes its `covered` from the length of
 * this list, but `review` has 12 written out, which is these thirteen less the one with a gap. A
 * feature added here has to be counted there too.
 */
const FEATURES = [
  'Outlook',
  'Level chart',
  'Wake-up call',
  'Gate decision',
  'Handing on',
  'Duty rota',
  'Alert log',
  'Text message fallback',
  'Report',
  'Limits for each harbour',
  'Forecast sources',
  'Test alarm',
  'Sign-in',
].map(name => ({ id: idOf(name), name, description: '', priority: 'must' as const }))

/**
 * Builds a screen that was found in the design, at 1280 × 800, unless `more` says otherwise. The
 * node id is the screen’s id with `f_` in front, so “Duty rota” has the id `duty-rota` and the
 * node `f_duty-rota`; the two must not be mixed up, as thumbnails are looked up by node and flow
 * steps by id.
 */
export const screenOf = (name: string, more: Partial<ShownScreen> = {}): ShownScreen => ({
  id: idOf(name),
  nodeId: `f_${idOf(name)}`,
  name,
  purpose: '',
  features: [],
  found: true,
  width: 1280,
  height: 800,
  ...more,
})

/**
 * Spread into `more`, it replaces both default measures at once, so that no screen ends up with a
 * phone’s width and a desktop’s height.
 */
const PHONE = { width: 390, height: 844 }

/**
 * The features are given as ids here, not as names, so each has to equal what `idOf` makes of an
 * entry in `FEATURES`. The type checker sees only strings and won’t notice a slip. A screen’s own
 * id comes from its name: “Harbour limits” is `harbour-limits`, while the feature that it covers
 * is `limits-for-each-harbour`.
 */
const SCREENS = [
  screenOf('Tonight', { purpose: 'What the water does until morning', features: ['outlook', 'level-chart'] }),
  screenOf('Wake-up call', { purpose: 'Wakes whoever is on duty', features: ['wake-up-call'], ...PHONE }),
  screenOf('Gate decision', {
    purpose: 'Close or keep open, with the reasons',
    features: ['gate-decision', 'handing-on'],
  }),
  screenOf('Duty rota', { purpose: 'Who is called first, and who next', features: ['duty-rota'] }),
  screenOf('Harbour limits', {
    purpose: 'At which level who is woken',
    features: ['limits-for-each-harbour'],
  }),
  screenOf('Alert log', { purpose: 'Every call and what came of it', features: ['alert-log', 'report'] }),
  screenOf('Forecasts', { purpose: 'Two sources, read every hour', features: ['forecast-sources'] }),
  screenOf('Test alarm', { purpose: 'Rings every phone on the list', features: ['test-alarm'], ...PHONE }),
  screenOf('Sign in', { purpose: 'With the code from your phone', features: ['sign-in'] }),
]

/**
 * Takes names, unlike `screenOf`, whose features are ids, and turns both lists into ids itself.
 * The order of the steps is kept, since it is the path.
 */
const flowOf = (name: string, steps: string[], features: string[]): Flow => ({
  id: idOf(name),
  name,
  steps: steps.map(idOf),
  features: features.map(idOf),
})

/**
 * The first list of each flow names screens and the second names features. “Sign in” the screen
 * and “Sign-in” the feature both become `sign-in`, which is no clash, because the two are looked
 * up in different lists. “Test alarm” is a step of two flows.
 */
const FLOWS = [
  flowOf(
    'Woken at night',
    ['Wake-up call', 'Tonight', 'Gate decision', 'Alert log'],
    ['Wake-up call', 'Outlook', 'Gate decision', 'Alert log'],
  ),
  flowOf('Friday’s handover', ['Sign in', 'Duty rota', 'Test alarm'], ['Sign-in', 'Duty rota', 'Test alarm']),
  flowOf('A new harbour', ['Harbour limits', 'Forecasts', 'Test alarm'], ['Forecast sources']),
]

/**
 * The opening `---` follows the backtick directly, because front matter counts only at the very
 * start of a document; a line break before it would make the tokens part of the text. The two
 * colors and the spacing repeat those in the tokens of `view04`, so change them together.
 */
const DESIGN_MD = `---
colors:
  primary: "#10758A"
  accent: "#F7662F"
spacing: 8
---
# Tidewatch

Calm by day, loud by night. Whoever is woken at four sees one number and one button.

## Screens

| Screen | Purpose |
| --- | --- |
| Tonight | What the water does until morning |
| Wake-up call | Wakes whoever is on duty |

## Components

Every button is 44 px high, so that a cold thumb hits it.
`

/**
 * The base of the cases below: a stage with its inputs approved and nothing drawn. The merge is
 * shallow, so whatever is passed for `pen`, `tokens` or `artifacts` replaces the whole object. A
 * case that changes one field of `pen` therefore spreads `notStarted.pen` first.
 */
function view04(more: Partial<Stage04View> = {}): Stage04View {
  // Goes first, so that the fields after it win. The phase isn’t set here: it is the one from
  // `unwritten` unless a case passes its own.
  return {
    ...unwritten(4),
    mode: 'flow',
    source: null,
    sources: [],
    pendingStage: null,
    log: [],
    approves: { what: 'design.pen + DESIGN.md', mark: 'screens-1' },
    product: artifactOf('PRODUCT.md', 1, { stageNumber: 2, approval: 'approved' }),
    featuresDoc: 'PRODUCT.md',
    styleguide: artifactOf('styleguide.md', 1, { stageNumber: 3, approval: 'approved' }),
    features: FEATURES,
    screens: [],
    flows: [],
    gaps: [],
    covered: 0,
    components: [],
    breakpoints: [],
    tokens: {
      colors: [
        { role: 'Text', hex: '#0B2A3A' },
        { role: 'Primary', hex: '#10758A' },
        { role: 'Accent', hex: '#F7662F' },
        { role: 'Surface', hex: '#F2F5F4' },
        { role: 'Success', hex: '#2F9468' },
      ],
      heading: { family: 'Bricolage Grotesque', weight: 700 },
      body: { family: 'Figtree', weight: 400 },
      spacing: 8,
      radius: 10,
    },
    designMd: null,
    artifacts: {},
    unsaved: false,
    pen: { installed: true, running: false, document: null, saved: null },
    thumbsVersion: 1,
    failedTool: null,
    ...more,
  }
}

// ── Before there is anything ─────────────────────────────────────────────────────────────────────────────────────

export const notStarted = view04()
/**
 * Changing the mode changes nothing else, so the features and the product document are emptied by
 * hand.
 */
export const notStartedPage = view04({ mode: 'single_page', features: [], product: null })
export const locked = view04({ phase: 'locked', pendingStage: { number: 3, name: 'Visual identity' } })
/**
 * `nothingToImport` and `penGone` take their `pen` from here, so this has to be defined above
 * them.
 */
export const penMissing = view04({ pen: { ...notStarted.pen, installed: false } })

/**
 * One source that is ready and one that isn’t, with the reason. The order matters, because
 * `nothingToImport` picks them by index.
 */
const SOURCES: Stage04View['sources'] = [
  { toolId: 'pen_dev', name: 'Pen.dev', ready: true, reason: null },
  { toolId: 'figma', name: 'Figma', ready: false, reason: 'Open the file in Figma’s desktop app.' },
]
export const notStartedImport = view04({ mode: 'import', sources: SOURCES, tokens: null, styleguide: null })
/**
 * Figma is already not ready in `SOURCES`, so only the first entry has to be overridden for
 * neither to be usable. `pen` is set as well, so that the view doesn’t call Pen.dev missing in one
 * place and installed in another.
 */
export const nothingToImport = view04({
  mode: 'import',
  tokens: null,
  styleguide: null,
  pen: penMissing.pen,
  sources: [
    { ...SOURCES[0]!, ready: false, reason: 'Pen.dev isn’t installed on this computer.' },
    SOURCES[1]!,
  ],
})

// ── A run ────────────────────────────────────────────────────────────────────────────────────────────────────────

const LOG: [text: string, tone?: Stage04View['log'][number]['tone']][] = [
  ['$ claude -p --tools Read,Write,Edit,Glob,Grep --mcp-config pen_dev  # the whole screen flow', 'command'],
  ['Reading PRODUCT.md and styleguide.md.'],
  ['pen-dev · set_variables 14 colors, 6 sizes'],
  ['The tokens stand. Now the components: tag, card, dial, row, button.'],
  ['pen-dev · batch_design 5 components'],
  ['pen-dev · batch_design “Tonight”'],
  ['pen-dev · get_screenshot “Tonight”'],
  ['The chart’s line is hidden by the card. I move the card to the right.'],
  ['pen-dev · batch_design “Tonight”'],
]
/** One line a minute, the last one a minute ago. */
const log = LOG.map(([text, tone = 'info'], index) => ({ at: ago(9 - index), text, tone }))

/**
 * The work began when the first line of the log was written: with nine lines, `ago(9 - index)`
 * runs from 9 down to 1. A longer log needs both numbers raised.
 */
const workingWith = (more: Partial<NonNullable<Stage04View['working']>> = {}): Stage04View['working'] => ({
  since: ago(9),
  activity: 'pen-dev · batch_design “Gate decision”',
  scope: 'all',
  screenIds: [],
  ...more,
})

/**
 * No screens are passed, so the list stays empty while the log already has lines.
 */
export const drawingFirst = view04({
  stage: stage04({ status: 'running' }),
  run: runOf(1),
  runs: [runOf(1)],
  working: workingWith(),
  log,
  pen: { ...notStarted.pen, running: true },
})

/**
 * The newest comes first, and `endedEarly` relies on that when it slices. The durations are in
 * milliseconds: 21 minutes for run 2 and 41 for run 1.
 */
const runs = [
  runOf(2, { status: 'needs_review', finishedAt: ago(12), durationMs: 1_260_000 }),
  runOf(1, { status: 'done', finishedAt: ago(90), durationMs: 2_460_000 }),
]

/** The screens are drawn, and every feature has one. */
export const ready = view04({
  phase: 'review',
  stage: stage04({ status: 'needs_review' }),
  run: runs[0]!,
  runs,
  log,
  costUsd: 6.4,
  screens: SCREENS,
  flows: FLOWS,
  covered: FEATURES.length,
  designMd: DESIGN_MD,
  components: [
    'Tag',
    'Card',
    'Dial',
    'Row',
    'Button',
    'Field',
    'Chart',
    'Badge',
    'Tabs',
    'Toast',
    'Menu',
    'Map',
    'Pin',
    'Avatar',
  ],
  breakpoints: [
    { name: 'phone', width: 390 },
    { name: 'desk', width: 960 },
  ],
  artifacts: {
    'design.pen': artifactOf('design.pen', 2, { stageNumber: 4 }),
    'DESIGN.md': artifactOf('DESIGN.md', 2, { stageNumber: 4 }),
  },
  pen: {
    installed: true,
    running: true,
    document: '~/Plovin/tidewatch/.vask/design/design.pen',
    saved: true,
  },
})

/** As `ready`, but for one gap: the fallback’s screens don’t show how it ends. */
export const review: Stage04View = {
  ...ready,
  covered: 12,
  gaps: [
    {
      featureId: 'text-message-fallback',
      screenId: 'wake-up-call',
      note: 'No screen shows what happens when nobody answers the call.',
    },
  ],
}

/**
 * Built on `review`, so the gap is still listed while only two of the nine screens are drawn
 * again. `screenIds` must be ids from `SCREENS`. Run 3 is put before the two finished ones to keep
 * the newest first.
 */
export const redrawing: Stage04View = {
  ...review,
  stage: stage04({ status: 'running' }),
  run: runOf(3),
  runs: [runOf(3), ...runs],
  working: workingWith({ scope: 'screens', screenIds: ['tonight', 'duty-rota'] }),
}

/**
 * The features are emptied in the view and in each screen, or the screens would refer to features
 * that the view doesn’t have. `artifacts` is replaced whole and holds DESIGN.md alone, so there is
 * no design.pen in it.
 */
export const imported: Stage04View = {
  ...ready,
  mode: 'import',
  sources: SOURCES.map(each => ({ ...each, ready: true, reason: null })),
  tokens: null,
  source: {
    toolId: 'figma',
    label: 'The file open in Figma',
    nodeId: '12:34',
    link: 'https://www.figma.com/design/abc/Tidewatch?node-id=12-34',
  },
  features: [],
  covered: 0,
  styleguide: null,
  product: null,
  gaps: [{ featureId: 'empty-rota', screenId: 'duty-rota', note: 'The rota has no empty state.' }],
  screens: SCREENS.map(each => ({ ...each, features: [] })),
  artifacts: { 'DESIGN.md': ready.artifacts['DESIGN.md']! },
}

/** A run that has ended early, and those before it. */
const endedEarly = (status: 'failed' | 'canceled', number = 1) => {
  const run = runOf(number, { status, finishedAt: ago(2), durationMs: 420_000 })
  // Keeps the runs older than `number`. For 3 the slice starts at 0 and gives 3, 2, 1; for 2 it
  // starts at 1 and gives 2, 1; for 1 it starts at 2 and leaves run 1 alone. Numbers above 3 would
  // make the start negative and count from the end, so they don’t fit here.
  return { run, runs: [run, ...runs.slice(3 - number)] }
}

export const failed = view04({
  ...endedEarly('failed'),
  stage: stage04({ status: 'failed' }),
  log,
  failure: 'crash',
  error: 'Pen.dev was closed while Claude Code was drawing. What wasn’t saved is drawn again.',
})
/**
 * Unlike `failed`, it passes no stage status: the run alone is marked as canceled.
 */
export const stopped = view04({ ...endedEarly('canceled'), log, failure: 'canceled', error: 'Stopped.' })

/** A run was to begin, and Pen.dev wasn’t there. */
export const penGone = view04({
  ...endedEarly('canceled'),
  pen: penMissing.pen,
  failedTool: 'pen_dev',
  error: 'Pen.dev isn’t installed on this computer. Set it up in Integrations.',
})

/** The screens from before are still up for approval. */
export const reworkFailed: Stage04View = {
  ...ready,
  ...endedEarly('failed', 3),
  failure: 'timeout',
  error: 'Claude Code didn’t finish within an hour.',
}

/** A colleague has pushed another design. */
export const overtaken: Stage04View = {
  ...ready,
  ...endedEarly('failed', 3),
  stage: stage04({ status: 'failed' }),
  failure: 'error',
  error: 'Ben has changed design.pen.',
  way: { open: 'design' },
}

/** A colleague’s computer is drawing them anew. */
export const elsewhere: Stage04View = {
  ...ready,
  run: runOf(3),
  runs: [runOf(3), ...runs],
  stage: stage04({ status: 'running' }),
  elsewhere: { number: 2, device: 'Desk', memberId: 'mbr_rui12345', quietMs: 0 },
}

/**
 * Each artifact is spread from `ready`, so it keeps its version and only the approval differs.
 */
export const approved: Stage04View = {
  ...ready,
  phase: 'approved',
  stage: stage04(APPROVED),
  artifacts: {
    'design.pen': { ...ready.artifacts['design.pen']!, approval: 'approved' },
    'DESIGN.md': { ...ready.artifacts['DESIGN.md']!, approval: 'approved' },
  },
}
/** The stage’s gate has let it pass without a person. */
export const approvedByGate: Stage04View = {
  ...approved,
  stage: stage04({ ...APPROVED, gateMode: 'auto', gate: { ...APPROVED.gate, approvedBy: null } }),
}
/** An earlier document has changed since the approval. */
export const stale: Stage04View = { ...approved, stage: stage04({ ...APPROVED, stale: true }) }

/** An earlier stage was opened again. */
export const reopened: Stage04View = {
  ...ready,
  phase: 'locked',
  stage: stage04(),
  pendingStage: { number: 2, name: 'Features' },
}

// ── Other amounts ────────────────────────────────────────────────────────────────────────────────────────────────

const LONG_NAME = 'Everything that the harbour master has to see before the gates can be closed for the night'

/** That many screens. Every third one is a phone’s, the second has a long name, and the last isn’t in the design any more. */
export const withScreens = (count: number): Stage04View => ({
  ...ready,
  screens: Array.from({ length: count }, (_, index) =>
    screenOf(index === 1 ? LONG_NAME : `Screen ${index + 1}`, {
      purpose: index === 1 ? LONG_NAME : 'What it is for',
      features: ['outlook', 'report', 'duty-rota'],
      ...(index % 3 === 2 && PHONE),
      found: index === 0 || index < count - 1,
    }),
  ),
  flows: [
    {
      id: 'all',
      name: LONG_NAME,
      features: [],
      steps: ['screen-1', idOf(LONG_NAME), 'gone', 'screen-3', 'screen-4', 'screen-5'].slice(0, count + 2),
    },
  ],
})
