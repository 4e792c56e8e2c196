// One attempt of one check: runs it, shows it, and tells what it came to. Whatever goes wrong in it is a result.

import { ERROR_RULE } from '../../../../common/finding-rules'
import { someOf } from '../../../../common/texts'
import { redact } from '../../../core/process'
import { messageOf } from '../../../core/result'
import { checkCode } from '../../../git'
import { used } from '../../../integrations'
import { path } from '../../../session'
import type { RunCheck } from '../../../session/records'
import { createCheck } from '../../build'
import type { Drive } from '../../common/drive'
import { targetOf } from '../../common/record'
import { isStopped } from '../../common/work'
import type { CheckState } from '../definition'
import { finding, timeoutFinding } from '../findings/finding'
import { fingerprint } from '../findings/fingerprint'
import { minutesText, tail } from '../findings/words'
import type { Stage07Memory } from '../memory'
import { configOf, fullOutput } from '../outcome'
import type { CheckOutcome, FindingRecord, LineLevel, OutputLine, Verdict } from '../records'
import { CANCELED } from '../rows'
import { log, store, workOn } from '../store'
import { contextOf, type Place, stepMs } from './context'
import { keepFindings } from './keep-findings'
import { withTerminal } from './terminal'

const LONGEST_SUMMARY = 300
const ENDS: Record<Verdict, [string, LineLevel]> = {
  passed: ['✓', 'ok'],
  needs_review: ['⚠', 'warn'],
  failed: ['✗', 'error'],
}

export async function runCheck(
  record: Stage07Memory,
  drive: Drive,
  place: Place,
  row: CheckState,
): Promise<void> {
  const { def } = row
  const { run } = drive
  const { key, name } = def
  const startedAt = Date.now()
  const lines: OutputLine[] = []
  const sub = record.repo && def.queued ? def.queued(record.repo, record.featuresDoc) : null
  row.status = 'running'
  row.sub = sub
  row.summary = null
  row.progress = null
  row.canceled = false
  row.lines = lines
  workOn(record, { activity: `${name} · running…` })
  const checkId = await sayItRuns(record, drive, row)
  const attempt = row.attempt + 1
  log(record, run, { type: 'check-start', key, checkId, attempt })
  const live = {
    key: `check:${key}`,
    title: `${key === 'llm_review' ? commandName(record.agentName) : key} · live`,
    lines,
  }
  await withTerminal(record, drive, { ...live, logged: `check:${key}:${attempt}` }, async add => {
    let isLate = false
    const onLimit = () => {
      isLate = true
    }
    const context = contextOf(record, drive, place, row, { add, onLimit })
    const attempted = () =>
      place.tree
        .guard(name, () => def.run(context))
        .then(
          ({ result, stashed }) => {
            if (stashed) add(`Kept in git stash: ${stashed}`, 'warn')
            return result
          },
          error => {
            if (!drive.signal.aborted) context.log(messageOf(error), 'error')
            return couldntRun(row, context.display, messageOf(error), lines)
          },
        )
    const { onlyReads } = def
    const checked = await checkCode(targetOf(record), attempted, { env: drive.env, onlyReads })
    const { result: given, code, wrote, others } = checked
    if (others.length) add(`Changed meanwhile, and maybe not seen: ${someOf(others)}`, 'warn')
    const durationMs = Date.now() - startedAt
    if (isStopped(drive)) {
      add('Canceled.', 'warn')
      Object.assign(row, { ...CANCELED, durationMs, progress: null })
      updateCheckLater(record, checkId, { ...CANCELED, durationMs })
      return
    }
    const outcome = isLate ? withTimeLimit(given, row, stepMs(record), lines) : given
    const { status, review, hasLooked: looked, costUsd = 0 } = outcome
    const summary = redact(outcome.summary)
    const blind = await keepFindings(record, drive, row, checkId, outcome, place.tree.path)
    const gone = new Set(outcome.lostTests?.map(fingerprint))
    const isLost = (each: FindingRecord) => each.resolution === 'open' && gone.has(fingerprint(each))
    const lost = row.findings.filter(isLost).map(({ id }) => id)
    const config = { ...outcome.config }
    config.command = config.command?.replaceAll(`${place.tree.path}/`, '') ?? null
    add(`${ENDS[status][0]} ${summary}`, ENDS[status][1])
    log(record, run, {
      type: 'check',
      key,
      checkId,
      attempt,
      tool: outcome.tool ?? row.tool,
      status,
      summary,
      sub: outcome.sub ?? null,
      durationMs,
      output: fullOutput(outcome),
      config,
      costUsd,
      ...(review && { review }),
      code,
      wrote,
      blind: looked ? [] : blind,
      ...(lost.length && { lost }),
    })
    row.status = status
    row.summary = summary
    row.durationMs = durationMs
    row.progress = null
    // The review's agent tells of itself.
    if (looked && !review) used(def.toolId)
    // Behind its event: whoever reads that it has passed, knows on what.
    updateCheckLater(record, checkId, { status, summary: summary.slice(0, LONGEST_SUMMARY), durationMs })
  })
}

