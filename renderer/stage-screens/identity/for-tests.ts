/** What stage 03 shows of itself from the first look to the approval, for the tests of its screen. */
import type {
  BrandKit,
  DesignTokens,
  PickedLogo,
  ShownDirection,
  Stage03View,
  Stage03Working,
} from '../../../main/stages/design/identity/records'
import type { StoryLine } from '../../../main/stages/design/records'
import { APPROVED, ago, artifactOf, runOf, stageOf, unwritten } from '../for-tests'

/**
 * Each fixture gets `run_1` as its last run unless `more` says otherwise, since `more` is spread
 * last.
 */
const stage03 = (more: Partial<Stage03View['stage']> = {}) => stageOf(3, { lastRunId: 'run_1', ...more })

/**
 * Builds a complete view from the few fields that a fixture cares about. `more` is spread last, so
 * a field given there replaces the default whole; nested objects such as `stage` or `brief` aren't
 * merged. `runs` and `deliverables` are derived from `more` here and nowhere else: a fixture that
 * spreads a finished view instead keeps the ones which that view had.
 */
function view03(more: Partial<Stage03View> = {}): Stage03View {
  const directions = more.directions ?? []
  // With nothing selected no id matches, so the first direction supplies the files. Without
  // directions this is undefined, and `deliverables` stays empty.
  const shownDirection = directions.find(({ id }) => id === more.selected) ?? directions[0]
  return {
    ...unwritten(3),
    mode: 'standard',
    runs: more.run ? [more.run] : [],
    pendingStage: null,
    log: [],
    approves: { what: 'The visual identity', mark: 'identity-1' },
    preferredEngine: 'chatgpt',
    engine: 'chatgpt',
    engineRun: null,
    engineNote: null,
    spec: artifactOf('SPEC.md', 2, { approval: 'approved' }),
    product: artifactOf('PRODUCT.md', 1, { approval: 'approved', stageNumber: 2 }),
    featuresDoc: 'PRODUCT.md',
    brief: { brandName: 'Tidewatch', category: '', audience: '', tone: [], constraints: [] },
    kit: null,
    samples: null,
    directions,
    selected: null,
    artifacts: {},
    unsaved: false,
    deliverables: shownDirection ? filesOf(shownDirection) : [],
    noImages: false,
    ...more,
  }
}

// ── Logos ────────────────────────────────────────────────────────────────────────────────────────────────────────

const svgOf = (shapes: string, size = '200 200') =>
  `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${size}">${shapes}</svg>`

const drawStaff: Drawing = (mainColor, accentColor) =>
  svgOf(
    `<path fill="${mainColor}" d="M6 66C36 6 84 14 112 40S152 62 164 36l30 12C172 100 120 104 92 78S48 50 34 80zM82 118h34v24H82zM82 152h34v28H82z"/><path fill="${accentColor}" d="M82 84c12 10 22 13 34 13v13H82z"/>`,
  )
/**
 * The third color is optional, so this still fits `Drawing`. Left out, the lower lid takes the
 * main color.
 */
const drawEye = (mainColor: string, accentColor: string, lowerLidColor = mainColor) =>
  svgOf(
    `<path fill="${mainColor}" d="M10 92a90 90 0 0 1 180 0C140 40 60 40 10 92z"/><path fill="${lowerLidColor}" d="M10 108a90 90 0 0 0 180 0c-50 52-130 52-180 0z"/><circle cx="100" cy="100" r="30" fill="${accentColor}"/>`,
  )
const drawCone: Drawing = (mainColor, accentColor) =>
  svgOf(
    `<path fill="${mainColor}" d="M100 14l52 94c-24-14-32-10-52 2s-32 14-54 0z"/><path fill="${accentColor}" d="M42 124c24 12 36 10 58-2s34-14 62 4l22 46q4 10-8 10H24q-12 0-8-10z"/>`,
  )

/**
 * Does double duty: it is the text color of the default palette, and the color that `directionOf`
 * hands to a drawing for the mono logo.
 */
