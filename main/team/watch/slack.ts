// Tells the workspace's Slack channel that a stage has finished, failed or waits for review. Every member may have connected
// Slack on a computer of theirs, and all of them notice the same: one posts.

import { randomUUID } from 'node:crypto'
import { setTimeout as wait } from 'node:timers/promises'
import { slack, slackMessages } from '../../connectors'
import { messageOf } from '../../core/result'
import { recordUse } from '../../integrations'
import type { IntegrationRecord } from '../../integrations/records'
import { call, isMissingRoute } from '../../session'
import { eventId } from '../event-id'
import type { AttentionNotice, StageCompletion } from '../notices/detectors'

type SlackMessage = Parameters<typeof slack.post>[0]
type SlackTarget = NonNullable<Awaited<ReturnType<typeof slack.target>>>

export interface SlackPost {
  event: keyof SlackTarget['events']
  key: string
  /** When it happened, as far as that is known. */
  at: string | null
  message(): SlackMessage
}

export const postsOf = (
  noticed: readonly AttentionNotice[],
  completed: readonly StageCompletion[],
): SlackPost[] => [
  ...noticed.map(
    (notice): SlackPost =>
      notice.kind === 'review'
        ? {
            event: 'approvals',
            key: notice.key,
            at: notice.at,
            message: () => slackMessages.approvalMessage(notice),
          }
        : {
            event: 'failures',
            key: notice.key,
            at: notice.at,
            message: () => slackMessages.failureMessage(notice),
          },
  ),
  ...completed.map(
    (done): SlackPost => ({
      event: 'completions',
      key: done.key,
      at: done.approvedAt,
      message: () => slackMessages.completionSlackMessage(done),
    }),
  ),
]

/** The service forgets after a day who was first. What a computer learns later than that was posted, or is no news. */
const NEWS_MS = 20 * 60 * 60_000

/** Those who wait for a stage learn of it within a minute. */
const LET_OTHERS_MS = 60_000

const LONGEST_WAIT_MS = 5 * 60_000

/** Slack takes about one message a second. When several stages end at once, the others have to wait. */
async function postInTime(message: SlackMessage): Promise<void> {
  try {
    await slack.post(message)
  } catch (error) {
    const ms = slack.waitFor(error)
    if (ms === null || ms > LONGEST_WAIT_MS) throw error
    await wait(ms, undefined, { ref: false })
    await slack.post(message)
  }
}

export function slackQueue({ letOthersMs = LET_OTHERS_MS } = {}) {
  const ownId = randomUUID()
  /** The last post failed for good: somebody else who can post goes first. */
  let isLast = false
  let queue: Promise<unknown> = Promise.resolve()

  async function send(
    { event, key, at, message }: SlackPost,
    { channel, team, events }: SlackTarget,
    since: number,
  ) {
    if (!events[event] || (at && since - Date.parse(at) > NEWS_MS)) return
    if (isLast) await wait(Math.max(0, since + letOthersMs - Date.now()), undefined, { ref: false })
    if (!(await isFirst(eventId(team, channel.id, event, key)))) return
    try {
      await postInTime(message())
      isLast = false
      await recordUse('slack', { ok: true })
    } catch (error) {
      const reason = messageOf(error)
      isLast = slack.isLasting(error)
      console.warn(`[plovin] Slack: ${reason}`)
      await recordUse('slack', { ok: false, message: reason, lasting: isLast })
    }
  }

  async function isFirst(key: string): Promise<boolean> {
    const first = await call<{ by: string }>('POST', '/team/first', { by: ownId }, { 'idempotency-key': key })
    // An older service can't tell, and told twice is better than never.
    if (!first.ok && !isMissingRoute(first)) console.warn(`[plovin] Slack: ${first.error.message}`)
    return !first.ok || first.data.by === ownId
  }

  /** The connection is this computer's, which may know it from another workspace: nobody there is to hear of this one. */
  async function isOfThisWorkspace({ team }: SlackTarget): Promise<boolean> {
    const integration = await call<IntegrationRecord>('GET', '/integrations/slack')
    if (!integration.ok) return false
    const { status, config } = integration.data
    return status !== 'disconnected' && (config.workspace ?? team) === team
  }

  async function sendAll(posts: readonly SlackPost[], since: number) {
    const target = await slack.target().catch(() => null)
    if (target && (await isOfThisWorkspace(target))) {
      for (const post of posts) await send(post, target, since)
    }
  }

  return {
    add(posts: readonly SlackPost[]): void {
      if (!posts.length) return
      const since = Date.now()
      queue = queue.then(() => sendAll(posts, since)).catch(error => console.warn('[plovin] Slack:', error))
    },
    /** Settles when everything that was added has been dealt with. */
    idle: () => queue,
  }
}
