/*
 * Checks the functions behind the screen-flow stage without rendering anything: how front matter
 * is split off, which screens a run draws anew, what an import starts with and sends, and what the
 * gate says. The views come from shared fixtures; a test that needs another state spreads one into
 * a copy, so the tests don’t influence each other. Expected numbers and ids belong to those
 * fixtures and have to change along with them.
 */
import { expect, test } from 'vitest'
import type { Stage04View } from '../../../main/stages/design/screen-flow/records'
import {
  approved,
  approvedByGate,
  imported,
  nothingToImport,
  notStarted,
  notStartedImport,
  review,
} from './for-tests'
import { gateOf } from './gate'
import { splitFrontMatter } from './panel/front-matter'
import { initialChoice, inputOf } from './start/import-choice'
import { redoing } from './words'

// In the third row a space follows the closing dashes, so the line break after it isn’t taken off
// and both stay in the body. In the fifth, the two lines of dashes touch: nothing matches, and the
// whole text is the body.
test.each([
  ['---\na: 1\n---\n# Title', 'a: 1', '# Title'],
  ['---\r\na: 1\r\n---\r\nText', 'a: 1', 'Text'],
  ['---\na: 1\n--- \n', 'a: 1', ' \n'],
  ['---\na: 1\n---', 'a: 1', ''],
  ['---\n---\nText', null, '---\n---\nText'],
  ['# Title\n---\na\n---\n', null, '# Title\n---\na\n---\n'],
])('what stands before %j is told apart', (text, frontMatter, body) => {
  expect(splitFrontMatter(text)).toEqual({ frontMatter, body })
})

test('only the screens that the run is about are drawn anew', () => {
  // Gives the ids that would be drawn anew if the reviewed design had such a run. Each call names
  // only the fields it is about.
  const names = (working: Partial<NonNullable<Stage04View['working']>>) => {
    const view = { ...review, working: { since: '', activity: '', scope: 'all', screenIds: [], ...working } }
    return review.screens.filter(screen => redoing(view as Stage04View, screen)).map(({ id }) => id)
  }
  expect(names({ scope: 'all' })).toHaveLength(9)
  // An id that no screen has is passed over.
  expect(names({ scope: 'screens', screenIds: ['sign-in', 'gone'] })).toEqual(['sign-in'])
  expect(names({ scope: 'gaps' })).toEqual(['wake-up-call'])
  // Adding a screen leaves the existing ones as they are.
  expect(names({ scope: 'add' })).toEqual([])
})

test('an import begins with what was imported last, else with what can be read', () => {
  const pen = { token: 'tok', name: 'shop.pen' }
  const link = imported.source!.link!
  expect(initialChoice(imported)).toEqual({ toolId: 'figma', pen: null, link })
  // `toReversed` returns a copy, so the shared fixture keeps its order.
  expect(initialChoice({ source: null, sources: notStartedImport.sources.toReversed() }).toolId).toBe(
    'pen_dev',
  )
  expect(initialChoice(nothingToImport).toolId).toBe('pen_dev')
  const { sources } = imported
  // What counts is the field of the chosen tool. Pen.dev gives null without a picked document,
  // even though there is a link. For Figma a blank link is sent as null, which is still a valid
  // input. In the last case the document is there, but the sources don’t allow the import.
  expect(inputOf({ toolId: 'pen_dev', pen: null, link }, sources)).toBeNull()
  expect(inputOf({ toolId: 'pen_dev', pen, link }, sources)).toEqual({ toolId: 'pen_dev', file: 'tok' })
  expect(inputOf({ toolId: 'figma', pen, link: ' ' }, sources)).toEqual({ toolId: 'figma', link: null })
  expect(inputOf({ toolId: 'pen_dev', pen, link }, nothingToImport.sources)).toBeNull()
})

test('the gate says what the approval is good for, and what holds it', () => {
  const context = {
    next: { number: 5, name: 'Phase breakdown' },
    canApprove: true,
    agentName: 'Claude',
    approver: 'Ines Moreau',
    lacks: [],
    testing: 7,
  }
  // `more` replaces single fields of the context. The gate may be null, as for the locked stage
  // below, hence the optional access.
  const text = (state: Stage04View, more = {}) => gateOf(state, { ...context, ...more })?.description
  expect(text(review)).toBe(
    'design.pen and DESIGN.md become the screen inventory for the phase breakdown and the UI tests in stage 07. 1 coverage gap needs closing or acknowledging first.',
  )
  // Only the gate mode differs from the import. Without a next stage and a testing stage, the
  // sentence has to do without their names and speaks of the stages that follow.
  const automatic = { ...imported, stage: { ...imported.stage, gateMode: 'auto' as const } }
  expect(text(automatic, { next: null, testing: null })).toBe(
    'DESIGN.md and the Figma file become the screen inventory for the stages that follow. 1 coverage gap needs closing or acknowledging first — the template’s automatic gate waits for it.',
  )
  expect(text(approvedByGate)).toContain('The template’s gate continued it on Mar 5, 2026: every feature')
  expect(text(approved)).toBe(
    'Approved by Ines Moreau on Mar 5, 2026. Stage 05 — Phase breakdown is unlocked.',
  )
  expect(gateOf({ ...notStarted, phase: 'locked' }, context)).toBeNull()
})