const INK = '#0B2B3C'

/**
 * Builds new tokens at each call. A `colors` in `more` replaces the whole palette, so whoever
 * wants to change one color has to map over the default one, as `tokensOnSurface` does.
 */
const tokensWith = (more: Partial<DesignTokens> = {}): DesignTokens => ({
  colors: [
    { name: 'Deep', role: 'Text', hex: INK },
    { name: 'Tide', role: 'Primary', hex: '#0F7287' },
    { name: 'Lamp', role: 'Accent', hex: '#F2612E' },
    { name: 'Fog', role: 'Surface', hex: '#F1F5F4' },
    { name: 'Calm', role: 'Success', hex: '#2F8F6B' },
  ],
  headingFont: 'Bricolage Grotesque',
  headingWeight: 700,
  bodyFont: 'Figtree',
  bodyWeight: 400,
  spacing: 8,
  radius: 10,
  ...more,
})

/** Draws a logo in two colors, as SVG. */
type Drawing = (mainColor: string, accentColor: string) => string

/**
 * Calls `draw` three times: with the given pair for the color logo, with `INK` twice for mono and
 * with white twice for inverse. A drawing therefore has to take its colors from its arguments.
 * What `more` holds wins over all of it, as with `imageBy: 'upload'` for a logo of the user’s own.
 */
export const directionOf = (
  id: ShownDirection['id'],
  name: string,
  draw: Drawing,
  [mainColor, accentColor]: [string, string],
  more: Partial<ShownDirection> = {},
): ShownDirection => ({
  id,
  name,
  summary: '',
  rationale: null,
  tokens: tokensWith(),
  edited: false,
  ink: INK,
  svg: { color: draw(mainColor, accentColor), mono: draw(INK, INK), inverse: draw('#FFFFFF', '#FFFFFF') },
  imageBy: 'chatgpt',
  ...more,
})

/**
 * Finds the color by its exact role. With `#F5F1E8`, Fog changes from `#F1F5F4` to that, and the
 * other four colors stay as they are.
 */
const tokensOnSurface = (hex: string): DesignTokens =>
  tokensWith({
    colors: tokensWith().colors.map(color => (color.role === 'Surface' ? { ...color, hex } : color)),
  })

/**
 * The order counts: A comes first, so its files are the deliverables while nothing is selected.
 * The three differ on purpose in what is optional: only A has a rationale, and B keeps the default
 * surface.
 */
const DIRECTIONS = [
  directionOf('A', 'Tide staff', drawStaff, ['#1B2A52', '#F0A01E'], {
    summary: 'The quay’s gauge, as a T',
    tokens: tokensOnSurface('#F5F1E8'),
    rationale: 'Everybody at the quay reads the staff before they read a forecast.',
  }),
  directionOf(
    'B',
    'Night watch',
    (mainColor, accentColor) => drawEye(mainColor, accentColor, mainColor === INK ? '#0F7287' : mainColor),
    [INK, '#F2612E'],
    {
      summary: 'An eye on sky and sea',
    },
  ),
  directionOf('C', 'Storm cone', drawCone, ['#D6343F', '#25323A'], {
    summary: 'The gale signal, half under water',
    tokens: tokensOnSurface('#F4F4EF'),
  }),
]

/**
 * The sizes are fixed numbers and aren’t measured from the content, so they stay the same
 * whichever direction is shown. The styleguide is the same text for every direction, too.
 */
const filesOf = ({ svg }: ShownDirection): Stage03View['deliverables'] => [
  { fileName: 'logo.svg', content: svg.color, bytes: 1434 },
  { fileName: 'logo-mono.svg', content: svg.mono, bytes: 1434 },
  { fileName: 'logo-inverse.svg', content: svg.inverse, bytes: 1434 },
  { fileName: 'styleguide.md', content: STYLEGUIDE, bytes: 2867 },
]

/**
 * `filesOf` reads this constant when it is called, so it has to stand above the first view that
 * has directions; otherwise loading the module throws. Its fonts and hex values repeat the
 * defaults of `tokensWith` by hand and have to be changed along with them.
 */
