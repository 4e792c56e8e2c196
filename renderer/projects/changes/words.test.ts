/*
 * Pins the exact wording for pipeline changes, from a single detail up to the note about finished
 * work and the version texts. Whole strings are compared and nothing is mocked, so a new label in
 * the template model or another format for dates fails here too.
 */
import { expect, test } from 'vitest'
import type { ChangeDetail, PlannedChange, TemplatePlan } from '../../../main/session/records'
import {
  changeSummary,
  detailLine,
  detailSummary,
  effectNote,
  hasTemplateUpdate,
  stageRange,
  updateDescription,
  versionStep,
} from './words'

const change = (more: Partial<PlannedChange>): PlannedChange => ({
  change: 'updated',
  name: 'Screen flow',
  stageNumber: 4,
  previousNumber: 4,
  effect: 'applies',
  details: [],
  ...more,
})
/**
 * A null mode is the standard one, which `detailLine` has to put into words.
 */
const mode: ChangeDetail = { field: 'mode', from: null, to: 'import' }
const tools: ChangeDetail = { field: 'tools', added: ['figma', 'pen_dev'], removed: ['chatgpt'] }
/**
 * The wording never reads `reordered`: it follows from `added` and `removed` both being absent.
 */
const reordered: ChangeDetail = { field: 'tools', reordered: true }

// Each row has the detail, its short form, then the label and text of its full line. Attempts,
// output and name have no `full` function, so their text is the raw values, with a dash for an
// empty one.
test.each<[ChangeDetail, string, string, string]>([
  [tools, 'Figma and Pen.dev added, ChatGPT removed', 'Tools', '+ Figma, + Pen.dev, − ChatGPT'],
  [reordered, 'tools reordered', 'Tools', 'Same tools, new order'],
  [
    { field: 'gate', from: 'approval', to: 'auto' },
    'auto-continue',
    'After it',
    'Require approval → Auto-continue',
  ],
  [{ field: 'maxAttempts', from: 3, to: 1 }, 'no retries', 'Attempts', '3 → 1'],
  [mode, 'now “Import a design”', 'What it does', 'Standard → Import a design'],
  [
    { field: 'mode', from: 'import', to: null },
    'back to its standard work',
    'What it does',
    'Import a design → Standard',
  ],
  [{ field: 'artifactName', from: 'a.md', to: '' }, 'no output file', 'Output', 'a.md → —'],
  [{ field: 'name', from: 'Flow', to: 'Screen flow' }, 'renamed from Flow', 'Name', 'Flow → Screen flow'],
  [{ field: 'loop', summary: 'Starts by hand' }, 'Starts by hand', 'Loop', 'Starts by hand'],
])('%o is told', (detail, short, label, text) => {
  expect(detailSummary(detail)).toBe(short)
  expect(detailLine(detail)).toEqual({ label, text })
})

test.each<[Partial<PlannedChange>, string]>([
  [{ change: 'moved', previousNumber: 5 }, 'was stage 05'],
  [{ change: 'loop', details: [mode, mode] }, '2 loop settings changed'],
  [{ details: [reordered, mode] }, 'tools reordered, now “Import a design”'],
])('%o in short', (more, text) => expect(changeSummary(change(more))).toBe(text))

// Order and duplicates don't count. 6, 4, 5, 3 span 3 with four numbers, so they make a range; 1,
// 3, 4 also span 3, but with three numbers, so there is a gap.
test.each([
  [[], ''],
  [[3], '03'],
  [[2, 1, 2], '01 and 02'],
  [[6, 4, 5, 3], '03–06'],
  [[1, 3, 4], '01, 03 and 04'],
])('stages %o are %s', (numbers, text) => expect(stageRange(numbers)).toBe(text))

test('finished work is told what becomes of it', () => {
  const stages = [1, 2, 3].map(number => ({ number, status: 'done' as const }))
  // Shows non-breaking spaces as underscores, as they would look like ordinary ones in a failed
  // comparison.
  const note = (...changes: PlannedChange[]) => effectNote({ changes }, stages).replaceAll('\u00a0', '_')
  const kept = 'Approved artifacts from stages 01–03 are kept.'
  const restart = change({ effect: 'restart', details: [mode] })
  const later = change({ name: 'Testing', stageNumber: 7, effect: 'next_run', details: [tools] })
  expect(note(restart)).toBe(`${kept} 04_·_Screen flow starts over with its new mode.`)
  // Restarts are told together and first, although `later` leads the plan. With two of them the
  // reason is no longer the mode but “the new settings”.
  expect(note(later, restart, change({ ...restart, name: 'Plan', stageNumber: 5 }))).toBe(
    `${kept} 04_·_Screen flow and 05_·_Plan start over with the new settings. 07_·_Testing keeps its work and uses the new tools from its next task.`,
  )
  // A new order of the same tools isn't other work, so the stage gets no sentence.
  expect(note(change({ effect: 'next_run', details: [reordered] }))).toBe(kept)
  expect(effectNote({ changes: [] }, [])).toBe('')
})

test('an update names the versions that are known', () => {
  // The cast allows a partial plan; each check adds the fields that its function reads.
  const sync = {
    templateName: 'Standard MVP',
    toVersion: 4,
    updatedAt: '2026-03-05T10:00:00Z',
  } as TemplatePlan
  expect(versionStep({ ...sync, fromVersion: 3 })).toBe('v3 → v4')
  expect(versionStep({ ...sync, fromVersion: null })).toBe('→ v4')
  expect(updateDescription({ ...sync, fromVersion: null })).toBe(
    'Standard MVP changed on Mar 5. This pipeline still runs an earlier version. Resync to apply the new stage settings and tools.',
  )
  // Being out of date isn't enough: without changes there is no update to offer.
  expect(hasTemplateUpdate({ ...sync, upToDate: false, changes: [] })).toBe(false)
})
