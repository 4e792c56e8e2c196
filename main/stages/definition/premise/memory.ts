// What stage 01 knows of a project, as its log tells it: the conversation, and how far the two documents are.

import { type Failure, newFailure, wayOf } from '../../../core/result'
import { failureOfRun, isStageDone, kindOf } from '../../../pipeline'
import type { Artifact, Run } from '../../../session/records'
import { current } from '../../common/documents'
import { eventOf, type LogEvent, type LogLine, unwritten } from '../../common/log'
import { type Authored, isBusy, newestRun, type StageRecord } from '../../common/record'
import { type RetryNotice, retryNote } from '../../common/retries'
import { interruptionOf } from '../../common/runs'
import type { OwnView } from '../../common/store-types'
import type { AnswerItem, ConversationEntry, DocumentName, EntryDetail, Stage01Phase } from './records'

/** In the order in which they are written. */
export const DOCUMENTS = ['brainstorm.md', 'SPEC.md'] as const satisfies DocumentName[]

export const pathOf = (file: DocumentName): string => `.vask/specs/${file}`

export interface Stage01Memory extends Authored {
  /** This stage's own. */
  artifacts: Artifact[]
  entries: ConversationEntry[]
  /** The member whose words come next in the log. */
  speaker: string | null
  /** So many of them are known to the agent's session. */
  heard: number
  session: { id: string; model: string | null } | null
  lastTurnOk: boolean | undefined
  brainstormApproved: boolean
  /** The entry that stands for it: words that read the same are only words. */
  approval: string | null
  /** What each document was when it was uploaded, as digests. */
  uploads: Record<DocumentName, string[]>
  /** By the number of the run. */
  costs: Record<number, number>
  /** Documents whose version by hand isn't in the checkout yet. */
  edited: DocumentName[]
}

export const blank = (): Omit<Stage01Memory, keyof StageRecord> => ({
  step: null,
  live: [],
  artifacts: [],
  entries: [],
  speaker: null,
  heard: 0,
  session: null,
  lastTurnOk: undefined,
  brainstormApproved: false,
  approval: null,
  uploads: { 'brainstorm.md': [], 'SPEC.md': [] },
  costs: {},
  edited: [],
})

// ── The log ──────────────────────────────────────────────────────────────────────────────────────────────────────

export function fold(record: Stage01Memory, line: LogLine): void {
  const event = eventOf(line)
  const entry = entryOf(line, event)
  const isSaid = entry?.kind === 'user' || entry?.kind === 'answers'
  const signed = isSaid && record.speaker ? { ...entry, member: record.speaker } : entry
  // The conversation may be long, and the window is told again only of what may have changed.
  if (signed) record.entries.push(Object.freeze(signed))
  if (event) EVENTS[event.type]?.(record, event, line.run)
}

const EVENTS: Record<string, (record: Stage01Memory, event: LogEvent, run: number) => void> = {
  speaker(record, { member }) {
    record.speaker = String(member)
  },
  session(record, { sessionId, model }) {
    record.session = { id: String(sessionId), model: typeof model === 'string' ? model : null }
  },
  turn(record, { ok, costUsd }, run) {
    record.lastTurnOk = ok === true
    // What a turn was told is lost with it, also when it only fails as its folder is looked after.
    record.heard = record.lastTurnOk ? record.entries.length : 0
    record.costs[run] = (record.costs[run] ?? 0) + (Number(costUsd) || 0)
  },
  artifact(record, { file, sha256 }) {
    record.uploads[file as DocumentName]?.push(String(sha256))
  },
  brainstorm_approved(record) {
    record.brainstormApproved = true
    record.approval = record.entries.findLast(({ kind }) => kind === 'user')?.id ?? null
  },
}

/** Logs may be long, so this makes no object that isn't kept. */
function entryOf(
  { id, at, run: runNumber, kind, body }: LogLine,
  event: LogEvent | null,
): ConversationEntry | null {
  if (kind === 'user' || kind === 'assistant' || kind === 'tool') {
    return { id, at, runNumber, kind, text: body }
  }
  const shown = event && SHOWN[event.type]?.(event)
  return shown ? { id, at, runNumber, ...shown } : null
}

const note = (text: string, tone: 'info' | 'error' = 'info') => ({ kind: 'note', tone, text }) as const

const SHOWN: Record<string, (event: LogEvent) => EntryDetail | null> = {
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

/** What a change request asks for: the run says what it was started for. */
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
  if (record.uploads['SPEC.md'].length || record.runs.some(run => feedbackOf(run) !== null)) {
    return 'spec_review'
  }
  if (record.brainstormApproved) return 'spec_questions'
  if (record.uploads['brainstorm.md'].length) return 'brainstorm_review'
  return record.session ? 'answering' : 'not_started'
}

const isUnheard = ({ entries, heard }: Stage01Memory) =>
  entries.some(({ kind }, index) => index >= heard && (kind === 'user' || kind === 'answers'))

/** How the newest run failed, also when another computer was working on it. */
export function runFailure(record: Stage01Memory): Failure | null {
  const run = newestRun(record)
  if (isBusy(record) || isStageDone(record.stage)) return null
  // A run goes on while the stage waits for answers. With something that no agent has heard, its work was cut off.
  const cut = run?.status === 'running' && isUnheard(record) ? interruptionOf(record.runs) : null
  if (cut) return cut
  if (run?.status !== 'failed') return null
  const failure = failureOfRun(run)
  return failure?.message.trim() ? failure : newFailure('error', 'The last run failed.')
}

export function view(record: Stage01Memory): OwnView<'premise'> {
  const run = newestRun(record)
  const failure = record.error ?? runFailure(record)
  return {
    runs: record.runs,
    phase: phaseOf(record),
    conversation: [
      ...record.entries,
      ...unwritten(record).flatMap(line => entryOf(line, eventOf(line)) ?? []),
    ],
    checkout: record.checkout?.display ?? null,
    repository: record.project.facts.repository,
    brainstorm: latestArtifact(record, 'brainstorm.md'),
    spec: latestArtifact(record, 'SPEC.md'),
    model: record.session?.model ?? null,
    costUsd: record.costs[run?.number ?? 0] ?? 0,
    error: failure?.message ?? null,
    failure: failure && kindOf(failure.code),
    way: wayOf(failure),
    missingRepository: record.missingRepository,
  }
}

const WAITS: Partial<Record<Stage01Phase, string>> = {
  answering: 'Your answers',
  brainstorm_review: 'Your review of brainstorm.md',
  spec_questions: 'Your answers',
  spec_review: 'Your approval of SPEC.md',
}

export const waits = (record: Stage01Memory): string | null =>
  isBusy(record) || record.error || runFailure(record) ? null : (WAITS[phaseOf(record)] ?? null)

const APPROVES: Partial<Record<Stage01Phase, DocumentName>> = {
  brainstorm_review: 'brainstorm.md',
  spec_review: 'SPEC.md',
}

export function approves(record: Stage01Memory): { what: string; pieces: unknown } | null {
  const what = APPROVES[phaseOf(record)]
  if (!what) return null
  const versions = record.artifacts.map(({ id, currentVersion }) => [id, currentVersion])
  return { what, pieces: [what, versions.sort()] }
}

export const takeArtifacts = (record: Stage01Memory, artifacts: Artifact[]): void => {
  record.artifacts = current(artifacts, record.stage.number)
}
