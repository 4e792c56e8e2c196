// Starts the product's image, sees whether it keeps running, and asks it for its first page. Whatever Docker doesn't answer
// is no proof of anything.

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
const LOOKS = 8
const LOOK_EVERY_MS = 1000
const ANSWERS_MS = 45_000
const REQUEST_MS = 3000
/** By which `docker run` says that the product's own command can't be run. Any other failure is Docker's. */
const BAD_COMMANDS: readonly (number | null)[] = [126, 127]
const ASK_AGAIN_MS = 1500

export type TrialResult = Pick<CheckOutcome, 'hasLooked' | 'status' | 'summary' | 'findings'> & {
  stats?: CheckStat[]
}

export interface Trial extends Pick<CheckContext, 'signal' | 'log' | 'progress'> {
  docker: Docker
  name: string
}

export async function tryContainer(trial: Trial, runArgs: readonly string[]): Promise<TrialResult> {
  const { docker, progress } = trial
  progress('starting')
  const { code, stdout, stderr } = await docker(runArgs, { echo: true, timeoutMs: START_MS })
  if (code !== 0) {
    const failure = failedTrial('failed', 'The container didn’t start', {
      snippet: tail(`${stdout}\n${stderr}`, 10),
      fixHint: 'docker run failed before the container started; the log has Docker’s message.',
    })
    return { ...failure, hasLooked: BAD_COMMANDS.includes(code) }
  }
  const state = await watch(trial)
  if (state?.status === 'exited') return exited(trial, state)
  return state?.status === 'running' ? tryRunning(trial) : noAnswer()
}

/** What has come up answers, if it publishes a port. */
export async function tryRunning(trial: Trial): Promise<TrialResult> {
  const ports = await portsOf(trial)
  if (!ports) return noAnswer()
  if (ports[0]) return probe(trial, [ports[0], ...ports.slice(1)])
  trial.log('The container is running (it publishes no port).', 'ok')
  return passed('Image built; the container keeps running')
}

const passed = (summary: string): TrialResult => ({
  hasLooked: true,
  status: 'passed',
  summary,
  findings: [],
})

/** Docker has told what the product does wrong. */
export const failedTrial = (
  status: 'failed' | 'needs_review',
  summary: string,
  found: Partial<Found>,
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
      ...found,
    }),
  ],
})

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

/** Null when the last look got no answer. */
async function watch(trial: Trial): Promise<State | null> {
  let state: State | null = null
  for (let look = 0; look < LOOKS && !trial.signal.aborted; look++) {
    await sleep(LOOK_EVERY_MS, trial.signal)
    state = await stateOf(trial)
    if (state && !['running', 'created'].includes(state.status)) break
  }
  return state
}

interface Port {
  container: string
  host: string
}

/** "3000/tcp -> 0.0.0.0:49153" */
async function portsOf({ docker, name }: Trial): Promise<Port[] | null> {
  const { code, stdout } = await docker(['port', name])
  if (code !== 0) return null
  const mappings = stdout.matchAll(/^(\d+)\/tcp -> [\d.:[\]a-f]*:(\d+)$/gm)
  return [...mappings].map(([, container, host]) => ({ container: container!, host: host! }))
}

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
  const found = {
    title: `The container exits with code ${exitCode} right after starting`,
    snippet: await lastLines(trial, 12),
    fixHint: 'Its last log lines are above: usually a missing environment variable or a crash at startup.',
  }
  return failedTrial('failed', summary, found, stats)
}

// ── What the product answers ─────────────────────────────────────────────────────────────────────────────────────

/** A product may publish ports that speak something else: the first that answers counts. */
async function probe(trial: Trial, ports: [Port, ...Port[]]): Promise<TrialResult> {
  const { signal, log, progress } = trial
  progress('probing HTTP')
  for (const { container, host } of ports) {
    log(`GET http://127.0.0.1:${host}/ (container port ${container})`, 'cmd')
  }
  const hasEnded = async () => (await stateOf(trial))?.status === 'exited'
  const answer = await firstAnswer(ports, signal, hasEnded)
  const { container } = answer?.port ?? ports[0]
  const port: CheckStat = { label: 'Port', value: `${container}/tcp`, tone: null }
  if (!answer) {
    const state = await stateOf(trial)
    if (!state) return noAnswer()
    if (state.status === 'exited') return exited(trial, state, [port])
    const found = {
      title: `The container doesn’t answer HTTP on port ${container}`,
      snippet: await lastLines(trial, 10),
      fixHint: 'Make the server listen on 0.0.0.0 and on the port the Dockerfile EXPOSEs.',
    }
    const summary = `The container runs but doesn’t answer on port ${container}`
    return failedTrial('needs_review', summary, found, [port])
  }
  const { status } = answer
  const well = status < 500
  log(`HTTP ${status}`, well ? 'ok' : 'warn')
  const stats: CheckStat[] = [
    port,
    { label: 'HTTP', value: String(status), tone: well ? 'success' : 'warning' },
  ]
  const answers = `answers HTTP ${status}`
  if (well) return { ...passed(`Image built; the container ${answers} on port ${container}`), stats }
  const found = {
    title: `The app ${answers} on /`,
    snippet: await lastLines(trial, 10),
    fixHint: 'The server starts but fails its first request; its log lines are above.',
  }
  return failedTrial('needs_review', `The container ${answers} on port ${container}`, found, stats)
}

/** Any answer counts, a redirect too. Null: there was none, and none can come once `hasEnded`. */
async function firstAnswer(
  ports: readonly Port[],
  signal: AbortSignal,
  hasEnded: () => Promise<boolean>,
): Promise<{ port: Port; status: number } | null> {
  const latest = Date.now() + ANSWERS_MS
  while (Date.now() < latest && !signal.aborted) {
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
  const end = within(REQUEST_MS, signal)
  const response = await fetch(`http://127.0.0.1:${host}/`, { redirect: 'manual', signal: end })
  // The page itself may never end.
  await response.body?.cancel()
  return response.status
}

/** Ends early, and without an error, when the check is stopped. */
const sleep = (ms: number, signal: AbortSignal): Promise<void> =>
  wait(ms, undefined, { signal }).catch(() => {})
