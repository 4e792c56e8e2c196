// Runs a check once: shows its terminal, saves its findings, and logs its outcome. Whatever goes wrong in the check is an outcome, too.

import { ERROR_RULE } from '../../../../common/finding-rules'
import { someOf } from '../../../../common/texts'
import { redact } from '../../../core/process'
import { messageOf } from '../../../core/result'
import { checkCode, noteFindings } from '../../../git'
import { noteSuccessfulUse } from '../../../integrations'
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
import { failedSince, isOpenFinding } from '../gate'
import type { Stage07Memory } from '../memory'
import { configOf, fullOutput } from '../outcome'
import type { CheckOutcome, LineLevel, OutputLine, Verdict } from '../records'
import { CANCELED, markCanceled } from '../rows'
import { log, store, workOn } from '../store'
import { contextOf, type Place, stepMs } from './context'
import { withFullDisk } from './full-disk'
import { keepFindings } from './keep-findings'
import { type AddLine, withTerminal } from './terminal'

const LONGEST_SUMMARY = 300

/** The last line of a check's terminal begins with this sign, and has this level. */
const CLOSING_LINE: Record<Verdict, { sign: string; level: LineLevel }> = {
  passed: { sign: '✓', level: 'ok' },
  needs_review: { sign: '⚠', level: 'warn' },
  failed: { sign: '✗', level: 'error' },
}

export async function runCheck(
  record: Stage07Memory,
  drive: Drive,
  place: Place,
  row: CheckState,
): Promise<void> {
  const { key } = row.def
  const startedAt = Date.now()
  const lines: OutputLine[] = []
  showAsRunning(record, row, lines)
  const checkId = await noteRunning(record, drive, row)
  const attempt = row.attempt + 1
  log(record, drive.run, { type: 'check-start', key, checkId, attempt })

  const terminal = {
    key: `check:${key}`,
    title: `${key === 'llm_review' ? commandName(record.agentName) : key} · live`,
    lines,
    logKey: `check:${key}:${attempt}`,
  }
  await withTerminal(record, drive, terminal, async add => {
    const result = await resultOf(record, drive, place, row, lines, add)
    const durationMs = Date.now() - startedAt
    if (isStopped(drive)) {
      add('Canceled.', 'warn')
      markCanceled(row)
      row.durationMs = durationMs
      updateCheckLater(record, checkId, { ...CANCELED, durationMs })
      return
    }
    await keepResult(record, drive, place, row, { ...result, checkId, attempt, durationMs }, add)
  })
}

function showAsRunning(record: Stage07Memory, row: CheckState, lines: OutputLine[]): void {
  const { def } = row
  row.status = 'running'
  // The line below the check's name: "vs PRODUCT.md"
  row.sub = record.repo && def.queued ? def.queued(record.repo, record.featuresDoc) : null
  row.summary = null
  row.progress = null
  row.canceled = false
  row.lines = lines
  workOn(record, { activity: `${def.name} · running…` })
}

interface AttemptResult {
  outcome: CheckOutcome
  /** Identifies the state of the code that the check has seen. */
  code: string | null
  /** Paths in the checkout that the check has written. */
  wrote: string[]
  /** The check has left out the user's files that aren't part of the product. */
  isOfProduct: boolean
}

/** Runs the check in the checkout. When that throws, or takes too long, the outcome says so. */
async function resultOf(
  record: Stage07Memory,
  drive: Drive,
  { tree, reports }: Place,
  row: CheckState,
  lines: readonly OutputLine[],
  add: AddLine,
): Promise<AttemptResult> {
  const { def } = row
  let isLate = false
  const onLimit = () => {
    isLate = true
  }
  let isOfProduct = false
  const onLeavingOut = () => {
    isOfProduct = true
  }
  const context = contextOf(record, drive, { tree, reports }, row, { add, onLimit, onLeavingOut })
  const { onlyReads } = def
  // What changes in the folder while a check only reads is the user's doing: it is no loss.
  const writes = onlyReads ? () => null : undefined
  const runDefinition = async () => {
    try {
      const { result, stashed } = await tree.guard(def.name, () => def.run(context), writes)
      if (stashed) add(`Kept in git stash: ${stashed}`, 'warn')
      return result
    } catch (error) {
      if (!drive.signal.aborted) context.log(messageOf(error), 'error')
      return couldntRun(row, context.display, messageOf(error), lines)
    }
  }
  const checked = await checkCode(targetOf(record), runDefinition, {
    env: drive.env,
    onlyReads,
    failedSince: failedSince(record),
    foundIn: record.checks.flatMap(({ findings }) =>
      findings.filter(isOpenFinding).flatMap(({ file }) => file ?? []),
    ),
  })
  const { result, code, wrote, changedByUser } = checked
  if (changedByUser.length) add(`Changed meanwhile, and maybe not seen: ${someOf(changedByUser)}`, 'warn')
  const outcome = isLate
    ? withTimeLimit(result, row, stepMs(record), lines)
    : await withFullDisk(result, tree.path, lines)
  return { outcome, code, wrote, isOfProduct }
}

