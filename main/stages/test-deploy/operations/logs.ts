// Gives the user the logs of a deployment: one step's for the screen, or everything as a file.

import { writeFile } from 'node:fs/promises'
import { fail, ok, type Result } from '../../../core/result'
import { shell } from '../../../core/shell'
import type { DeployStepKey, StepLine } from '../../../deploy/records'
import { slugOf } from '../../../deploy/steps/names'
import { STEP_META } from '../../../deploy/steps/table'
import { getAllRunLogs, getRunLogsWhere } from '../../../session'
import type { RunLogLine } from '../../../session/records'
import { parseLine, terminalIn } from '../../common/log'
import { clock } from '../../common/text'
import type { Stage08Memory } from '../memory'
import { runsOfDeployment } from '../record/deployments'
import { readStepLines } from '../record/load'
import { borrowedKey, eventIn, stepKey } from '../record/log'
import { versionOf } from '../record/versions'
import type { LoggedEvent } from '../records'
import { store } from '../store'

/**
 * Checks own keys, so that a word like "constructor", which objects inherit, doesn't pass for a
 * step.
 */
const isStep = (key: unknown): key is DeployStepKey =>
  typeof key === 'string' && Object.hasOwn(STEP_META, key)

/** What a step of the newest deployment has printed. */
export const stepLog = (projectId: string, key: DeployStepKey): Promise<Result<StepLine[]>> =>
  store.use(projectId, async record => {
    if (!isStep(key)) return fail('validation_failed', 'Unknown step.')
    const knownLines = record.lines.get(key) ?? []
    const [deployment] = record.deployments
    // While a step runs, the newest lines are in the record, and may not have reached the service yet.
    if (record.working?.step === key || !deployment || !runsOfDeployment(record, deployment).length) {
      // Also the answer when there is no deployment, or one without runs: there is nothing to read
      // from the service, and an empty list is no error.
      return ok(knownLines)
    }
    const read = await readStepLines(record, key)
    if (!read.ok) return fail('network_error', read.error.message)
    // An empty answer from the service doesn't hide lines that this application already has.
    return ok(read.data.length ? read.data : knownLines)
  })

/**
 * Collects the whole text before asking where to save it, so a log that can't be read ends in an
 * error and leaves no partial file. The answer is the chosen path, or null when no path was
 * chosen.
 */
export const downloadLogs = (projectId: string): Promise<Result<string | null>> =>
  store.use(projectId, async record => {
    const [deployment] = record.deployments
    const runs = deployment ? runsOfDeployment(record, deployment).toReversed() : []
    if (!deployment || !runs.length) return fail('not_found', 'There are no deployment logs yet.')

    const version = versionOf(record, deployment)
    const text = [
      `# ${record.project.name} · test deployment ${version} (${deployment.id})`,
      `# result: ${deployment.result} · created ${deployment.createdAt}`,
      '',
    ]

    for (const id of runs) {
      // A run that isn't among this stage's own is one that a phase preview has borrowed. Reading
      // it whole would bring in the implementation's lines, so those of the deployment are picked
      // out.
      const run = record.runs.find(each => each.id === id)
      const lines = run ? await getAllRunLogs(id) : await borrowedLines(id, deployment.id)
      if (!lines.ok) return lines
      text.push(
        run
          ? `## Run #${run.number} · ${run.status} · ${run.startedAt}`
          : `## Implementation stage run ${id} (a phase preview’s log)`,
        ...lines.data.flatMap(textOf),
        '',
      )
    }

    // The failed steps are summed up after the logs, with their likely causes. A step without an
    // error text just reads "failed".
    for (const { key, status, error, likelyCauses } of deployment.steps) {
      if (status === 'failed') {
        text.push(
          `## ${STEP_META[key].label}: ${error ?? 'failed'}`,
          ...likelyCauses.map(cause => `- ${cause}`),
        )
      }
    }

    return saveLogFile(record, version, text)
  })

async function saveLogFile({ project }: Stage08Memory, version: string, text: readonly string[]) {
  const path = await shell().dialogs.save({
    path: `${slugOf(project)}-deploy-${version}.log`,
    filters: [{ name: 'Log', extensions: ['log', 'txt'] }],
  })
  if (!path) return ok(null)
  // The text can end with empty entries, which separate the runs. They are trimmed to a single
  // line break.
  await writeFile(path, `${text.join('\n').trimEnd()}\n`)
  return ok(path)
}

