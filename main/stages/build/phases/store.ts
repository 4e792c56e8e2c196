// The record of stage 06: what its log, the build plan and the pipeline service say of the phases, in one place.

import { mayPass } from '../../../core/may-pass'
import { ok, type Result } from '../../../core/result'
import { getDefaults, githubOf, githubRepo, readInside } from '../../../git'
import { appendRunLogs, listPhases } from '../../../session'
import type { Phase, Run } from '../../../session/records'
import { line, partsAsTheyAre } from '../../common/log'
import { repositoryOf } from '../../common/record'
import { stageStore } from '../../common/store'
import type { StageStore } from '../../common/store-types'
import { PLAN_FILE } from '../plan/plan-file'
import { taskLabel } from '../tasks/ids'
import { fold, rebuild } from './fold'
import { blank, type Stage06Memory, takeArtifacts } from './memory'
import { getOptions } from './options'
import { plannedPhases } from './plan-file'
import {
  currentRow,
  isUpForReview,
  mergedPhases,
  phaseTitle,
  stagePhase,
  stuckTask,
  waitingOf,
} from './progress'
import type { OfPhase, PhaseRow, Stage06Event, Stage06Settings, Stage06Working } from './records'
import { readFocus } from './terminal'
import { view } from './view'

/** How long a view stays at least before the screen gets the next one: an agent's work changes it many times a second. */
const PACE_MS = 250

export const store: StageStore<'implementation', Stage06Memory> = stageStore<'implementation', Stage06Memory>(
  {
    kind: 'implementation',
    name: 'Implementation',
    busy: 'The coding agent is already working on this stage.',
    blank,
    takeArtifacts,
    load,
    refresh: refreshPhases,
    fold,
    // The terminals are most of the log. Each is read when somebody looks at it.
    logs: ({ runs }) => ({ runs, only: 'system' }),
    keepOnReload,
    paceMs: PACE_MS,
    onLoaded(record) {
      void readFocus(record).then(() => store.emit(record))
      for (const begin of loadListeners) begin(record)
    },
    onDropped(record) {
      clearTimeout(record.monitor ?? undefined)
      record.monitor = null
    },
    view,
    waits,
    approves,
    ownWorkTold,
    phase: record => currentRow(record)?.api ?? null,
    merges: mergedPhases,
  },
)

function ownWorkTold(record: Stage06Memory): readonly string[] {
  const phaseId = currentRow(record)?.api.id
  const review = record.events.findLast(event => event.type === 'review' && event.phaseId === phaseId)
  return (review?.type === 'review' && review.ownWork) || []
}

const loadListeners: ((record: Stage06Memory) => void)[] = []

/** Calls `begin` whenever a record was loaded. With it, files that use this store begin what goes on by itself. */
export const onLoaded = (begin: (record: Stage06Memory) => void): void => {
  loadListeners.push(begin)
}

/** Reads what the log doesn't have: the phases, their plan, the repository's name on GitHub and the settings. */
async function load(record: Stage06Memory): Promise<Result<unknown>> {
  const { project, checkout } = record
  const githubOfProject = githubRepo(repositoryOf(project))
  const [phases, plan, github] = await Promise.all([
    listPhases(project.id),
    checkout && readInside(checkout.path, PLAN_FILE).catch(() => null),
    // The checkout knows better: the project's name for its repository may stand for one on another server.
    checkout ? githubOf(checkout).catch(() => githubOfProject) : githubOfProject,
  ])
  if (!phases.ok) return phases

  record.github = github
  record.settings = settingsNow()
  record.options = getOptions(project.id)
  rebuild(record, phases.data, plannedPhases(plan))
  return ok(null)
}

/** Takes over the service's phases when they are others now: a new plan may have been approved meanwhile. */
export async function refreshPhases(record: Stage06Memory): Promise<void> {
  const phases = await listPhases(record.project.id)
  if (!phases.ok) return
  const idsOf = (list: readonly Phase[]) =>
    list.flatMap(({ id, kind }) => (kind === 'fixes' ? [] : id)).join()
  if (idsOf(phases.data) === idsOf(record.phases.map(({ api }) => api))) return

  const plan = record.checkout && (await readInside(record.checkout.path, PLAN_FILE).catch(() => null))
  rebuild(record, phases.data, plannedPhases(plan))
}

export function settingsNow(): Stage06Settings {
  const { draftPullRequests, requireGreenChecks } = getDefaults()
  return { draftPullRequests, requireGreenChecks }
}

/**
 * What a record that was loaded again takes over from the old one: how the pull requests stood, which isn't in the log, and
 * what went wrong here. An error counts until the log has something newer.
 */
