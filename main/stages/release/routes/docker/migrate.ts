// The second step of a release: runs the new version's migrations on production's data. They run in a container of their own on the host,
// and go on when this computer or the connection is gone. Two at once could ruin the data, so the next release waits for them.

import { randomUUID } from 'node:crypto'
import { shellQuoted } from '../../../../core/process'
import { newVariables, runArguments, throwIfNotWritten } from '../../../../deploy/host/given'
import { migratesLabel, migrationsName, untilMigrated } from '../../../../deploy/host/migrations'
import { onHost, uncancelable } from '../../../../deploy/host/on-host'
import { freeData } from '../../../../deploy/host/start-container'
import { StepError, throwIfCanceled } from '../../../../deploy/steps/errors'
import { shortHash } from '../../../../deploy/steps/names'
import type { DeployPlan, StepResult } from '../../../../deploy/steps/records'
import { type Pace, withRetry } from '../../../../deploy/steps/retry'
import { slowDigest } from '../../../../deploy/steps/slow-digest'
import { lineLevel, tail } from '../../../../deploy/steps/text'
import type { ReleaseContext } from '../records'

/** How long one connection waits for the migrations, in milliseconds. Then a new one is made: nobody knows how long they take. */
const WAIT_MS = 600_000
const START_MS = 120_000
/** It doesn't show the command: the whole team reads this, and the command may have a password in it. */
const PASSED: StepResult = { detail: 'Migrations run → exit 0', used: true }
const FORMAT = '{{.State.Status}}|{{index .Config.Labels "plovin.migration"}}'

/** The command is handed over in a variable, since all users of the host can read command lines, even those inside of containers. */
const COMMAND_VARIABLE = 'PLOVIN_MIGRATION'
const RUN_COMMAND = `command=$${COMMAND_VARIABLE}; unset ${COMMAND_VARIABLE}; eval "$command"`

/** `secondMs`: how long a second takes. Tests have shorter ones. */
export async function migrate(context: ReleaseContext, { secondMs = 1000 }: Pace = {}): Promise<StepResult> {
  const { plan, mode, migrationCommand, add } = context
  const skipped = async (detail: string): Promise<StepResult> => {
    // The live version may have been stopped for the migrations of an earlier release. They have to end before it can start again.
    if (plan.changes.some(({ kind }) => kind === 'container')) await untilMigrated(context)
    return { skipped: true, detail: `${detail}: skipped` }
  }
  if (mode === 'rollback') return skipped('A rollback doesn’t undo migrations')
  if (mode === 'redeploy') return skipped('A redeploy of the live version doesn’t run its migrations again')
  if (!migrationCommand) return skipped('No migration command in the production setup')

  const container = migrationsName(context)
  const mark = markOf(context, migrationCommand)
  // Each round waits for migrations that run already, or starts its own. It ends with the exit code of its own.
  for (;;) {
    const existing = await findMigrations(context, container)
    if (existing) {
      const isOwn = existing.mark === mark
      if (existing.isRunning) {
        const advice = `If they hang, end them there: docker stop ${container}`
        add(`Migrations are running on ${plan.host} already: waiting for them. ${advice}`, 'warn')
      }
      // If an earlier release's migrations have ended, their output isn't needed any more.
      const code = existing.isRunning || isOwn ? await waitForExit(context, container, secondMs) : null
      if (code === 0 && isOwn) return PASSED
      if (isOwn) await noteMigrations(context, 'failed')
      await onHost(context, `docker rm ${shellQuoted(container)}`, { echo: false })
    }
    const hasBegun = await beginMigrations(context, container, { mark, command: migrationCommand, secondMs })
    // Another computer was quicker: the next round waits for its migrations.
    if (!hasBegun) continue
    const code = await waitForExit(context, container, secondMs)
    if (code === 0) return PASSED
    await noteMigrations(context, 'failed')
    throw new StepError(`The migrations failed: exit ${code}`, [
      'The migration command is wrong for this image (production setup).',
      'The database rejected a migration: its output is above.',
    ])
  }
}

/** Notes what has become of production's data, so that it is known also when the application is gone. */
async function noteMigrations({ plan, savePlan }: ReleaseContext, now: DeployPlan['migrations']) {
  plan.migrations = now
  await savePlan()
}

/** Stands for the release, its command and its setup. By this mark, a retry recognises the migrations that it has started before. */
const markOf = ({ deployment, setup }: ReleaseContext, command: string): string =>
  shortHash([deployment.id, slowDigest([command, setup?.env ?? {}]), setup?.extraHosts ?? []])

/** The container of migrations that were started before. Null: there is none. */
async function findMigrations(context: ReleaseContext, container: string) {
  const inspect = `docker container inspect --format ${shellQuoted(FORMAT)} ${shellQuoted(container)}`
  // A container that was only created and never started has changed nothing, so it is removed.
  const { stdout } = await onHost(
    context,
    `${inspect} 2>/dev/null | grep -v '^created' || docker rm ${shellQuoted(container)} >/dev/null 2>&1 || true`,
    { echo: false },
  )
  const [state = '', mark = ''] = stdout.trim().split('|')
  return state ? { isRunning: state === 'running', mark } : null
}

