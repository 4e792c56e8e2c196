// What stage 01 remembers of a project: the conversation with the agent, and how far its two documents are. Most of it is
// folded from the logs of the runs.

import { type Failure, newFailure } from '../../../core/result'
import { failureOfRun, isStageDone } from '../../../pipeline'
import type { Artifact, Project, Run } from '../../../session/records'
import { toldFailure } from '../../common/agent-story'
import { currentArtifacts } from '../../common/documents'
import { eventOf, type LogEvent, type LogLine, unwritten } from '../../common/log'
import { type Authored, isBusy, newestRun, type StageRecord } from '../../common/record'
import { type RetryNotice, retryNote } from '../../common/retries'
import { interruptionOf } from '../../common/runs'
import type { OwnView } from '../../common/store-types'
import type { AnswerItem, ConversationEntry, DocumentName, EntryDetail, Stage01Phase } from './records'

/** In the order in which they are written. */
export const DOCUMENTS = ['brainstorm.md', 'SPEC.md'] as const satisfies DocumentName[]

export const documentPath = (file: DocumentName): string => `.vask/specs/${file}`

export interface Stage01Memory extends Authored {
  /** Those that this stage has made. */
  artifacts: Artifact[]
  /** The conversation, oldest first. */
  entries: ConversationEntry[]
  /** The member who has said what follows in the log. Null: nobody has written it down. */
  speaker: string | null
  /** So many of the entries are known to the agent's session. */
  heardCount: number
  /** The agent's session. Null: it has none yet. */
  session: { id: string; model: string | null } | null
  /** Undefined: there was no turn yet. */
  lastTurnOk: boolean | undefined
  brainstormApproved: boolean
  /**
   * The id of the entry with which the user has approved the brainstorm. Others may have the same text without meaning
   * that.
   */
  brainstormApprovalId: string | null
  /** The digests of all versions of a document that were uploaded, oldest first. */
  uploadedDigests: Record<DocumentName, string[]>
  /** In US dollars, by the number of the run. */
  costs: Record<number, number>
  /** Documents that the user has edited, and whose new version isn't in the checkout yet. */
  pendingEdits: DocumentName[]
}

export const blank = (): Omit<Stage01Memory, keyof StageRecord> => ({
  step: null,
  live: [],
  artifacts: [],
  entries: [],
  speaker: null,
  heardCount: 0,
  session: null,
  lastTurnOk: undefined,
  brainstormApproved: false,
  brainstormApprovalId: null,
  uploadedDigests: { 'brainstorm.md': [], 'SPEC.md': [] },
  costs: {},
  pendingEdits: [],
})

export function takeArtifacts(record: Stage01Memory, artifacts: Artifact[]): void {
  record.artifacts = currentArtifacts(artifacts, record.stage.number)
}

// ── What the log's lines mean ────────────────────────────────────────────────────────────────────────────────────

export function fold(record: Stage01Memory, line: LogLine): void {
  const event = eventOf(line)
  const entry = entryOf(line, event)
  const isUsers = entry?.kind === 'user' || entry?.kind === 'answers'
  const signedEntry = isUsers && record.speaker ? { ...entry, member: record.speaker } : entry
  // The conversation may be long. What is frozen can't have changed, so the screen isn't sent it again.
  if (signedEntry) record.entries.push(Object.freeze(signedEntry))
  if (event) EVENTS[event.type]?.(record, event, line.run)
}

/** By the type of the event. Its fields are those that `line.event` was given. */
const EVENTS: Record<string, (record: Stage01Memory, event: LogEvent, run: number) => void> = {
  speaker(record, { member }) {
    record.speaker = String(member)
  },
  session(record, { sessionId, model }) {
    record.session = { id: String(sessionId), model: typeof model === 'string' ? model : null }
  },
  turn(record, { ok, costUsd }, run) {
    record.lastTurnOk = ok === true
    // The session of a failed turn isn't gone on with, so the next one has to be told everything again.
    record.heardCount = record.lastTurnOk ? record.entries.length : 0
    record.costs[run] = (record.costs[run] ?? 0) + (Number(costUsd) || 0)
  },
  artifact(record, { file, sha256 }) {
    record.uploadedDigests[file as DocumentName]?.push(String(sha256))
  },
  brainstorm_approved(record) {
    record.brainstormApproved = true
    record.brainstormApprovalId = record.entries.findLast(({ kind }) => kind === 'user')?.id ?? null
  },
}

/** The entry of the conversation that a line stands for. Null: it isn't shown there. */
function entryOf(
  { id, at, run: runNumber, kind, body }: LogLine,
  event: LogEvent | null,
): ConversationEntry | null {
  if (kind === 'user' || kind === 'assistant' || kind === 'tool') {
    return { id, at, runNumber, kind, text: body }
  }
  const detail = event && ENTRIES_OF_EVENTS[event.type]?.(event)
  return detail ? { id, at, runNumber, ...detail } : null
}

const note = (text: string, tone: 'info' | 'error' = 'info') => ({ kind: 'note', tone, text }) as const