const STYLEGUIDE = `# Tidewatch styleguide

## Color

| Name | Role | Hex |
| --- | --- | --- |
| Deep | Text | #0B2B3C |
| Tide | Primary | #0F7287 |

## Typography

Headings are set in Bricolage Grotesque 700, everything else in Figtree 400.
`

// ── Before there is anything ─────────────────────────────────────────────────────────────────────────────────────

export const notStarted = view03()
/**
 * The gate shows no card at all in this phase; `pendingStage` names the stage that is still to be
 * finished.
 */
export const locked = view03({ phase: 'locked', pendingStage: { number: 2, name: 'Features' } })
/**
 * Only the mode is set. The kit is still null, so its draft starts from `kitDraftOf(null)`.
 */
export const notStartedWithBrand = view03({ mode: 'brand_kit' })

/**
 * Every field is filled, whereas the default brief of `view03` has only a brand name. Several
 * views share this object, so a test that needs another brief should spread it, as `longNames`
 * does, and not change it.
 */
export const BRIEF: Stage03View['brief'] = {
  brandName: 'Tidewatch',
  category: 'Storm and tide warnings for small harbours',
  audience: 'Volunteers on duty, woken at four in the morning',
  tone: ['Calm', 'Plain', 'Awake'],
  constraints: ['Readable on a phone in the dark', 'No anchors, no lighthouses', 'Works at 24 px'],
}

/**
 * A larger number is an earlier line. A log has to be listed with falling numbers, such as 14, 13,
 * 12, 11, to run forward in time.
 */
const lineFrom = (minutesAgo: number, text: string, tone: StoryLine['tone'] = 'info'): StoryLine => ({
  at: ago(minutesAgo),
  text,
  tone,
})
/**
 * Ends in the middle of the work, at mark B, which is also the default activity of `workingWith`.
 * `withDirections` copies these lines and adds the closing one at 9 minutes, so this array itself
 * stays unfinished.
 */
const LOG = [
  lineFrom(14, '$ codex exec --sandbox workspace-write < .vask/identity/brief.md', 'command'),
  lineFrom(13, 'Reading SPEC.md…'),
  lineFrom(12, 'Vectorizing mark A…'),
  lineFrom(11, 'Vectorizing mark B…'),
]

/**
 * The defaults describe a first run that draws everything. A rework has to set `regenerating`
 * itself, and `scope` and `direction` as well when it concerns a single mark.
 */
const workingWith = (more: Partial<Stage03Working> = {}): Stage03Working => ({
  since: ago(2),
  activity: 'Vectorizing mark B…',
  regenerating: false,
  scope: 'all',
  feedback: null,
  direction: null,
  task: 'directions',
  ...more,
})

/**
 * What the running and the failed first run have in common. `engineRun` equals the number of the
 * run, so `identityEngines` names the view’s own engine as the one at work. `satisfies` checks the
 * fields but keeps them known as present for the spreads below.
 */
const inFirstRun = {
  stage: stage03({ status: 'running' }),
  run: runOf(1),
  engineRun: 1,
  log: LOG,
  brief: BRIEF,
} satisfies Partial<Stage03View>

/**
 * `working` is added here and not in the shared part, because `failed` is built from the same part
 * and has nobody at work.
 */
export const designing = view03({ ...inFirstRun, working: workingWith() })

/**
 * Has a name of its own because `stopped` takes the same run and changes only its status.
 */
const failedRun = runOf(1, { status: 'failed', finishedAt: ago(4) })
export const failed = view03({
  ...inFirstRun,
  stage: stage03({ status: 'failed' }),
  run: failedRun,
  failure: 'error',
  error: 'Mark B has no clear shape: draw it again.',
})
/**
 * A canceled run leaves the stage without the failed status, so `stage` is set back to the
 * default. The title then comes from the failure’s kind: “Stopped”, and not “Run #1 failed”.
 */
