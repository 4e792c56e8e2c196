// The beginning of a pass: the folder has the newest code and everything that it needs, and a new run takes the place of the
// earlier ones. A team's server may be far away and the history long, so that goes on beside the first check.

import { AGENT_PRODUCT, resolveAgent } from '../../../agents'
import type { Drive } from '../../common/drive'
import { inCheckout } from '../../common/turn'
import type { Stage07Memory } from '../memory'
import { log, store } from '../store'
import { createCheckRecord } from './attempt'
import type { LeftFilesReader } from './fix'
import { prepare } from './prepare'
import { carryOver, type EarlierCheck, readEarlierChecks, supersede } from './supersede'

/** `left`: what a fix of the run before has left changed. Gives what goes on when the first check can begin. It never fails. */
export async function beginPass(
  record: Stage07Memory,
  drive: Drive,
  left: LeftFilesReader | null,
): Promise<{ beside: Promise<void> }> {
  const { run } = drive
  const isFirst = !hasSuperseded(record)
  if (isFirst) drive.say('Superseding the earlier runs…')
  const taken = isFirst ? takeOn(record, drive) : null
  record.runPreparation = taken
  // Without an answer, it keeps the name that it had.
  const named = nameAgent(record, drive).catch(() => {})
  try {
    await inCheckout(store, record, drive, async tree => {
      await tree.catchUp()
      // Fixes of what an earlier pass has found are there, too.
      await tree.followBase()
      const installs = record.queue[0]?.kind !== 'fix'
      // The registry may be there again.
      if (installs) record.failedInstalls.clear()
      await prepare(record, drive, tree, { installs })
      const files = (await left?.(tree)) ?? []
      if (files.length) log(record, run, { type: 'left', files })
    })
  } catch (error) {
    await taken
    throw error
  }
  await named
  if (isFirst) {
    for (const row of record.checks) {
      if (record.repo) row.tool = row.def.tool(record.repo, record.agentName)
    }
  }
  return {
    beside: (async () => {
      const earlier = await taken
      if (earlier) await supersedeOnce(record, drive, earlier)
    })(),
  }
}

const hasSuperseded = ({ events }: Stage07Memory) => events.some(({ type }) => type === 'superseded')

/** Until the product can be checked, the earlier runs have the last good results. */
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

async function takeOn(record: Stage07Memory, drive: Drive): Promise<EarlierCheck[]> {
  const [earlier] = await Promise.all([readEarlierChecks(record, drive), recordChecks(record, drive)])
  if (!drive.signal.aborted) await carryOver(record, drive.run, earlier)
  return earlier
}

/** One after the other: others list them in this order. What can't be made now, its attempt will make. */
async function recordChecks(record: Stage07Memory, { run, signal }: Drive): Promise<void> {
  for (const row of record.checks) {
    if (signal.aborted) return
    row.id ??= await createCheckRecord(run.id, row, 'queued').catch(() => null)
    if (!row.id) return
  }
}