/** How events are shown in the conversation, by their type. */
const ENTRIES_OF_EVENTS: Record<string, (event: LogEvent) => EntryDetail | null> = {
  artifact: ({ file, version, words, sections, by, member }) => ({
    kind: 'artifact',
    fileName: String(file),
    version: Number(version),
    words: Number(words) || 0,
    sections: Number(sections) || 0,
    ...(by === 'user' && { by }),
    ...(typeof member === 'string' && { member }),
  }),
  answers: ({ items }) => ({ kind: 'answers', items: Array.isArray(items) ? (items as AnswerItem[]) : [] }),
  checkout({ how, path }) {
    if (how === 'existing') return note(`Using the checkout in ${path}`)
    if (how === 'initialized') {
      return note(`Started a local repository in ${path} (the remote one was missing)`)
    }
    return note(`Cloned the repository into ${path}`)
  },
  retry: event => note(retryNote(event as unknown as RetryNotice)),
  turn: ({ error }) => (error ? note(String(error), 'error') : null),
}

// ── What follows from it ─────────────────────────────────────────────────────────────────────────────────────────

/** What the user wanted to be different in the SPEC. Null: the run was started for something else. */
export const feedbackOf = (run: Run | null | undefined): string | null => {
  const feedback = run?.inputs?.params?.feedback
  return typeof feedback === 'string' ? feedback : null
}

export const latestArtifact = (
  record: Pick<Stage01Memory, 'artifacts'>,
  file: DocumentName,
): Artifact | null => record.artifacts.find(({ fileName }) => fileName === file) ?? null

export function phaseOf(record: Stage01Memory): Stage01Phase {
  if (isStageDone(record.stage)) return 'approved'
  // Changes are asked for only of a SPEC that is there, though an earlier iteration may have written it.
  if (record.uploadedDigests['SPEC.md'].length || record.runs.some(run => feedbackOf(run) !== null)) {
    return 'spec_review'
  }
  if (record.brainstormApproved) return 'spec_questions'
  if (record.uploadedDigests['brainstorm.md'].length) return 'brainstorm_review'
  return record.session ? 'answering' : 'not_started'
}

/** Whether the user has said something that no agent has heard. */
const hasUnheardEntries = ({ entries, heardCount }: Stage01Memory) =>
  entries.some(({ kind }, index) => index >= heardCount && (kind === 'user' || kind === 'answers'))

/** How the newest run has failed, whichever computer was working on it. Null: it hasn't. */
export function runFailure(record: Stage01Memory): Failure | null {
  const run = newestRun(record)
  if (isBusy(record) || isStageDone(record.stage)) return null
  // The run stays open while the stage waits for answers. But when the answers are there and no agent has heard them,
  // the work was cut off.
  const mayBeCutOff = run?.status === 'running' && hasUnheardEntries(record)
  const interruption = mayBeCutOff ? interruptionOf(record.runs) : null
  if (interruption) return interruption
  if (run?.status !== 'failed') return null
  const failure = failureOfRun(run)
  return failure?.message.trim() ? failure : newFailure('error', 'The last run failed.')
}

/** What the user has said of the product when they made the project. */
export const premiseOf = ({ premise, description, name }: Project): string =>
  premise.trim() || description?.trim() || name

/** An import takes the repository's description for the premise, or its name. It begins the conversation, and no person has said it. */
function withOrigin(project: Project, conversation: ConversationEntry[]): ConversationEntry[] {
  const { source = 'create', premise, description, name } = project
  if (source === 'create' || (premise !== description && premise !== name)) return conversation
  const index = conversation.findIndex(({ kind }) => kind === 'user')
  const first = conversation[index]
  return first?.kind === 'user' && first.text === premiseOf(project)
    ? conversation.with(index, { ...first, isRepositorys: true })
    : conversation
}

export function view(record: Stage01Memory): OwnView<'premise'> {
  const run = newestRun(record)
  return {
    runs: record.runs,
    phase: phaseOf(record),
    conversation: withOrigin(record.project, [
      ...record.entries,
      ...unwritten(record).flatMap(line => entryOf(line, eventOf(line)) ?? []),
    ]),
    checkout: record.checkout?.display ?? null,
    repository: record.project.facts.repository,
    brainstorm: latestArtifact(record, 'brainstorm.md'),
    spec: latestArtifact(record, 'SPEC.md'),
    model: record.session?.model ?? null,
    costUsd: record.costs[run?.number ?? 0] ?? 0,
    ...toldFailure(record.error ?? runFailure(record)),
    missingRepository: record.missingRepository,
  }
}

const WAITS: Partial<Record<Stage01Phase, string>> = {
  answering: 'Your answers',
  brainstorm_review: 'Your review of brainstorm.md',
  spec_questions: 'Your answers',
  spec_review: 'Your approval of SPEC.md',
}

/** What the stage needs of the user before it goes on. Null: nothing, or something has to be tried again. */
export function waits(record: Stage01Memory): string | null {
  if (isBusy(record) || record.error || runFailure(record)) return null
  return WAITS[phaseOf(record)] ?? null
}

const APPROVES: Partial<Record<Stage01Phase, DocumentName>> = {
  brainstorm_review: 'brainstorm.md',
  spec_review: 'SPEC.md',
}

/** What a click on "Approve" stands for: the documents in their present versions. Null: nothing can be approved now. */
export function approves(record: Stage01Memory): { what: string; pieces: unknown } | null {
  const what = APPROVES[phaseOf(record)]
  if (!what) return null
  const versions = record.artifacts.map(({ id, currentVersion }) => [id, currentVersion])
  return { what, pieces: [what, versions.sort()] }
}
