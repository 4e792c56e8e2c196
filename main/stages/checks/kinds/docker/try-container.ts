// Starts the product's image, looks whether the container keeps running, and asks it for its first page.

import { setTimeout as wait } from 'node:timers/promises'
import { within } from '../../../../core/time-limit'
import type { Found } from '../../../common/records'
import type { CheckContext } from '../../definition'
import { finding, setupFinding } from '../../findings/finding'
import { tail } from '../../findings/words'
import { singleFinding } from '../../outcome'
import type { CheckOutcome, CheckStat } from '../../records'
import type { Docker } from './engine'

const START_MS = 120_000
/** How many times a container is looked at before it counts as running. */
const LOOKS = 8
const LOOK_EVERY_MS = 1000
/** How long the product may take until its first answer. */
const ANSWERS_MS = 45_000
const REQUEST_MS = 3000
/** Exit codes of `docker run` when the image's own command can't be run. All others are Docker's own failures. */
const BAD_COMMAND_CODES: readonly (number | null)[] = [126, 127]
const ASK_AGAIN_MS = 1500

export type TrialResult = Pick<CheckOutcome, 'hasLooked' | 'status' | 'summary' | 'findings'> & {
  stats?: CheckStat[]
}

/** A container that is tried out. */
export interface Trial extends Pick<CheckContext, 'signal' | 'log' | 'progress'> {
  docker: Docker
  /** The container's name. */
  name: string
}

/** `runArgs` are the arguments of `docker run`. */
export async function tryContainer(trial: Trial, runArgs: readonly string[]): Promise<TrialResult> {
  const { docker, progress } = trial
  progress('starting')
  const { code, stdout, stderr } = await docker(runArgs, { echo: true, timeoutMs: START_MS })
  if (code !== 0) {
    const failure = failedTrial('failed', 'The container didn’t start', {
      snippet: tail(`${stdout}\n${stderr}`, 10),
      fixHint: 'docker run failed before the container started; the log has Docker’s message.',
    })
    return { ...failure, hasLooked: BAD_COMMAND_CODES.includes(code) }
  }
  const state = await watch(trial)
  if (state?.status === 'exited') return exited(trial, state)
  return state?.status === 'running' ? tryRunning(trial) : noAnswer()
}

/** Asks a running container for its first page, if it publishes a port. */
export async function tryRunning(trial: Trial): Promise<TrialResult> {
  const ports = await portsOf(trial)
  if (!ports) return noAnswer()
  const [firstPort, ...otherPorts] = ports
  if (firstPort) return probe(trial, [firstPort, ...otherPorts])
  trial.log('The container is running (it publishes no port).', 'ok')
  return passed('Image built; the container keeps running')
}

const passed = (summary: string): TrialResult => ({
  hasLooked: true,
  status: 'passed',
  summary,
  findings: [],
})

/** The result when the product does something wrong. `details` complete the finding. */
export const failedTrial = (
  status: 'failed' | 'needs_review',
  summary: string,
  details: Partial<Found>,
  stats?: CheckStat[],
): TrialResult => ({
  hasLooked: true,
  status,
  summary,
  stats,
  findings: [
    finding({
      severity: status === 'failed' ? 'high' : 'medium',
      title: summary,
      rule: status === 'failed' ? 'docker.run' : 'docker.http',
      ...details,
    }),
  ],
})

/** The result when Docker itself doesn't answer any more, which says nothing of the product. */
const noAnswer = (): TrialResult =>
  singleFinding(
    setupFinding(
      'docker',
      'Docker stopped answering',
      'Start Docker again, then run Build & run again. The image was built.',
    ),
    'failed',
  )

// ── What Docker knows of the container ───────────────────────────────────────────────────────────────────────────

interface State {
  /** "running", "exited" */
  status: string
  exitCode: string
}

async function stateOf({ docker, name }: Trial): Promise<State | null> {
  const { code, stdout } = await docker([
    'inspect',
    '--format',
    '{{.State.Status}} {{.State.ExitCode}}',
    name,
  ])
  const [status, exitCode] = stdout.trim().split(' ')
  return code === 0 && status && exitCode ? { status, exitCode } : null
}

/** Looks at the container until it has ended, or has run for a while. Null: Docker gave no answer at the last look. */
async function watch(trial: Trial): Promise<State | null> {
  let state: State | null = null
  for (let look = 0; look < LOOKS && !trial.signal.aborted; look++) {
    await sleep(LOOK_EVERY_MS, trial.signal)
    state = await stateOf(trial)
    if (state && !['running', 'created'].includes(state.status)) break
  }
  return state
}

/** A port of the container, and the port of this computer that leads there. */
interface Port {
  container: string
  host: string
}

