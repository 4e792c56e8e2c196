/** What the first two stages of a project show of themselves, for the tests of their screens. */
import type { Comment } from '../../main/pipeline/records'
import type { Artifact, Run, Stage } from '../../main/session/records'
import type { DecidedFeature, Stage02View } from '../../main/stages/definition/features/records'
import type { ConversationEntry, Stage01View } from '../../main/stages/definition/premise/records'
import { runOf as anyRun, stagesOf } from '../projects/pipeline/for-tests'

/**
 * Builds complete records and stage views with defaults, so that a test names only what matters to
 * it. The views are layered: `untouched` has the common fields, `unwritten` adds those of a stage
 * with an agent, and `view01` and `view02` add their own. Where a builder takes `more`, it is
 * spread last and wins, but only at the top level: a given `inputs` replaces the whole default
 * object.
 */
export const ago = (minutes: number) => new Date(Date.now() - minutes * 60_000).toISOString()

/**
 * Shared by `artifactOf` and `untouched`, so that artifacts and views belong to the same project.
 */
const PROJECT = 'prj_tidewatch'

/**
 * `number` counts from 1, so `stageOf(2)` takes the entry at index 1. The `!` only quiets the type
 * check: a number without a stage would give an object with nothing but `more`.
 */
export const stageOf = (number: number, more: Partial<Stage> = {}): Stage => ({
  ...stagesOf([])[number - 1]!,
  ...more,
})

/**
 * To be passed as `more` to `stageOf`. `satisfies` checks the fields against `Stage` yet keeps
 * their exact types.
 */
export const APPROVED = {
  status: 'done',
  gate: { approvedAt: '2026-03-05T14:07:00Z', approvedBy: 'mbr_ines1234', satisfied: true, reasons: [] },
} satisfies Partial<Stage>

/**
 * `runOf(3)` has the id 'run_3'. An artifact names 'run_1' as its producer by default, which is
 * `runOf(1)`.
 */
export const runOf = (number: number, more: Partial<Run> = {}) =>
  anyRun(1, { id: `run_${number}`, number, ...more })

/**
 * The id is made from the name up to its first dot: 'SPEC.md' gives 'art_SPEC', which is also the
 * artifact that `commentOf` refers to by default.
 */
export const artifactOf = (fileName: string, currentVersion = 1, more: Partial<Artifact> = {}): Artifact => ({
  id: `art_${fileName.split('.')[0]}`,
  projectId: PROJECT,
  stageNumber: 1,
  fileName,
  contentType: 'text/markdown',
  currentVersion,
  checksum: '',
  sizeBytes: 4000,
  approval: 'pending',
  approvedAt: null,
  producedByRunId: 'run_1',
  updatedAt: ago(14),
  ...more,
})

/**
 * 'Too long' gets the id 'com_too_long'. Texts that agree in their first 40 converted characters
 * get the same id, so such comments need their own through `more`.
 */
export const commentOf = (text: string, more: Partial<Comment> = {}): Comment => ({
  id: `com_${text.toLowerCase().replaceAll(/\W+/g, '_').slice(0, 40)}`,
  artifactId: 'art_SPEC',
  text,
  anchor: null,
  author: 'Jonas Weber',
  authorId: 'mbr_jonas123',
  parentId: null,
  version: 1,
  resolved: false,
  sentAsChangeRequest: false,
  runId: null,
  createdAt: ago(30),
  ...more,
})

/**
 * The conditional type applies `Omit` to each member of the union in turn. Used on the union as a
 * whole, it would keep only the fields that all kinds of entry share.
 */
export type EntryInput = ConversationEntry extends infer E
  ? E extends unknown
    ? Omit<E, 'id' | 'at' | 'runNumber'>
    : never
  : never

/**
 * Ids follow the order of the arguments: '1-1', '1-2' and so on. All entries belong to run 1.
 */
export const conversationOf = (...entries: EntryInput[]): ConversationEntry[] =>
  entries.map((entry, index) => ({ id: `1-${index + 1}`, at: ago(14), runNumber: 1, ...entry }))

/**
 * The questions follow the prose as JSON in a fenced block, within one message text. Their shape
 * isn’t checked here, as any object is accepted.
 */
export const asking = (prose: string, questions: object[]): EntryInput => ({
  kind: 'assistant',
  text: `${prose}\n\n\`\`\`plovin-questions\n${JSON.stringify({ questions })}\n\`\`\``,
})

/** What every stage shows before anything has happened in it. */
export const untouched = (number: number) => ({
  projectId: PROJECT,
  projectName: 'Tidewatch',
  stage: stageOf(number),
  phase: 'not_started' as const,
  run: null,
  runs: [] as Run[],
  working: null,
  elsewhere: null,
  way: null,
  waits: null,
  error: null,
})

/** The same, where an agent writes a document. */
export const unwritten = (number: number) => ({
  ...untouched(number),
  model: null,
  costUsd: 0,
  failure: null,
  missingRepository: null,
  checkout: '~/Plovin/tidewatch',
  repository: 'halden/tidewatch',
})

/**
 * Sets `checkout` back to null, over the path that `unwritten` gives.
 */
export const view01 = (more: Partial<Stage01View> = {}): Stage01View => ({
  ...unwritten(1),
  approves: { what: 'SPEC.md', mark: 'spec-1' },
  conversation: [],
  checkout: null,
  brainstorm: null,
  spec: null,
  ...more,
})

/**
 * 'Tide alerts' gets the id 'tide-alerts'. Two features of the same name get the same id unless
 * `more` sets one.
 */
export const featureOf = (name: string, more: Partial<DecidedFeature> = {}): DecidedFeature => ({
  id: name.toLowerCase().replaceAll(/\W+/g, '-'),
  name,
  description: '',
  priority: 'must',
  phase: 1,
  effort: 'M',
  dependsOn: [],
  rationale: null,
  acceptance: [],
  included: true,
  edited: false,
  added: false,
  ...more,
})

/**
 * By default the SPEC is approved but nothing has been generated, and `phase` is still
 * 'not_started'. For an editable list a test has to give both `features` and the phase 'review'.
 */
export const view02 = (more: Partial<Stage02View> = {}): Stage02View => ({
  ...unwritten(2),
  approves: { what: 'The feature list', mark: 'list-1' },
  activity: [],
  spec: artifactOf('SPEC.md', 2, { approval: 'approved' }),
  specApproval: { by: 'mbr_ines1234', at: '2026-03-05T14:07:00Z' },
  inputs: { prioritization: 'MoSCoW', targetRelease: 'v1', instructions: '' },
  summary: null,
  features: [],
  product: null,
  productName: 'PRODUCT.md',
  preview: null,
  unsaved: false,
  uploaded: false,
  backlog: [],
  iteration: null,
  shipped: [],
  built: [],
  ...more,
})
