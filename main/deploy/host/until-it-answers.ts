// Waits for a container to answer on its port, and finds out why it doesn't.

import { setTimeout as wait } from 'node:timers/promises'
import { shellQuoted } from '../../core/process'
import { Canceled, StepError } from '../steps/errors'
import type { StepContext } from '../steps/records'
import { setupName } from '../steps/text'
import { overtaken } from './containers'
import { onHost } from './on-host'
import { whySilent } from './silence'

const LONGEST_MS = 120_000
/** The first look comes soon, and each later one after a longer wait. */
const FIRST_WAIT_MS = 300
const LONGEST_WAIT_MS = 3000
/** How long a container has to run when neither curl nor wget is on the host to ask it. */
const UNASKED_MS = 10_000
/** Docker starts a container anew when it has ended. After so many restarts, nobody waits for the next one. */
const MOST_RESTARTS = 2

/**
 * For Docker: prints "running|healthy|3|0", which is the state, the health, the number of health checks, and that of restarts.
 */
const STATE =
  '{{.State.Status}}|{{if .State.Health}}{{.State.Health.Status}}|{{len .State.Health.Log}}{{else}}|{{end}}|{{.RestartCount}}'

/** Docker’s usual pause before its first health check is 30 seconds. */
const FIRST_LOOK_MS = 35_000

/**
 * Whether the container's own health check has ended, or needn't be waited for. `looks` is how many times it has run. Some are set
 * to run only after minutes: then it is enough that the product answers.
 */
export const isWell = (health: string, looks: number, waitedMs: number): boolean =>
  health !== 'starting' || (looks === 0 && waitedMs > FIRST_LOOK_MS)

/**
 * A script for the host that prints the status of a page: 0 without an answer, "none" when the host has no program that could
 * ask.
 */
export function probeScript(port: number, path = '/', hostname = `127.0.0.1:${port}`): string {
  const address = shellQuoted(`http://127.0.0.1:${port}${path}`)
  const header = shellQuoted(`Host: ${hostname}`)
  return `if command -v curl >/dev/null; then curl -s -o /dev/null -m 4 -H ${header} -w '%{http_code}' ${address}
elif command -v wget >/dev/null; then wget -S -O /dev/null -T 4 -t 1 --header ${header} ${address} 2>&1 | awk '/HTTP\\//{code=$2} END{print code+0}'
else echo none; fi`
}

/** The status of a page as the host itself gets it: 0 without an answer, null when the host has no program that could ask. */
export async function statusOnHost(
  context: Pick<StepContext, 'host' | 'env' | 'signal' | 'add'>,
  port: number,
  path: string,
  hostname: string,
): Promise<number | null> {
  const { stdout } = await onHost(context, probeScript(port, path, hostname), { echo: false })
  return stdout.trim() === 'none' ? null : Number(stdout.trim()) || 0
}

/** Throws when the container doesn't answer. When it was just started, each of its restarts counts, and else only new ones. */
export async function untilItAnswers(
  context: StepContext,
  port: number,
  { wasJustStarted }: { wasJustStarted: boolean },
): Promise<void> {
  const { plan, signal, add, activity } = context
  const { container, host } = plan
  activity(`Waiting for ${container} to answer…`)
  const look = `docker inspect -f ${shellQuoted(STATE)} ${shellQuoted(container)}; echo '#'; ${probeScript(port)}`
  const startedAt = Date.now()
  /** Null: the first look tells. */
  let restartsBefore = wasJustStarted ? 0 : null

  for (let pause = FIRST_WAIT_MS; ; pause = Math.min(pause * 1.5, LONGEST_WAIT_MS)) {
    await wait(pause, undefined, { signal }).catch(() => {
      throw new Canceled()
    })
    const { stdout, stderr } = await onHost(context, look, { echo: false, timeoutMs: 30_000 })
    const [state = '', answer = ''] = stdout.split('#\n').map(part => part.trim())
    const [status = '', health = '', looks = '', restarts = ''] = state.split('|')

    // A later deployment needed the container's port.
    if (/no such (?:object|container)/i.test(stderr)) throw overtaken(context)
    restartsBefore ??= Number(restarts)
    if (['exited', 'dead'].includes(status) || Number(restarts) >= restartsBefore + MOST_RESTARTS) {
      throw await stopAndExplain(context)
    }
    if (health === 'unhealthy') {
      throw unhealthy(`${container} reports unhealthy (its HEALTHCHECK fails).`)
    }

    const waitedMs = Date.now() - startedAt
    if (status === 'running' && isWell(health, Number(looks), waitedMs)) {
      if (Number(answer) > 0) {
        add(`GET http://127.0.0.1:${port}/ on ${host} → ${answer}`, 'ok')
        return
      }
      if (answer === 'none' && waitedMs > UNASKED_MS) {
        add(
          `Neither curl nor wget is on ${host}: the container is running, the smoke test checks HTTP.`,
          'warn',
        )
        return
      }
    }
    if (waitedMs >= LONGEST_MS) throw await whyGivenUp(context, port, { health, answer })
  }
}

