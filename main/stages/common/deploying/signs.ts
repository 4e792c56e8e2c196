// Some deployments are told in a run that they can't claim: the preview of a phase, and a rollback. Instead of a claim,
// their computer leaves a sign in the run's log every few seconds. By these signs, other computers see that it is at
// work.

import { device } from '../../../core/device'
import type { Result } from '../../../core/result'
import { inTime } from '../../../core/time-limit'
import type { Deployment } from '../../../deploy/records'
import { MAY_ONLY_LOOK, may } from '../../../session'
import type { Run, RunLogLine } from '../../../session/records'
import { type LogLine, parseLine } from '../log'
import { isInUse, type StageRecord } from '../record'
import type { Job } from '../work'
import { ANSWER_MS } from './ours'

interface Sign {
  deploymentId: string
  /** The computer that has left the sign. */
  device: string
  /** When that computer has begun to work on the deployment. */
  since: string
  /** The computer doesn't work on the deployment any more. */
  over: boolean
}

const SIGN_MS = 15_000
/** Without a sign for so long, the other computer counts as gone. */
const SILENT_MS = 4 * SIGN_MS

/** The other computer that works on the newest deployment. `sign` is the one that `withEvent` has kept. Null: none does. */
export function signedElsewhere(
  sign: (Sign & { ts: string }) | null,
  newest: Deployment | undefined,
): Run['drive'] {
  if (!sign || sign.over || sign.device === device() || newest?.result !== 'in_progress') return null
  const quietMs = Math.max(0, Date.now() - Date.parse(sign.ts))
  // The application there was killed, or the computer sleeps: anybody may go on.
  if (quietMs > SILENT_MS) return null
  // Only claims have numbers, and nobody has claimed the run.
  return { number: 0, device: sign.device, memberId: newest.triggeredBy ?? '', quietMs }
}

interface SignedRunParts {
  /** Writes a sign into the run's log. */
  tell(sign: Sign): void
  /** Ends when the service has the sign, so that others can read it. */
  delivered(): Promise<unknown>
  /** Reads the log in which the other computers leave their signs. */
  readLog(deploymentId: string): Promise<Result<RunLogLine[]>>
  eventIn(line: LogLine): { type: string } | null
}

/** For a run that this computer hasn't claimed: the signs in its log do what a claim would do. */
export function signedRun(
  record: StageRecord,
  job: Job,
  { tell, delivered, readLog, eventIn }: SignedRunParts,
) {
  const since = new Date().toISOString()
  /** Empty until it is known what is deployed. */
  let ownDeploymentId = ''
  /** The time, in milliseconds, of the last question to the service that was answered. */
  let heardAt = Date.now()

  /** Whether another computer has begun to work on the deployment after this one. Null: that can't be asked now. */
  const hasBegunElsewhere = async () => {
    const log = await readLog(ownDeploymentId)
    if (!log.ok) return null
    return log.data.some(({ text, ts }) => {
      const line = parseLine(text, ts)
      const event = line && (eventIn(line) as (Sign & { type: string }) | null)
      return event?.type === 'sign' && event.deploymentId === ownDeploymentId && event.since > since
    })
  }

  const isTaken = async () => {
    // The time of the question counts: the computer may sleep before it reads the answer.
    const askedAt = Date.now()
    const hasBegun = ownDeploymentId ? await inTime(ANSWER_MS, hasBegunElsewhere()) : null
    if (hasBegun !== null) heardAt = askedAt
    return hasBegun === true
  }

  const loseIfTaken = async () => {
    if (await isTaken()) job.lose()
    if ((await may('canDeploy')) === false) job.lose(MAY_ONLY_LOOK)
  }

  return {
    isTaken,
    heardAt: () => heardAt,
    begins(deploymentId: string) {
      ownDeploymentId = deploymentId
      const tellAndLook = (sign: Sign) => {
        tell(sign)
        if (!sign.over) void loseIfTaken()
      }
      leaveSigns(record, job, { deploymentId, since }, tellAndLook, delivered)
    },
    async check() {
      await loseIfTaken()
      job.signal.throwIfAborted()
    },
  }
}

/** Leaves a sign every few seconds for as long as the work lasts, and a last one at its end. */
function leaveSigns(
  record: StageRecord,
  job: Pick<Job, 'atEnd'>,
  { deploymentId, since }: Pick<Sign, 'deploymentId' | 'since'>,
  tell: (sign: Sign) => void,
  delivered: () => Promise<unknown>,
): void {
  const leaveSign = ({ over }: Pick<Sign, 'over'>) => tell({ deploymentId, device: device(), since, over })
  leaveSign({ over: false })
  const timer = setInterval(() => {
    if (isInUse(record)) leaveSign({ over: false })
    else clearInterval(timer)
  }, SIGN_MS).unref()
  job.atEnd(async () => {
    clearInterval(timer)
    leaveSign({ over: true })
    await delivered()
  })
}

/**
 * Puts an event among those that were read before, in the order of their times. Of all signs only one is kept: the
 * newest of the computer that has begun last.
 */
export function withEvent<E extends { ts: string; type: string }>(events: readonly E[], event: E): E[] {
  const lastEarlier = events.findLastIndex(({ ts }) => ts <= event.ts)
  const all = events.toSpliced(lastEarlier + 1, 0, event)
  if (event.type !== 'sign') return all

  const sinceOf = (each: E) => ('since' in each && each.type === 'sign' ? String(each.since) : '')
  const latestSince = all.map(sinceOf).sort().at(-1)
  const newestSign = all.findLast(each => each.type === 'sign' && sinceOf(each) === latestSince)
  return all.filter(each => each.type !== 'sign' || each === newestSign)
}
