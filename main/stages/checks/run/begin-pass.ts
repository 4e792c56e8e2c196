// The beginning of a pass over the queue of checks and fixes. The checkout gets the newest code and its packages. A new run also takes the
// place of the earlier runs: since the service may be far away and the history long, that goes on while the first check runs.

import { AGENT_PRODUCT, resolveAgent } from '../../../agents'
import type { Drive } from '../../common/drive'
import { inCheckout } from '../../common/turn'
import type { Stage07Memory } from '../memory'
import { log, store } from '../store'
import { createCheckRecord } from './attempt'
import { prepare } from './prepare'
import { carryOver, type EarlierCheck, readEarlierChecks, supersede } from './supersede'

/**
 * Ends when the first check can begin. `superseding` goes on then: the run takes the place of the earlier ones. It never rejects.
 * `isNew`: the run was only just begun.
 */
export async function beginPass(
  record: Stage07Memory,
  drive: Drive,
  { isNew }: { isNew: boolean },
): Promise<{ superseding: Promise<void> }> {
  const isFirstPass = !hasSuperseded(record)
  if (isFirstPass) drive.say('Superseding the earlier runs…')
  const preparation = isFirstPass ? prepareRun(record, drive) : null
  record.runPreparation = preparation
  // When that fails, the agent keeps the name that it had.
  const naming = nameAgent(record, drive).catch(() => {})

  try {
    await prepareCheckout(record, drive, isNew)
  } catch (error) {
    await preparation
    throw error
  }

  await naming
  if (isFirstPass) {
    for (const row of record.checks) {
      if (record.repo) row.tool = row.def.tool(record.repo, record.agentName)
    }
  }
  return { superseding: supersedeAfter(record, drive, preparation) }
}

const prepareCheckout = (record: Stage07Memory, drive: Drive, isNew: boolean): Promise<void> =>
  inCheckout(store, record, drive, async tree => {
    await tree.catchUp()
    // Somebody may have fixed on the base branch what an earlier pass has found.
    await tree.followBase()

    // A pass may begin with a fix. That needs no packages, and the missing ones may be the very problem that it mends.
    const installs = record.queue[0]?.kind !== 'fix'
    // A new pass tries again what couldn't be installed: the registry may have been unreachable.
    if (installs) record.failedInstalls.clear()
    await prepare(record, drive, tree, { installs })

    // A fix of the run before may have left them. The next fix goes on with them.
    const files = isNew ? (await tree.uncommitted()).own : []
    if (files.length) log(record, drive.run, { type: 'left', files })
  })

async function supersedeAfter(
  record: Stage07Memory,
  drive: Drive,
  preparation: Promise<EarlierCheck[]> | null,
): Promise<void> {
  const earlier = await preparation
  if (earlier) await supersedeOnce(record, drive, earlier)
}

const hasSuperseded = ({ events }: Stage07Memory) => events.some(({ type }) => type === 'superseded')

/** As long as packages can't be installed, the product can't be checked, and the earlier runs keep the last good results. */
export async function supersedeOnce(
  record: Stage07Memory,
  drive: Drive,
  earlier?: EarlierCheck[],
): Promise<void> {
  if (record.failedInstalls.size || hasSuperseded(record)) return
  await supersede(record, drive, earlier ?? (await readEarlierChecks(record, drive)))
}

async function nameAgent(record: Stage07Memory, { env }: Drive): Promise<void> {
  const { engine } = await resolveAgent(env, record.stage.tools)
  record.agentName = AGENT_PRODUCT[engine]
}

/** Makes the records of a new run's checks, and takes over what was decided in earlier runs. Answers the checks of those. */
async function prepareRun(record: Stage07Memory, drive: Drive): Promise<EarlierCheck[]> {
  const [earlier] = await Promise.all([readEarlierChecks(record, drive), recordChecks(record, drive)])
  if (!drive.signal.aborted) await carryOver(record, drive.run, earlier)
  return earlier
}

/**
 * The records are made one after the other, since others list the checks in this order. Those that can't be made now are made when their
 * check runs.
 */
async function recordChecks(record: Stage07Memory, { run, signal }: Drive): Promise<void> {
  for (const row of record.checks) {
    if (signal.aborted) return
    row.id ??= await createCheckRecord(run.id, row, 'queued').catch(() => null)
    if (!row.id) return
  }
}