/** A preview's lines in the implementation's run, where they stand among thousands of others. */
async function borrowedLines(run: string, deploymentId: string): Promise<Result<RunLogLine[]>> {
  const steps = Object.keys(STEP_META) as DeployStepKey[]
  // Asks at once for the deployment's events, which are in the system stream, and for the printed
  // lines of each known step, in stdout. The ids contain the deployment's id, so other previews in
  // the same run stay out.
  const reads = await Promise.all([
    getRunLogsWhere(run, { stream: 'system', toolInvocationId: borrowedKey(deploymentId) }),
    ...steps.map(key =>
      getRunLogsWhere(run, {
        stream: 'stdout',
        toolInvocationId: stepKey(key, deploymentId, { isBorrowed: true }),
      }),
    ),
  ])
  const lines: RunLogLine[] = []
  for (const read of reads) {
    if (!read.ok) return read
    lines.push(...read.data)
  }
  // The lines arrive grouped by step. Sorting by `seq` brings back the order in which the run has
  // them.
  return ok(lines.sort((one, other) => one.seq - other.seq))
}

// ── The lines of the file ────────────────────────────────────────────────────────────────────────────────────────

function clockTime(iso: string): string {
  const time = new Date(iso)
  // A time that can't be parsed still shows its clock part: "2024-13-01T10:20:30Z" has no valid
  // month, and gives "10:20:30".
  return Number.isNaN(time.getTime()) ? iso.slice(11, 19) : clock(time)
}

/**
 * One stored line can become several in the file, or none. Printed output carries a time of its
 * own for each line, while events and foreign text take the time of the stored line.
 */
function textOf({ text, ts, toolInvocationId }: RunLogLine): string[] {
  const line = parseLine(text, ts)
  if (line?.kind === 'term') {
    // From "step:push", or "deploy:<the deployment's id>:push" for a phase preview, only "push" is shown.
    const step = (toolInvocationId ?? '').replace(/^(?:step|deploy:[^:]*):/, '')
    return terminalIn<StepLine>(text).map(printed => `${printed.t}  [${step}] ${printed.text}`)
  }

  const event = line && eventIn(line)
  // What other programs have printed stays as it is. Of the application's own lines, only known events are of use here.
  let texts: string[] = []
  if (event) texts = eventLines(event)
  else if (!line) texts = [text]
  return texts.map(eventText => `${clockTime(ts)}  ${eventText}`)
}

/** For each kind of change that was undone: where it was. */
const PLACE_NAMES = {
  proxy: 'proxy',
  alias: 'address',
  dns: 'dns',
  stack: 'container',
  container: 'container',
  started: 'container',
}

function eventLines(event: LoggedEvent): string[] {
  if (event.type === 'step') {
    const { key, status, detail } = event
    return [detail ? `[${key}] ${status} · ${detail}` : `[${key}] ${status}`]
  }
  if (event.type === 'undone') {
    // An undone change that failed is told with its error, even if it is known where it should
    // have led.
    return event.undone.map(({ kind, name, to, error }) => {
      const place = `[${PLACE_NAMES[kind]}]`
      if (error) return `${place} couldn’t put ${name} back: ${error}`
      return to ? `${place} put back ${name}: ${to}` : `${place} put back ${name}`
    })
  }
  if (event.type === 'cleanup') {
    // An empty list joins to an empty string, which is falsy, so a dash is shown.
    const names = (all: readonly string[]) => all.join(', ') || '—'
    const { stopped, removed, closed = [] } = event
    return [
      `[cleanup] stopped ${names(stopped)} · removed ${names(removed)}`,
      ...closed.map(name => `[proxy] ${name}, the address before, leads nowhere any more`),
    ]
  }
  if (event.type === 'canceled') return ['canceled']
  // Events of other kinds give no lines and so leave no trace in the file.
  if (event.type !== 'diagnosis') return []
  const { summary, error, status } = event.diagnosis
  // A diagnosis without a summary shows its error, and one with neither shows its status.
  return [`[agent] ${summary ?? error ?? status}`]
}