export const stopped: Stage03View = {
  ...failed,
  stage: stage03(),
  error: 'Stopped.',
  failure: 'canceled',
  run: { ...failedRun, status: 'canceled' },
}

/** Claude Code alone, and a server without an image model. */
export const withoutImages = view03({
  stage: stageOf(3, { tools: ['claude_code', 'plovin_platform'] }),
  preferredEngine: 'claude_code',
  engine: 'claude_code',
  noImages: true,
  error: 'The Plovin Platform has no model here that draws pictures, and the logos need one.',
})

// ── Review ───────────────────────────────────────────────────────────────────────────────────────────────────────

const withDirections = {
  brief: BRIEF,
  phase: 'review',
  stage: stage03({ status: 'needs_review' }),
  engineRun: 1,
  costUsd: 1.12,
  run: runOf(1, { status: 'needs_review', finishedAt: ago(9) }),
  log: [...LOG, lineFrom(9, '✓ done in 5m 12s', 'success')],
  directions: DIRECTIONS,
  model: 'ChatGPT · gpt-codex[high]',
  samples: { heading: 'High water at 04:10', body: 'Close the gate by half past two. Ines is on duty.' },
  artifacts: { 'styleguide.md': artifactOf('styleguide.md', 1, { stageNumber: 3, updatedAt: ago(9) }) },
} satisfies Partial<Stage03View>

/** The directions are there, and none is picked yet. */
export const review = view03(withDirections)
/**
 * Goes through `view03` again instead of spreading `review`, so that the deliverables are worked
 * out for B. Those of `review` are A’s.
 */
export const picked = view03({ ...withDirections, selected: 'B' })

/**
 * The new run is number 2 while `engineRun` is still 1, from `picked`: run 2 hasn’t got as far as
 * its inputs. `identityEngines` therefore answers with the engine that is expected next. The phase
 * and the old directions stay, since a rework leaves them on the screen.
 */
export const redrawingOne: Stage03View = {
  ...picked,
  stage: stage03({ status: 'running' }),
  run: runOf(2),
  working: workingWith({
    regenerating: true,
    scope: 'selected',
    direction: 'B',
    feedback: 'Make the eye calmer.',
  }),
}
/**
 * `working` is replaced whole, so scope, direction and feedback fall back to “all”, null and null
 * rather than staying with B.
 */
export const redrawingAll: Stage03View = {
  ...redrawingOne,
  working: workingWith({ regenerating: true, activity: 'Reading the brief…' }),
}
/** A rework has failed, and what was there before is still up for approval. */
export const reworkFailed: Stage03View = {
  ...picked,
  run: runOf(2, { status: 'failed', finishedAt: ago(1) }),
  failure: 'timeout',
  error: 'ChatGPT didn’t finish within 60 minutes.',
}

/**
 * `engineRun` is 1 from `picked` and matches the finished run. The selection has to be kept, since
 * the gate’s text names the approved direction from it.
 */
export const approved: Stage03View = {
  ...picked,
  phase: 'approved',
  stage: stage03(APPROVED),
  run: runOf(1, { status: 'done', finishedAt: ago(30) }),
  artifacts: {
    'styleguide.md': artifactOf('styleguide.md', 2, { stageNumber: 3, approval: 'approved' }),
  },
}
/** An earlier document has changed since the approval. */
export const stale: Stage03View = { ...approved, stage: stage03({ ...APPROVED, stale: true }) }

/** A colleague’s computer is drawing them anew. */
export const elsewhere: Stage03View = {
  ...picked,
  stage: stage03({ status: 'running' }),
  run: runOf(2),
  elsewhere: { number: 2, device: 'Desk', memberId: 'mbr_rui12345', quietMs: 0 },
}

// ── A brand of the user’s own ────────────────────────────────────────────────────────────────────────────────────

export const pickedLogo = (fileName: string, svg: string, colors: string[]): PickedLogo => ({
  fileName,
  svg,
  colors,
  from: 'svg',
})
/**
 * The colors are listed by hand, as `pickedLogo` doesn’t read them from the SVG. They have to
 * match the two that are handed to the drawing.
 */