function keepOnReload(old: Stage06Memory, loaded: Stage06Memory): Partial<Stage06Memory> {
  for (const row of loaded.phases) {
    const oldRow = old.phases.find(({ api }) => api.id === row.api.id)
    if (!oldRow || oldRow.pr?.number !== row.pr?.number) continue
    row.report = oldRow.report
    row.pushedHead = oldRow.pushedHead
    row.checks = oldRow.checks
    if (row.pr && oldRow.pr && row.pr.state === 'open') row.pr = oldRow.pr
  }

  const { missingRepository, gitError, gitTrouble, error, recovery, triedReturnRunId, monitor, focusLines } =
    old
  const hasNewEvents = loaded.events.length !== old.events.length
  return {
    missingRepository,
    gitError,
    gitTrouble,
    triedReturnRunId,
    monitor,
    focusLines,
    ...(!hasNewEvents && { error, recovery }),
  }
}

// ── The log ──────────────────────────────────────────────────────────────────────────────────────────────────────

/** The fields by which an event names its phase: `log(record, run, { type: 'pushed', ...ofPhase(row) })` */
export const ofPhase = ({ api }: PhaseRow): OfPhase => ({ phase: api.number, phaseId: api.id })

/** Folds the events into the record at once. The run's log gets them a little later. */
export const log = (record: Stage06Memory, run: Run, ...events: Stage06Event[]): void =>
  store.log(record, run, events.map(logLineOf))

/**
 * Writes an event into the run's log before anything else happens, for what a person does: they have to hear it when the
 * service refuses them. Without a connection, the log gets it later.
 */
export async function logNow(record: Stage06Memory, run: Run, event: Stage06Event): Promise<Result<unknown>> {
  const logLine = logLineOf(event)
  const sent = await appendRunLogs(run.id, [logLine])
  if (!sent.ok && !mayPass(sent.error)) return sent
  if (sent.ok) await store.readOn(record, run)
  // Reading on has folded the line, unless the service couldn't be reached.
  if (!record.foldedStamps.has(logLine.ts)) store.log(record, run, [logLine])
  return ok(null)
}

const logLineOf = (event: Stage06Event) => line.event(partsAsTheyAre(event, IDENTIFIERS))

/** Fields by whose values something is found again. They are written as they are, even where a secret has the same value. */
const IDENTIFIERS = [
  'phaseId',
  'branch',
  'base',
  'task',
  'id',
  'sha',
  'head',
  'commit',
  'url',
  'nodeId',
  'sessionId',
  'taskId',
  'findingId',
  'vaskId',
  'file',
  'by',
]

/** Changes what the screen shows of the work that goes on. */
export function updateWorking(record: Stage06Memory, change: Partial<Stage06Working>): void {
  if (record.working) record.working = { ...record.working, ...change }
  store.emit(record)
}

// ── What people have to do ───────────────────────────────────────────────────────────────────────────────────────

/** What the stage waits for from a person, as "Your answer to VASK-7". Null: nothing. */
function waits(record: Stage06Memory): string | null {
  if (record.working) return null
  const waiting = waitingOf(record)
  const row = currentRow(record)
  if (waiting) {
    const task = row?.tasks.find(({ vaskId }) => vaskId === waiting.task)
    const whatFor = waiting.reason === 'question' ? 'Your answer to' : 'Your review of'
    return `${whatFor} ${task && taskLabel(task)}`
  }
  if (isUpForReview(record)) return `Your approval of ${row ? phaseTitle(row) : record.stage.name}`
  const stuck = row && stuckTask(row)
  return stuck ? `Your help with ${taskLabel(stuck)}` : null
}

/** The newest commit that the user has been shown of a phase. An approval merges no other. */
export const shownCommit = ({ report, commits }: PhaseRow): string | null =>
  report?.headSha ?? commits.at(-1)?.sha ?? null

/** All that a click on "Approve" would approve now. Null: there is nothing to approve. */
function approves(record: Stage06Memory): { what: string; pieces: unknown } | null {
  if (stagePhase(record) !== 'review') return null
  const row = currentRow(record)
  if (!row) return { what: record.stage.name, pieces: record.phases.map(({ api }) => api.id) }
  // What was pushed from here was shown before, as the phase's commits and the user's own. The push alone changes nothing.
  const newest = shownCommit(row)
  const head = newest === row.pushedHead ? row.commits.at(-1)?.sha : newest
  return { what: phaseTitle(row), pieces: [row.api.id, head, row.commits.length] }
}