/** Docker prints a line for each port: "3000/tcp -> 0.0.0.0:49153". Null: it gave no answer. */
async function portsOf({ docker, name }: Trial): Promise<Port[] | null> {
  const { code, stdout } = await docker(['port', name])
  if (code !== 0) return null
  const mappings = stdout.matchAll(/^(\d+)\/tcp -> [\d.:[\]a-f]*:(\d+)$/gm)
  return [...mappings].map(([, container, host]) => ({ container: container!, host: host! }))
}

/** The end of the container's log. */
export async function lastLines({ docker, name }: Trial, lines: number): Promise<string | null> {
  const { stdout, stderr } = await docker(['logs', '--tail', '40', name])
  return tail(`${stdout}\n${stderr}`, lines)
}

async function exited(trial: Trial, { exitCode }: State, stats?: CheckStat[]): Promise<TrialResult> {
  const summary = `The container exited with code ${exitCode}`
  if (exitCode === '0') {
    trial.log('The container ran and exited with code 0.', 'ok')
    return { ...passed('Image built; the container ran and exited cleanly'), stats }
  }
  trial.log(`${summary}.`, 'error')
  const details = {
    title: `The container exits with code ${exitCode} right after starting`,
    snippet: await lastLines(trial, 12),
    fixHint: 'Its last log lines are above: usually a missing environment variable or a crash at startup.',
  }
  return failedTrial('failed', summary, details, stats)
}

// ── What the product answers ─────────────────────────────────────────────────────────────────────────────────────

/** Asks all ports at once, since some may speak something else than HTTP. The first one that answers counts. */
async function probe(trial: Trial, ports: [Port, ...Port[]]): Promise<TrialResult> {
  const { signal, log, progress } = trial
  progress('probing HTTP')
  for (const { container, host } of ports) {
    log(`GET http://127.0.0.1:${host}/ (container port ${container})`, 'cmd')
  }
  const hasEnded = async () => (await stateOf(trial))?.status === 'exited'
  const answer = await firstAnswer(ports, signal, hasEnded)
  return answer ? judgeAnswer(trial, answer) : judgeSilence(trial, ports[0])
}

const portStat = ({ container }: Port): CheckStat => ({
  label: 'Port',
  value: `${container}/tcp`,
  tone: null,
})

async function judgeSilence(trial: Trial, port: Port): Promise<TrialResult> {
  const stats = [portStat(port)]
  const state = await stateOf(trial)
  if (!state) return noAnswer()
  if (state.status === 'exited') return exited(trial, state, stats)
  const details = {
    title: `The container doesn’t answer HTTP on port ${port.container}`,
    snippet: await lastLines(trial, 10),
    fixHint: 'Make the server listen on 0.0.0.0 and on the port the Dockerfile EXPOSEs.',
  }
  const summary = `The container runs but doesn’t answer on port ${port.container}`
  return failedTrial('needs_review', summary, details, stats)
}

interface PortAnswer {
  port: Port
  /** The HTTP status. */
  status: number
}

async function judgeAnswer(trial: Trial, { port, status }: PortAnswer): Promise<TrialResult> {
  const isGood = status < 500
  trial.log(`HTTP ${status}`, isGood ? 'ok' : 'warn')
  const stats: CheckStat[] = [
    portStat(port),
    { label: 'HTTP', value: String(status), tone: isGood ? 'success' : 'warning' },
  ]
  const answers = `answers HTTP ${status}`
  if (isGood) {
    return { ...passed(`Image built; the container ${answers} on port ${port.container}`), stats }
  }
  const details = {
    title: `The app ${answers} on /`,
    snippet: await lastLines(trial, 10),
    fixHint: 'The server starts but fails its first request; its log lines are above.',
  }
  return failedTrial('needs_review', `The container ${answers} on port ${port.container}`, details, stats)
}

/** Asks until a port answers, with any status. Null: none has answered in time, or the container has ended. */
async function firstAnswer(
  ports: readonly Port[],
  signal: AbortSignal,
  hasEnded: () => Promise<boolean>,
): Promise<PortAnswer | null> {
  const deadline = Date.now() + ANSWERS_MS
  while (Date.now() < deadline && !signal.aborted) {
    try {
      return await Promise.any(ports.map(async port => ({ port, status: await answerOf(port, signal) })))
    } catch {
      if (await hasEnded()) return null
      await sleep(ASK_AGAIN_MS, signal)
    }
  }
  return null
}

async function answerOf({ host }: Port, signal: AbortSignal): Promise<number> {
  const timeLimit = within(REQUEST_MS, signal)
  const response = await fetch(`http://127.0.0.1:${host}/`, { redirect: 'manual', signal: timeLimit })
  // The page isn't read: it may never end, as a stream of events.
  await response.body?.cancel()
  return response.status
}

/** Ends early when the check is stopped, and without an error. */
const sleep = (ms: number, signal: AbortSignal): Promise<void> =>
  wait(ms, undefined, { signal }).catch(() => {})
