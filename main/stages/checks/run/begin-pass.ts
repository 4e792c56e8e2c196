// The beginning of a pass: the folder has the newest code and everything that it needs, and a new run takes the place of the
// earlier ones. A team's server may be far away and the history long, so that goes on beside the first check.

import { AGENT_PRODUCT, resolveAgent } from '../../../agents'
import type { Drive } from '../../common/drive'
import { inCheckout } from '../../common/turn'
import type { Stage07Memory } from '../memory'
import { log, store } from '../store'
import { newCheck } from './attempt'
import type { LeftBehind } from './fix'
import { prepare } from './prepare'
import { carryOver, type EarlierCheck, readEarlier, supersede } from './supersede'

/** `left`: what a fix of the run before has left changed. Gives what goes on when the first check can begin. It never fails. */
export async function beginPass(
  r: Stage07Memory,
  drive: Drive,
  left: LeftBehind | null,
): Promise<{ beside: Promise<void> }> {
  const { run } = drive
  const isFirst = !hasSuperseded(r)
  if (isFirst) drive.say('Superseding the earlier runs…')
  const taken = isFirst ? takeOn(r, drive) : null
  r.takingOn = taken
  // Without an answer, it keeps the name that it had.
  const named = nameAgent(r, drive).catch(() => {})
  try {
    await inCheckout(store, r, drive, async tree => {
      await tree.catchUp()
      // Fixes of what an earlier pass has found are there, too.
      await tree.followBase()
      const installs = r.queue[0]?.kind !== 'fix'
      // The registry may be there again.
      if (installs) r.lacks.clear()
      await prepare(r, drive, tree, { installs })
      const files = (await left?.(tree)) ?? []
      if (files.length) log(r, run, { type: 'left', files })
    })
  } catch (error) {
    await taken
    throw error
  }
  await named
  if (isFirst) {
    for (const row of r.checks) {
      if (r.repo) row.tool = row.def.tool(r.repo, r.agent)
    }
  }
  return {
    beside: (async () => {
      const earlier = await taken
      if (earlier) await supersedeOnce(r, drive, earlier)
    })(),
  }
}

const hasSuperseded = ({ events }: Stage07Memory) => events.some(({ type }) => type === 'superseded')

/** Until the product can be checked, the earlier runs have the last good results. */
export async function supersedeOnce(r: Stage07Memory, drive: Drive, earlier?: EarlierCheck[]): Promise<void> {
  if (r.lacks.size || hasSuperseded(r)) return
  await supersede(r, drive, earlier ?? (await readEarlier(r, drive)))
}

async function nameAgent(r: Stage07Memory, { env }: Drive): Promise<void> {
  const { engine } = await resolveAgent(env, r.stage.tools)
  r.agent = AGENT_PRODUCT[engine]
}

async function takeOn(r: Stage07Memory, drive: Drive): Promise<EarlierCheck[]> {
  const [earlier] = await Promise.all([readEarlier(r, drive), recordChecks(r, drive)])
  if (!drive.signal.aborted) await carryOver(r, drive.run, earlier)
  return earlier
}

/** One after the other: others list them in this order. What can't be made now, its attempt will make. */
async function recordChecks(r: Stage07Memory, { run, signal }: Drive): Promise<void> {
  for (const row of r.checks) {
    if (signal.aborted) return
    row.id ??= await newCheck(run.id, row, 'queued').catch(() => null)
    if (!row.id) return
  }
}