/** The error for the user when the longest wait is over. `health` and `answer` are what the last look has found. */
async function whyGivenUp(
  context: StepContext,
  port: number,
  { health, answer }: { health: string; answer: string },
): Promise<StepError> {
  const { container, containerPort } = context.plan
  // Without an answer, curl prints 000 and wget 0. With one, only the health check is missing.
  if (health === 'starting' && answer !== '000' && answer !== '0') {
    return unhealthy(`The HEALTHCHECK of ${container} hasn’t passed after 2 minutes.`)
  }
  if (context.environment === 'production') return whySilent(context, port)
  return new StepError(
    `Nothing answers on port ${containerPort} inside the container.`,
    [
      `The app listens on another port than ${containerPort} (environment setup).`,
      'It listens on 127.0.0.1 only; in a container it must listen on 0.0.0.0.',
      'It takes longer than 2 minutes to start.',
    ],
    { toolId: null, code: 'silent' },
  )
}

const unhealthy = (message: string): StepError =>
  new StepError(message, ['The health check runs before the app is ready, or checks the wrong port.'], {
    toolId: null,
    code: 'silent',
  })

/** Finds in a log that a variable is missing: "SESSION_SECRET is not set", "Missing environment variable" */
const NAMES_VARIABLE =
  /[Ee]nvironment variable|\b[A-Z][A-Z\d]*_[A-Z\d_]+\b.{0,20}\b(?:not (?:set|defined|found)|required|missing|undefined)|[Mm]issing .{0,20}\b[A-Z][A-Z\d]*_[A-Z\d_]+/
const COMPLAINS = /\b(?:\w*error|\w*exception|cannot|can’t|can't|could not|denied|refused|fatal|panic)\b/i
/** Lines of a log that give no reason by themselves: "}", "error: {", "at open (db.js:3:1)" */
const TELLS_NOTHING = /^(?:\P{L}*|\W*\w+\W*[[{(]|at .*)$/u
/** In characters. */
const LONGEST_REASON = 200

/**
 * Why a program has ended, as its log says. The reason is seldom the last line: below it, most print where in the code they were.
 */
export function lastWords(log: string): string {
  const lines = log.split('\n').flatMap(line => line.trim() || [])
  const tellingLines = lines.filter(line => !TELLS_NOTHING.test(line))
  const reason = tellingLines.findLast(line => COMPLAINS.test(line)) ?? tellingLines.at(-1) ?? lines.at(-1)
  return reason
    ? `Its log says: ${reason.slice(0, LONGEST_REASON)}`
    : 'It has printed nothing before its end.'
}

/**
 * Stops a container that has ended by itself, since Docker would start it over and over, and shows its last lines. Answers the
 * error for the user.
 */
async function stopAndExplain(context: StepContext): Promise<StepError> {
  const { plan, add } = context
  const name = shellQuoted(plan.container)
  // The exit code comes out of Docker's events: the container itself has it only until it is started again. Docker leaves out
  // what happened within the last second, unless it is asked for what is still to come.
  const until = '"$(($(date +%s) + 1))"'
  const ends = `docker events --since 10m --until ${until} --filter container=${name} --filter event=die`
  const { stdout } = await onHost(
    context,
    `${ends} --format '{{.Actor.Attributes.exitCode}}' | tail -n 1
echo '#'
docker logs --tail 30 ${name} 2>&1
docker stop -t 1 ${name} >/dev/null 2>&1 || true`,
    { echo: false },
  )
  const separator = stdout.indexOf('#\n')
  const exitCode = stdout.slice(0, separator).trim() || '?'
  const log = stdout.slice(separator + 2)
  add(`${plan.container} stopped (exit ${exitCode}). Its last lines:`, 'error')
  for (const line of log.split('\n')) {
    if (line.trim()) add(line, 'dim')
  }
  return new StepError(
    `The container exits with code ${exitCode} right after starting.`,
    [
      ...(NAMES_VARIABLE.test(log)
        ? [`A variable the app needs isn’t set (${setupName(context)} → Variables).`]
        : []),
      lastWords(log),
    ],
    { toolId: null },
  )
}
