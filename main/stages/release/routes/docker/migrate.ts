// The second step: brings production's data to where the new version needs it. The container that does it works on whatever
// happens to this computer or to the connection, so whoever comes next waits for it: two at once could ruin the data.

import { randomUUID } from 'node:crypto'
import { shellQuoted } from '../../../../core/process'
import { newVariables, runArguments, throwIfNotWritten } from '../../../../deploy/host/given'
import { migratesLabel, migrationsName, untilMigrated } from '../../../../deploy/host/migrations'
import { onHost, uncancelable } from '../../../../deploy/host/on-host'
import { freeData } from '../../../../deploy/host/start-container'
import { StepError, throwIfCanceled } from '../../../../deploy/steps/errors'
import { shortHash } from '../../../../deploy/steps/names'
import type { StepResult } from '../../../../deploy/steps/records'
import { withRetry } from '../../../../deploy/steps/retry'
import { slowDigest } from '../../../../deploy/steps/slow-digest'
import { lineLevel, tail } from '../../../../deploy/steps/text'
import type { ReleaseContext } from '../records'

/** How long one connection waits. Nobody knows how long the migrations take. */
const WAIT_MS = 600_000
const START_MS = 120_000
/** The command may have a password in it, and the team reads this. */
const PASSED: StepResult = { detail: 'Migrations run → exit 0', used: true }
const FORMAT = '{{.State.Status}}|{{index .Config.Labels "plovin.migration"}}'

/** Others on the host can read the command lines, also those inside of containers. */
const COMMAND = 'PLOVIN_MIGRATION'
const RUNS_IT = `command=$${COMMAND}; unset ${COMMAND}; eval "$command"`

export async function migrate(context: ReleaseContext, { secondMs = 1000 } = {}): Promise<StepResult> {
  const { plan, mode, migrationCommand, add } = context
  const skipped = async (detail: string): Promise<StepResult> => {
    // The live version had to stop for those of an earlier release, and hasn't come back yet.
    if (plan.changes.some(({ kind }) => kind === 'container')) await untilMigrated(context)
    return { skipped: true, detail: `${detail}: skipped` }
  }
  if (mode === 'rollback') return skipped('A rollback doesn’t undo migrations')
  if (mode === 'redeploy') return skipped('A redeploy of the live version doesn’t run its migrations again')
  if (!migrationCommand) return skipped('No migration command in the production setup')

  const container = migrationsName(context)
  const mark = markOf(context, migrationCommand)
  for (;;) {
    const there = await lookFor(context, container)
    if (there) {
      const isOwn = there.mark === mark
      if (there.isRunning) {
        const way = `If they hang, end them there: docker stop ${container}`
        add(`Migrations are running on ${plan.host} already: waiting for them. ${way}`, 'warn')
      }
      // What an earlier release has printed is no news.
      const code = there.isRunning || isOwn ? await exitOf(context, container, secondMs) : null
      if (code === 0 && isOwn) return PASSED
      await onHost(context, `docker rm ${shellQuoted(container)}`, { echo: false })
    }
    // Somebody else may have been quicker.
    if (!(await begin(context, container, { mark, command: migrationCommand, secondMs }))) continue
    const code = await exitOf(context, container, secondMs)
    if (code === 0) return PASSED
    throw new StepError(`The migrations failed: exit ${code}`, [
      'The migration command is wrong for this image (production setup).',
      'The database rejected a migration: its output is above.',
    ])
  }
}

/** By it, a retry knows that what it finds was its own. */
const markOf = ({ deployment, setup }: ReleaseContext, command: string): string =>
  shortHash([deployment.id, slowDigest([command, setup?.env ?? {}]), setup?.extraHosts ?? []])

async function lookFor(context: ReleaseContext, container: string) {
  const inspect = `docker container inspect --format ${shellQuoted(FORMAT)} ${shellQuoted(container)}`
  // One that was never started says nothing about the data.
  const { stdout } = await onHost(
    context,
    `${inspect} 2>/dev/null | grep -v '^created' || docker rm ${shellQuoted(container)} >/dev/null 2>&1 || true`,
    { echo: false },
  )
  const [state = '', mark = ''] = stdout.trim().split('|')
  return state ? { isRunning: state === 'running', mark } : null
}

/** Answers false when there is one already. */
async function begin(
  context: ReleaseContext,
  container: string,
  { mark, command, secondMs }: { mark: string; command: string; secondMs: number },
): Promise<boolean> {
  const { plan, setup, add } = context
  // A database may be a file, or start along with them.
  await freeData(context)
  const given = await runArguments(context, newVariables(container, { ...setup?.env, [COMMAND]: command }))
  const run = [
    `docker run -d --name ${shellQuoted(container)}`,
    // Not those of the versions: what looks for one of them isn't to find it.
    `--label ${shellQuoted(migratesLabel(context))}`,
    `--label ${shellQuoted(`plovin.migration=${mark}`)}`,
    ...given.args,
    'sh -c',
    shellQuoted(RUNS_IT),
  ].join(' ')
  add(run, 'cmd')
  // The container has them by then.
  const input = `${given.prepare}\n${run}\ncode=$?\n${newVariables(container, {}).files}\nexit $code\n`
  // Whoever brings the live version back after a cancel looks for running migrations first.
  const start = () => onHost(uncancelable(context), 'sh -s', { echo: false, input, timeoutMs: START_MS })
  // Cut off, it may have begun all the same: then the next try finds its name taken.
  const started = await untilReached(context, start, secondMs)
  throwIfCanceled(context.signal)
  const { code, stdout, stderr } = started
  throwIfNotWritten(context, { stdout, stderr })
  if (code === 0) return true
  if (/is already in use by container/.test(stderr)) return false
  throw new StepError(
    `The migrations can’t be started on ${plan.host}: ${tail(stderr, 1) || `exit ${code}`}`,
    ['The migration command is wrong for this image (production setup).'],
  )
}

/** Waits until it has ended, through lost connections too. Canceled, it is left to its work. */
async function exitOf(context: ReleaseContext, container: string, secondMs: number): Promise<number> {
  const { plan, activity, add } = context
  const name = shellQuoted(container)
  const late = new StepError('They still run.')
  let shown = 'all'
  // Nothing that the migrations print can look like it.
  const mark = `#${randomUUID()} `
  const attempt = async () => {
    // The migrations' last line may have no end.
    const command = `docker logs --follow --tail ${shown} ${name} 2>&1; echo; echo "${mark}$(docker wait ${name})"`
    let exit = ''
    const { code } = await onHost(context, command, {
      echo: false,
      isPrivate: true,
      timeoutMs: WAIT_MS,
      late,
      onLine(_, line) {
        shown = '0'
        if (line.startsWith(mark)) exit = line.slice(mark.length)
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
      if (error !== late) throw error
    }
  }
}

const isUnreachable = (error: unknown): error is StepError =>
  error instanceof StepError && error.failure.unreachable === true

/** Through lost connections: what was begun on the host goes on there. */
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
