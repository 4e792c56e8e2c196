/*
 * Checks the rules behind the identity screen without rendering it: what a brand kit leads to, how
 * typed colors and sizes are read, and which words the gate, the failures and the colors get. The
 * functions are called directly with small literals or with the ready views of the fixtures, which
 * tests vary by spreading and never change. Many expectations are whole sentences, so a change of
 * wording in the screen’s code has to be made here as well.
 */
import { expect, test } from 'vitest'
import type { BrandKit } from '../../../main/stages/design/identity/records'
import { runOf, stageOf } from '../for-tests'
import { surfaceOf } from './brand/grounds'
import { draftTask, kitChanged, kitDraftOf, kitInputOf, kitOutcome } from './brand/kit'
import { normalizeHex, pixelsOf, withNewHex } from './dialogs/tokens'
import { identityEngines } from './engines'
import { approved, failed, KIT, OWN_LOGO, ownLogo, picked, review, stale, stopped } from './for-tests'
import { gateOf } from './gate'
import { failureTitle } from './output/generation-error'
import { colorLabel } from './output/styleguide'

/**
 * The draft of a project without a kit. The rows below are spread over it, so each one names only
 * what the user has given.
 */
const EMPTY = kitDraftOf(null)
const color = (hex: string, role = '') => ({ name: '', role, hex })
const fonts = { headingFont: KIT.headingFont, bodyFont: { family: 'Figtree', weight: 400 } }
/**
 * A logo as the form holds it right after picking. The token marks it as new; one that the stage
 * already has carries none.
 */
const logo = { token: 'pick-1', logo: OWN_LOGO }

// Each row expects the task and the sentence together, so the two can’t drift apart. Black and
// white alone don’t count as having colors: with a logo and both fonts the task is still
// “complete”, and adding `0f7287` makes it “as_is”.
test.each([
  ['nothing', {}, 'directions', 'Nothing here yet: ChatGPT designs the whole identity.'],
  [
    'notes alone',
    { notes: 'No slogans.' },
    'directions',
    'No logo: ChatGPT designs three logo directions and fills in the colors and fonts around what you gave.',
  ],
  [
    'all but a logo',
    { ...fonts, colors: [color('#0F7287'), color('#0B0B0B'), color('#FFFFFF')] },
    'directions',
    'No logo: ChatGPT designs three logo directions around what you gave.',
  ],
  [
    'a logo without a color of its own',
    { ...fonts, logo, colors: [color('#0B0B0B'), color('#FFFFFF')] },
    'complete',
    'ChatGPT fills in the colors; what you gave stays as it is.',
  ],
  [
    'a logo alone',
    { logo },
    'complete',
    'ChatGPT fills in the colors and fonts; what you gave stays as it is.',
  ],
  [
    'everything',
    { ...fonts, logo, colors: [color('0f7287'), color('#0B0B0B'), color('#FFFFFF')] },
    'as_is',
    'Complete: Plovin uses your kit as it is, nothing is generated.',
  ],
])('the form says what a run makes of %s', (_, kit, task, outcome) => {
  const draft = { ...EMPTY, ...kit }
  expect([draftTask(draft), kitOutcome(draft, 'ChatGPT')]).toEqual([task, outcome])
})

test('a run gets the colors that can be read, and the logos by what the main process knows of them', () => {
  // Only the first comes out, as `#0F7287`. The short `#abc` and the empty one are left out.
  const colors = [color('0f7287', 'Primary'), color('#abc'), color('')]
  // A family name of nothing but spaces counts as no font, so the run gets null.
  const kept: BrandKit = { ...KIT, colors, bodyFont: { family: '  ', weight: 400 } }
  // Only the dark logo is new, so it goes by its token, while the other is merely marked as kept.
  const draft = { ...kitDraftOf(kept), logoDark: logo }
  expect(kitInputOf(draft)).toEqual({
    logo: { keep: true },
    logoDark: { token: 'pick-1' },
    headingFont: KIT.headingFont,
    bodyFont: null,
    colors: [color('#0F7287', 'Primary')],
    notes: KIT.notes,
  })
  // The new logo makes the first draft a changed one. An untouched draft is unchanged even though
  // its kit holds colors that can’t be read.
  expect([kitChanged(draft, kept), kitChanged(kitDraftOf(kept), kept)]).toEqual([true, false])
})

