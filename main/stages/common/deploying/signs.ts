// Another computer that deploys in a run that isn't its own to claim: it leaves signs in the run's log, which tell the others.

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
  device: string
  since: string
  /** The computer doesn't work on it any more. */
  over: boolean
}

const SIGN_MS = 15_000
const SILENT_MS = 4 * SIGN_MS

/** `sign` is the newest of whoever began last. */
export function signedElsewhere(
  sign: (Sign & { ts: string }) | null,
  newest: Deployment | undefined,
): Run['drive'] {
  if (!sign || sign.over || sign.device === device() || newest?.result !== 'in_progress') return null
  const quietMs = Math.max(0, Date.now() - Date.parse(sign.ts))
  // The application there has ended the hard way, or sleeps: anybody may go on.
  if (quietMs > SILENT_MS) return null
  return { number: 0, device: sign.device, memberId: newest.triggeredBy ?? '', quietMs }
}

interface Signed {
  tell(sign: Sign): void
  /** Ends when the others can read it. */
  delivered(): Promise<unknown>
  /** Where the others leave theirs. */
  readLog(deploymentId: string): Promise<Result<RunLogLine[]>>
  eventIn(line: LogLine): { type: string } | null
}

/** What a run that its computer claims would tell by itself. */
export function signedRun(record: StageRecord, job: Job, { tell, delivered, readLog, eventIn }: Signed) {
  const since = new Date().toISOString()
  let deployment = ''
  /** Whether somebody has begun with the deployment elsewhere since. Null: that can't be asked now. */
  const isBegunElsewhere = async () => {
    const log = await readLog(deployment)
    if (!log.ok) return null
    return log.data.some(({ text, ts }) => {
      const line = parseLine(text, '', 0, ts)
      const event = line && (eventIn(line) as (Sign & { type: string }) | null)
      return event?.type === 'sign' && event.deploymentId === deployment && event.since > since
    })
  }
  let heardAt = Date.now()
  const isTaken = async () => {
    // The computer may sleep before it reads the answer.
    const asked = Date.now()
    const taken = deployment ? await inTime(ANSWER_MS, isBegunElsewhere()) : null
    if (taken !== null) heardAt = asked
    return taken === true
  }
  const look = async () => {
    if (await isTaken()) job.lose()
    if ((await may('canDeploy')) === false) job.lose(MAY_ONLY_LOOK)
  }
  return {
    isTaken,
    heardAt: () => heardAt,
    begins(deploymentId: string) {
      deployment = deploymentId
      const sign = (sign: Sign) => {
        tell(sign)
        if (!sign.over) void look()
      }
      leaveSigns(record, job, { deploymentId, since }, sign, delivered)
    },
    async check() {
      await look()
      job.signal.throwIfAborted()
    },
  }
}

/** As long as the work lasts. */
function leaveSigns(
  record: StageRecord,
  job: Pick<Job, 'atEnd'>,
  { deploymentId, since }: Pick<Sign, 'deploymentId' | 'since'>,
  tell: (sign: Sign) => void,
  delivered: () => Promise<unknown>,
): void {
  const sign = (over: boolean) => tell({ deploymentId, device: device(), since, over })
  sign(false)
  const timer = setInterval(() => (isInUse(record) ? sign(false) : clearInterval(timer)), SIGN_MS).unref()
  job.atEnd(async () => {
    clearInterval(timer)
    sign(true)
    await delivered()
  })
}

/** What the logs tell, by its times, with the one sign that counts. */
export function withEvent<E extends { ts: string; type: string }>(events: readonly E[], event: E): E[] {
  const before = events.findLastIndex(({ ts }) => ts <= event.ts)
  const all = events.toSpliced(before + 1, 0, event)
  if (event.type !== 'sign') return all
  // Only one sign tells anything: the newest of who began last.
  const sinceOf = (each: E) => ('since' in each && each.type === 'sign' ? String(each.since) : '')
  const since = all.map(sinceOf).sort().at(-1)
  const newest = all.findLast(each => each.type === 'sign' && sinceOf(each) === since)
  return all.filter(each => each.type !== 'sign' || each === newest)
}