/** Starts the migrations. Answers false when others were started in the same moment. */
async function beginMigrations(
  context: ReleaseContext,
  container: string,
  { mark, command, secondMs }: { mark: string; command: string; secondMs: number },
): Promise<boolean> {
  const { plan, setup, add } = context
  // The live version may have to stop first: its database may be a file, or run inside its container.
  await freeData(context)
  const runOptions = await runArguments(
    context,
    newVariables(container, { ...setup?.env, [COMMAND_VARIABLE]: command }),
  )
  const run = [
    `docker run -d --name ${shellQuoted(container)}`,
    // Labels of its own, so that this container isn't taken for a version of the product.
    `--label ${shellQuoted(migratesLabel(context))}`,
    `--label ${shellQuoted(`plovin.migration=${mark}`)}`,
    ...runOptions.args,
    'sh -c',
    shellQuoted(RUN_COMMAND),
  ].join(' ')
  add(run, 'cmd')
  // Afterwards the files with the variables are emptied: the container has read them by then.
  const input = `${runOptions.prepare}\n${run}\ncode=$?\n${newVariables(container, {}).files}\nexit $code\n`
  const before = plan.migrations
  await noteMigrations(context, 'begun')
  // A cancel doesn't interrupt the start. What puts the live version back afterwards looks for running migrations first.
  const start = () => onHost(uncancelable(context), 'sh -s', { echo: false, input, timeoutMs: START_MS })
  // After a lost connection the container may be there all the same: then the next attempt finds that its name is taken.
  const { code, stdout, stderr } = await untilReached(context, start, secondMs)
  const runsAlready = /is already in use by container/.test(stderr)
  // These haven't begun. But what an earlier attempt has changed in production's data is still there.
  if (code !== 0 && !runsAlready) await noteMigrations(context, before)
  throwIfCanceled(context.signal)

  throwIfNotWritten(context, { stdout, stderr })
  if (code === 0) return true
  if (runsAlready) return false
  throw new StepError(
    `The migrations can’t be started on ${plan.host}: ${tail(stderr, 1) || `exit ${code}`}`,
    ['The migration command is wrong for this image (production setup).'],
  )
}

/**
 * Shows what the migrations print until they have ended, and answers their exit code. A cancel ends only the waiting, not the migrations.
 */
async function waitForExit(context: ReleaseContext, container: string, secondMs: number): Promise<number> {
  const { plan, activity, add } = context
  const name = shellQuoted(container)
  /** Thrown when one connection has waited for WAIT_MS. */
  const stillRunning = new StepError('They still run.')
  // After a new connection, only new lines are shown.
  let tailLines = 'all'
  // Marks the line with the exit code. It is random, so nothing that the migrations print can look like it.
  const exitMark = `#${randomUUID()} `
  const attempt = async () => {
    // The first `echo` ends the migrations' last line, in case they haven't.
    const command = `docker logs --follow --tail ${tailLines} ${name} 2>&1; echo; echo "${exitMark}$(docker wait ${name})"`
    let exit = ''
    const { code } = await onHost(context, command, {
      echo: false,
      isPrivate: true,
      timeoutMs: WAIT_MS,
      late: stillRunning,
      onLine(_, line) {
        tailLines = '0'
        if (line.startsWith(exitMark)) exit = line.slice(exitMark.length)
        else if (line.trim()) add(line, lineLevel(line))
      },
    })
    if (exit) return Number(exit)

    const message = `The migrations are gone from ${plan.host}.`
    throw new StepError(message, [], { toolId: 'docker', unreachable: code !== 0 })
  }
  for (;;) {
    activity('Waiting for the migrations…')
    try {
      return await untilReached(context, attempt, secondMs)
    } catch (error) {
      if (error !== stillRunning) throw error
    }
  }
}

const isUnreachable = (error: unknown): error is StepError =>
  error instanceof StepError && error.failure.unreachable === true

/** Does some work on the host, and repeats it when the connection is lost: what was begun there goes on meanwhile. */
async function untilReached<T>(
  context: ReleaseContext,
  work: () => Promise<T>,
  secondMs: number,
): Promise<T> {
  const { plan, add } = context
  const onFirstError = () =>
    add(`The connection to ${plan.host} broke off: what has begun there goes on.`, 'warn')
  try {
    return await withRetry(context, work, { transient: isUnreachable, onFirstError, secondMs })
  } catch (error) {
    if (!isUnreachable(error)) throw error
    const causes = ['The migrations may go on there: a retry waits for them.', ...error.causes]
    throw new StepError(error.message, causes, { ...error.failure, goesOn: true })
  }
}