// Three digits are doubled and spaces trimmed, but nothing is rejected: five digits stay as they
// are, and a word just gets its # and capitals.
test.each([
  ['abc', '#AABBCC'],
  [' 0f7287 ', '#0F7287'],
  ['#12345', '#12345'],
  ['navy', '#NAVY'],
])('the color “%s” becomes %s', (typed, hex) => expect(normalizeHex(typed)).toBe(hex))

// A name that only repeats the hex value, in whatever case, follows the new value. A real name
// stays.
test.each([
  ['#aabbcc', '#12'],
  ['Sea', 'Sea'],
])('a color called “%s” is “%s” when it changes', (name, next) => {
  const color = { name, role: '', hex: '#AABBCC' }
  expect({ ...color, ...withNewHex(color, '#12') }).toEqual({ name: next, role: '', hex: '#12' })
})

// The second argument is the upper limit, so 40 becomes 32. Empty and negative input give 0, and
// fractions are rounded.
test.each([
  ['40', 32],
  ['', 0],
  ['7.6', 8],
  ['-3', 0],
])('“%s” pixels are %d', (typed, pixels) => expect(pixelsOf(typed, 32)).toBe(pixels))

test('a logo in full color stands on the palette’s ground only when that is light', () => {
  // The primary color stands first in the palette, so a result of white also shows that it isn’t
  // taken for the ground.
  const on = (hex: string, role: string) =>
    surfaceOf({ colors: [color('#0F7287', 'Primary'), color(hex, role)] })
  // A light page background is used, a dark surface gives way to white, and a light accent is no
  // ground at all.
  expect([on('#F1F5F4', 'Page background'), on('#101010', 'Surface'), on('#F1F5F4', 'Accent')]).toEqual([
    '#F1F5F4',
    '#FFFFFF',
    '#FFFFFF',
  ])
})

test('a color is called by its name and role, and by itself without them', () => {
  const label = (name: string, role: string) => colorLabel({ name, role, hex: '#AABBCC' })
  // In the second case the name is only the hex value again, so it counts as missing and the value
  // itself is shown.
  expect([label('Fog', 'Surface'), label('#aabbcc', ''), label('', 'Text')]).toEqual([
    'Fog · Surface',
    '#AABBCC',
    'Text',
  ])
})

test('who has worked is told by the run, whoever will', () => {
  expect(identityEngines(picked, 'claude_code')).toEqual({ next: 'claude_code', current: 'chatgpt' })
  // The view’s run is number 1, so 7 doesn’t match and the next engine is named.
  expect(identityEngines({ ...picked, engineRun: 7 }, 'claude_code').current).toBe('claude_code')
})

const flow = { number: 4, name: 'Screen flow', tools: ['pen_dev'] }
const context = { next: flow, canApprove: true, approver: 'Ines Moreau', lacks: [] }
// Only a part of each description is compared, the part that depends on the selection, the next
// stage or staleness.
test.each([
  [review, context, 'tokens for the screen flow in Pen.dev. Pick a logo direction to approve.'],
  [picked, { ...context, next: null }, 'tokens for the stages that follow.'],
  [approved, context, 'with Direction B · Night watch. Stage 04 — Screen flow is unlocked.'],
  [
    { ...approved, directions: ownLogo.directions, selected: 'A' as const },
    context,
    ' with your logo. Stage 04',
  ],
  [stale, context, 'Regenerate direction to bring the identity up to date.'],
])('the gate tells what it waits for and what comes of it (%#)', (state, at, text) =>
  expect(gateOf(state, at)?.description).toContain(text),
)

test('a run that was cut off isn’t said to have failed', () => {
  const run = runOf(3, { status: 'failed', error: { code: 'interrupted', message: 'Plovin closed.' } })
  // The phase has to be set back, since in “review” the gate wouldn’t look at the failed status.
  const state = { ...review, phase: 'not_started', stage: stageOf(3, { status: 'failed' }) } as const
  expect(gateOf({ ...state, run }, context)?.title).toBe('Stage 03 interrupted')
  // Without a run there is no error code to tell an interruption by, so the title falls back to
  // “failed”.
  expect(gateOf({ ...state, run: null }, context)?.title).toBe('Stage 03 failed')
})

test('a failure is called by its kind, and by its run when it has no other name', () => {
  // `stopped` has a run with a number, too, but its kind of failure comes first. The number is
  // used for a plain error.
  expect([failed, stopped, { ...failed, run: null }].map(failureTitle)).toEqual([
    'Run #1 failed',
    'Stopped',
    'The generation failed',
  ])
})