/** The check hasn't come to a result. */
export function failCheck(record: Stage07Memory, row: CheckState, message: string): void {
  const summary = `${row.def.name} couldn’t finish: ${message}`
  row.status = 'failed'
  row.summary = summary
  row.progress = null
  if (row.id) {
    updateCheckLater(record, row.id, { status: 'failed', summary: summary.slice(0, LONGEST_SUMMARY) })
  }
}

const updateCheckLater = (
  record: Stage07Memory,
  checkId: string,
  change: Partial<Pick<RunCheck, 'status' | 'summary' | 'durationMs'>>,
): void => store.post(record, { method: 'PATCH', path: path`/checks/${checkId}`, body: change })

/** Gives the id of its record. */
async function sayItRuns(record: Stage07Memory, { run }: Drive, row: CheckState): Promise<string> {
  // The check's record is being made, or what the review goes on from is being read.
  if (!row.id || row.def.key === 'llm_review') await record.runPreparation
  if (row.id) updateCheckLater(record, row.id, { status: 'running', summary: 'Running…' })
  else row.id = await createCheckRecord(run.id, row, 'running')
  return row.id
}

export async function createCheckRecord(
  runId: string,
  { def: { toolId, name } }: CheckState,
  status: 'queued' | 'running',
): Promise<string> {
  const made = await createCheck(runId, { toolId, name, status })
  if (!made.ok) throw new Error(`Couldn’t create the ${name} check: ${made.error.message}`)
  return made.data.id
}

/** "claude-code" */
export const commandName = (product: string): string => product.toLowerCase().replaceAll(' ', '-')

// ── What went wrong ──────────────────────────────────────────────────────────────────────────────────────────────

const textOf = (lines: readonly OutputLine[]) => lines.map(({ text }) => text).join('\n')

const couldntRun = (
  { def: { key, name }, tool }: CheckState,
  display: string,
  message: string,
  lines: readonly OutputLine[],
): CheckOutcome => ({
  hasLooked: false,
  status: 'failed',
  summary: `${name} couldn’t run`,
  findings: [
    finding({
      severity: 'high',
      title: `${name} couldn’t run: ${message}`,
      rule: `${ERROR_RULE}.${key}`,
      snippet: tail(textOf(lines), 8),
    }),
  ],
  config: configOf({ display }, tool),
})

/** What it had found until then may be less than there is. */
function withTimeLimit(
  outcome: CheckOutcome,
  { def: { key, name } }: CheckState,
  limitMs: number,
  lines: readonly OutputLine[],
): CheckOutcome {
  if (outcome.status === 'passed') return outcome
  return {
    ...outcome,
    hasLooked: false,
    status: 'failed',
    summary: `${name} didn’t finish in ${minutesText(limitMs)} (the time limit)`,
    findings: [timeoutFinding(key, name, limitMs, tail(textOf(lines), 10))],
  }
}