interface FinishedAttempt extends AttemptResult {
  checkId: string
  attempt: number
  durationMs: number
}

/** Saves the findings, logs the outcome, and shows it in the row. */
async function keepResult(
  record: Stage07Memory,
  drive: Drive,
  { tree }: Place,
  row: CheckState,
  { outcome, code, wrote, isOfProduct, checkId, attempt, durationMs }: FinishedAttempt,
  add: AddLine,
): Promise<void> {
  const { def } = row
  const { status, review, hasLooked, costUsd = 0 } = outcome
  const summary = redact(outcome.summary)
  const reportedIds = await keepFindings(record, drive, row, checkId, outcome, tree.path)
  const openFindings = row.findings.filter(isOpenFinding)
  if (hasLooked && openFindings.length) {
    await noteFindings(
      targetOf(record),
      openFindings.flatMap(({ file }) => file ?? []),
    )
  }
  const lostIds = lostTestIds(row, outcome)
  const config = { ...outcome.config }
  // Colleagues read the log, too, and have the checkout in another folder.
  config.command = config.command?.replaceAll(`${tree.path}/`, '') ?? null

  const { sign, level } = CLOSING_LINE[status]
  add(`${sign} ${summary}`, level)

  log(record, drive.run, {
    type: 'check',
    key: def.key,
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
    ...(isOfProduct && { isOfProduct }),
    // Without a look at the code, the findings only say why there was none, as "Docker isn’t running". The next attempt replaces them.
    blind: hasLooked ? [] : reportedIds,
    ...(lostIds.length && { lost: lostIds }),
  })
  row.status = status
  row.summary = summary
  row.durationMs = durationMs
  row.progress = null

  // Marks the tool as used. The review's agent does that itself.
  if (hasLooked && !review) noteSuccessfulUse(def.toolId)
  // Sent after the event: another computer that reads "passed" finds in the log which code that is about.
  updateCheckLater(record, checkId, { status, summary: summary.slice(0, LONGEST_SUMMARY), durationMs })
}

/** Ids of the open findings whose failed tests no longer run, so that nothing shows whether they are mended. */
function lostTestIds({ findings }: CheckState, { lostTests }: CheckOutcome): string[] {
  const prints = new Set(lostTests?.map(fingerprint))
  return findings
    .filter(finding => isOpenFinding(finding) && prints.has(fingerprint(finding)))
    .map(({ id }) => id)
}

/** Called when the attempt itself has broken off, as when its findings couldn't be saved. */
export function failCheck(record: Stage07Memory, row: CheckState, message: string): void {
  const summary = `${row.def.name} couldn’t finish: ${message}`
  row.status = 'failed'
  row.summary = summary
  row.progress = null
  if (row.id) {
    updateCheckLater(record, row.id, { status: 'failed', summary: summary.slice(0, LONGEST_SUMMARY) })
  }
}

/** The service gets the change in the background, even if it can't be reached now. */
const updateCheckLater = (
  record: Stage07Memory,
  checkId: string,
  change: Partial<Pick<RunCheck, 'status' | 'summary' | 'durationMs'>>,
): void => store.post(record, { method: 'PATCH', path: path`/checks/${checkId}`, body: change })

/** Tells the pipeline service that the check runs, and answers the id of its record there. */
async function noteRunning(record: Stage07Memory, { run }: Drive, row: CheckState): Promise<string> {
  // A new run may still be making the check's record, or reading the last review, which this one goes on from.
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
  const created = await createCheck(runId, { toolId, name, status })
  if (!created.ok) throw new Error(`Couldn’t create the ${name} check: ${created.error.message}`)
  return created.data.id
}

/** The agent's command, as a terminal's title has it: "claude-code" */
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

/** A program of the check ran into the time limit, so its findings may be incomplete: that it was too slow takes their place. */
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
