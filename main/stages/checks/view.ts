// Turns the record of the testing stage into what its screen is shown. This happens several times a second while checks run, so
// nothing here waits, and no large list is copied.

import { plural } from '../../../common/amounts'
import { countChecks, isAgentFixable, isSetup, MORE_RULE } from '../../../common/finding-rules'
import { inIntegrations, type WayOn } from '../../core/result'
import { GITHUB_HOST } from '../../git'
import { elsewhereOf, ownFile } from '../common/record'
import type { OwnView } from '../common/store-types'
import type { CheckState } from './definition'
import { rankOf } from './findings/words'
import { gateReasons, isOpenFinding, stagePhase } from './gate'
import type { Stage07Memory } from './memory'
import type { CheckView, FindingRecord, FindingView } from './records'
import { NO_REPO } from './repository/records'
import { workedSince } from './rounds'
import { hintOf } from './rows'

/** The last lines of the running terminal. Whoever opens it gets the others by `checkLog`. */
const LIVE_LINES = 400

export function view(record: Stage07Memory): OwnView<'testing'> {
  const { project, live } = record
  const buildResult = ownFile(record, record.buildResult)
  const { repository, repositoryUrl } = project.facts
  const checks = record.checks.map(row => viewCheck(record, row))
  return {
    projectName: project.name,
    runs: record.runs.toReversed(),
    phase: stagePhase(record),
    workedSince: workedSince(record),
    checks,
    counts: countChecks(checks),
    openFindings: checks.reduce((sum, { open }) => sum + open, 0),
    gateReasons: gateReasons(record),
    working: record.working,
    live: live && { ...live, lines: live.lines.slice(-LIVE_LINES) },
    fixQueue: record.queue.flatMap(job => (job.kind === 'fix' ? job.findingId : [])),
    commit: record.commit,
    base: record.base,
    checkout: record.checkout?.display ?? null,
    repository: repository ?? '',
    repositoryUrl: repositoryPage(record) ?? (repositoryUrl || null),
    buildResult: buildResult && { artifactId: buildResult.id, version: buildResult.currentVersion },
    costUsd: Math.round(totalCost(record) * 100) / 100,
    gitError: record.gitError,
    pending: record.pending,
    usersFiles: record.usersFiles,
    error: record.error?.message ?? null,
    missingRepository: record.missingRepository,
    planned: record.defs.map(({ key, name, tool }) => ({
      key,
      name,
      tool: tool(record.repo ?? NO_REPO, record.agentName),
    })),
    featuresDoc: record.featuresDoc,
    testing: record.policy,
  }
}

/** The cost of every attempt and every fix of the run, in US dollars. */
export function totalCost({ checks, fixes }: Pick<Stage07Memory, 'checks' | 'fixes'>): number {
  const sum = [...checks, ...fixes.values()].reduce((total, { costUsd }) => total + costUsd, 0)
  return Number(sum.toFixed(6))
}

/** A check that was cut off still has the status "running", since nobody could write that it has ended. It is shown as waiting. */
const statusOf = (record: Stage07Memory, { status }: CheckState) =>
  status === 'running' && !record.working && !elsewhereOf(record) ? 'queued' : status

// ── Checks ───────────────────────────────────────────────────────────────────────────────────────────────────────

export function viewCheck(record: Stage07Memory, row: CheckState): CheckView {
  const { key, name, toolId } = row.def
  const status = statusOf(record, row)
  const { id, tool, summary, progress, durationMs, startedAt, canceled, output, config, costUsd } = row
  const findings = inOrder(row.findings).map(finding => viewFinding(record, row, finding))
  const open = row.findings.filter(isOpenFinding).length
  return {
    key,
    id,
    name,
    toolId,
    tool,
    status,
    summary,
    sub: subOf(record, { ...row, status }, open),
    progress,
    durationMs,
    startedAt,
    canceled,
    hasLooked: !row.provisional.length,
    isOfProduct: row.isOfProduct,
    findings,
    open,
    output,
    config,
    costUsd,
  }
}

/** What the row says below the check's name. `open` is the number of open findings. */
function subOf({ repo, featuresDoc }: Stage07Memory, row: CheckState, open: number): string {
  const { def, status, canceled, findings, tool, sub } = row
  if (canceled) return 'Canceled'
  if (status === 'queued') return def.queued?.(repo ?? NO_REPO, featuresDoc) ?? tool
  if (status === 'running') return sub ?? tool
  if (open) return plural(open, 'finding')
  if (findings.length) return `${plural(findings.length, 'finding')} resolved`
  // A text that counts findings is out of date: there are none any more.
  return sub && !sub.includes('finding') ? sub : tool
}

// ── Findings ─────────────────────────────────────────────────────────────────────────────────────────────────────

/** Where the user can mend what no agent can, or what has kept an agent from fixing the finding. Null: nowhere in particular. */
function wayToMend(
  record: Stage07Memory,
  { toolId }: CheckState['def'],
  { id, rule }: FindingRecord,
): WayOn | null {
  if (isSetup(rule)) return inIntegrations(toolId)
  return isAgentFixable(rule) ? (record.fixes.get(id)?.way ?? null) : null
}

const byName = new Intl.Collator().compare

/** A finding such as "12 more ESLint problems". */
const standsForOthers = ({ rule }: FindingRecord) => rule === MORE_RULE

/** Open findings first, then the most severe. "12 more ESLint problems" comes behind those that are listed. */
const inOrder = (findings: readonly FindingRecord[]): FindingRecord[] =>
  findings.toSorted(
    (one, other) =>
      Number(isOpenFinding(other)) - Number(isOpenFinding(one)) ||
      Number(standsForOthers(one)) - Number(standsForOthers(other)) ||
      rankOf(one) - rankOf(other) ||
      byName(one.file ?? '', other.file ?? '') ||
      (one.line ?? 0) - (other.line ?? 0),
  )

const viewFinding = (record: Stage07Memory, row: CheckState, finding: FindingRecord): FindingView => ({
  ...finding,
  fixHint: hintOf(row, finding),
  check: row.def.key,
  fixable: isAgentFixable(finding.rule),
  fix: record.fixes.get(finding.id) ?? null,
  way: wayToMend(record, row.def, finding),
  url: filePage(record, finding),
})

// ── On the repository's website ──────────────────────────────────────────────────────────────────────────────────

const repositoryPage = ({ github }: Stage07Memory): string | null =>
  github && `https://${GITHUB_HOST}/${github}`

export const commitPage = (record: Stage07Memory): string | null =>
  record.github && record.commit && `${repositoryPage(record)}/commit/${record.commit.sha}`

function filePage(record: Stage07Memory, { file, line }: FindingRecord): string | null {
  if (!record.github || !record.commit || !file) return null
  const path = file.split('/').map(encodeURIComponent).join('/')
  const anchor = line ? `#L${line}` : ''
  return `${repositoryPage(record)}/blob/${record.commit.sha}/${path}${anchor}`
}