export const OWN_LOGO = pickedLogo('tidewatch-logo-final-v3.svg', drawCone('#D6343F', '#25323A'), [
  '#D6343F',
  '#25323A',
])
/**
 * Stands in the kit as the logo for dark grounds. Both parts are white, so one color is listed.
 */
const WHITE_LOGO = pickedLogo('white.svg', drawCone('#FFFFFF', '#FFFFFF'), ['#FFFFFF'])

/**
 * Deliberately incomplete: no body font, no color names, one color without a role and one with a
 * role in the user’s own words. The line break in the notes is there to be kept.
 */
export const KIT: BrandKit = {
  logo: OWN_LOGO,
  logoDark: WHITE_LOGO,
  colors: [
    { name: '', role: 'Primary', hex: '#D6343F' },
    { name: '', role: '', hex: '#25323A' },
    { name: '', role: 'Harbour signs', hex: '#F4F4EF' },
  ],
  headingFont: { family: 'Bricolage Grotesque', weight: 700 },
  bodyFont: null,
  notes: 'The cone never stands on a photograph.\nNo slogans.',
}
/**
 * `imageBy: 'upload'` makes the gate say “with your logo” instead of naming Direction A, and the
 * kit’s logo shortens the button to “Regenerate”. The direction is drawn with the function and
 * colors of `OWN_LOGO`, so both show the same mark.
 */
export const ownLogo = view03({
  ...withDirections,
  mode: 'brand_kit',
  kit: KIT,
  selected: 'A',
  directions: [
    directionOf('A', 'Tidewatch', drawCone, ['#D6343F', '#25323A'], {
      imageBy: 'upload',
      summary: 'Your logo, with the kit completed',
      tokens: tokensOnSurface('#F4F4EF'),
    }),
  ],
})

// ── What is hard to show ─────────────────────────────────────────────────────────────────────────────────────────

const LONG_NAME = 'Seenotwarndienst der vereinigten Nordseeinselhäfen und ihrer Ehrenamtlichen'

/**
 * Stretches each text that the user or an agent can write. The palette is the five default colors
 * and the first three again, which makes eight, so three names occur twice: a list of them can’t
 * use the name alone as its key.
 */
export const longNames = view03({
  ...withDirections,
  selected: 'B',
  projectName: LONG_NAME,
  brief: { ...BRIEF, brandName: LONG_NAME, tone: [LONG_NAME, ...BRIEF.tone] },
  directions: DIRECTIONS.map(direction => ({
    ...direction,
    name: LONG_NAME,
    summary: `${direction.summary}, and ${LONG_NAME}`,
    edited: true,
    tokens: tokensWith({
      headingFont: 'Atkinson Hyperlegible Next Condensed',
      bodyFont: 'Atkinson Hyperlegible Next',
      colors: [...tokensWith().colors, ...tokensWith().colors.slice(0, 3)].map(color => ({
        ...color,
        name: `${color.name} of the North Sea`,
      })),
    }),
  })),
  samples: { heading: LONG_NAME, body: `${LONG_NAME}. ${LONG_NAME}.` },
})

/** A white mark, a tiny one, and a very wide one. */
export const oddMarks = view03({
  ...withDirections,
  directions: [
    directionOf('A', 'White', drawCone, ['#FFFFFF', '#FDFDFD'], { summary: 'Nothing but white' }),
    directionOf('B', 'Tiny', mainColor => svgOf(`<circle cx="100" cy="100" r="6" fill="${mainColor}"/>`), [
      INK,
      INK,
    ]),
    directionOf(
      'C',
      'Wide',
      (mainColor, accentColor) =>
        svgOf(
          `<path fill="${mainColor}" d="M0 0h900v40H0z"/><path fill="${accentColor}" d="M920 0h80v40h-80z"/>`,
          '1000 40',
        ),
      ['#1B2A52', '#F0A01E'],
    ),
  ],
})
