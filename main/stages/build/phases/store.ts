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
import { blank, place, type Stage06Memory } from './memory'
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

const PACE_MS = 250

export const store: StageStore<'implementation', Stage06Memory> = stageStore<'implementation', Stage06Memory>(
  {
    kind: 'implementation',
    name: 'Implementation',
    busy: 'The coding agent is already working on this stage.',
    blank,
    place,
    load,
    refresh: refreshPhases,
    fold,
    // The terminals are most of the log. Each is read when somebody looks at it.
    logs: ({ runs }) => ({ runs, only: 'system' }),
    keep,
    paceMs: PACE_MS,
    loaded(record) {
      void readFocus(record).then(() => store.emit(record))
      for (const begin of beginnings) begin(record)
    },
    dropped(record) {
      clearTimeout(record.monitor ?? undefined)
      record.monitor = null
    },
    view,
    waits,
    approves,
    phase: record => currentRow(record)?.api ?? null,
    merges: mergedPhases,
  },
)

const beginnings: ((record: Stage06Memory) => void)[] = []

/** What goes on by itself once the record is known, and belongs to a folder that comes later. */
export const onLoaded = (begin: (record: Stage06Memory) => void): void => void beginnings.push(begin)

async function load(record: Stage06Memory): Promise<Result<unknown>> {
  const { project, checkout } = record
  // The same name may stand for a repository on another server.
  const planned = githubRepo(repositoryOf(project))
  const [phases, plan, github] = await Promise.all([
    listPhases(project.id),
    checkout && readInside(checkout.path, PLAN_FILE).catch(() => null),
    checkout ? githubOf(checkout).catch(() => planned) : planned,
  ])
  if (!phases.ok) return phases
  record.github = github
  record.settings = settingsNow()
  record.options = getOptions(project.id)
  rebuild(record, phases.data, plannedPhases(plan))
  return ok(null)
}

/** A new plan may have been approved while another one was built. */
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

/** How a pull request stands is asked again soon. What went wrong here counts until somebody has got further. */
function keep(old: Stage06Memory, loaded: Stage06Memory): Partial<Stage06Memory> {
  for (const row of loaded.phases) {
    const known = old.phases.find(({ api }) => api.id === row.api.id)
    if (!known || known.pr?.number !== row.pr?.number) continue
    row.report = known.report
    row.checks = known.checks
    if (row.pr && known.pr && row.pr.state === 'open') row.pr = known.pr
  }
  const { missingRepository, gitError, gitTrouble, error, recovery, returnTried, monitor, focusLines } = old
  const isNews = loaded.events.length !== old.events.length
  return {
    missingRepository,
    gitError,
    gitTrouble,
    returnTried,
    monitor,
    focusLines,
    ...(!isNews && { error, recovery }),
  }
}

// ── The log ──────────────────────────────────────────────────────────────────────────────────────────────────────

export const ofPhase = ({ api }: PhaseRow): OfPhase => ({ phase: api.number, phaseId: api.id })

/** Into the record at once, and into the run's log in time. */
export const log = (record: Stage06Memory, run: Run, ...events: Stage06Event[]): void =>
  store.log(
    record,
    run,
    events.map(event => line.event(partsAsTheyAre(event, NAMES))),
  )

/** For what a person does: whom the service refuses hears of it. Without a connection, it arrives later. */
export async function logNow(record: Stage06Memory, run: Run, event: Stage06Event): Promise<Result<unknown>> {
  const written = line.event(partsAsTheyAre(event, NAMES))
  const sent = await appendRunLogs(run.id, [written])
  if (!sent.ok && !mayPass(sent.error)) return sent
  if (sent.ok) await store.readOn(record, run)
  if (!record.seen.has(written.ts)) store.log(record, run, [written])
  return ok(null)
}

/** What is read on to find something by: a secret may be called the same. */
const NAMES = [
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

/** What is being worked on now. */
export function updateWorking(record: Stage06Memory, change: Partial<Stage06Working>): void {
  if (record.working) record.working = { ...record.working, ...change }
  store.emit(record)
}

// ── For people ───────────────────────────────────────────────────────────────────────────────────────────────────

function waits(record: Stage06Memory): string | null {
  if (record.working) return null
  const waiting = waitingOf(record)
  const row = currentRow(record)
  const labelOf = (id: string | undefined) => {
    const task = row?.tasks.find(({ vaskId }) => vaskId === id)
    return task && taskLabel(task)
  }
  if (waiting) {
    return `${waiting.reason === 'question' ? 'Your answer to' : 'Your review of'} ${labelOf(waiting.task)}`
  }
  if (isUpForReview(record)) return `Your approval of ${row ? phaseTitle(row) : record.stage.name}`
  const stuck = row && stuckTask(row)
  return stuck ? `Your help with ${taskLabel(stuck)}` : null
}

/** The commit that the user sees, and that alone may be merged. */
export const shownCommit = ({ report, commits }: PhaseRow): string | null =>
  report?.headSha ?? commits.at(-1)?.sha ?? null

function approves(record: Stage06Memory): { what: string; pieces: unknown } | null {
  if (stagePhase(record) !== 'review') return null
  const row = currentRow(record)
  if (!row) return { what: record.stage.name, pieces: record.phases.map(({ api }) => api.id) }
  return { what: phaseTitle(row), pieces: [row.api.id, shownCommit(row), row.commits.length] }
}
