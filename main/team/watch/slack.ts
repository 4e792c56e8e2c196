// Posts to the workspace's Slack channel when a stage has finished, failed or waits for review. Several members may have connected Slack,
// and all of their computers notice the same event. The service decides which one of them posts.

import { randomUUID } from 'node:crypto'
import { setTimeout as wait } from 'node:timers/promises'
import { slack, slackMessages } from '../../connectors'
import { messageOf } from '../../core/result'
import { recordUse } from '../../integrations'
import type { IntegrationRecord } from '../../integrations/records'
import { call } from '../../session'
import { eventId } from '../event-id'
import type { AttentionNotice, StageCompletion } from '../notices/detectors'

export interface SlackPost {
  event: keyof slack.SlackTarget['events']
  /** Stands for what has happened. All computers have the same key for it. */
  key: string
  /** When it happened, as far as that is known. */
  at: string | null
  message(): slack.SlackMessage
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

/** Events that are older aren't posted. After a day, the service has forgotten who was the first, and they would be posted twice. */
const NEWS_MS = 20 * 60 * 60_000

/** How long other computers get to post first, after a post from here has failed. */
const LET_OTHERS_MS = 60_000

/** If Slack wants a longer pause than this, the message is given up. */
const LONGEST_WAIT_MS = 5 * 60_000

/** Posts a message, and once more if Slack asks to wait: it takes only about one message a second. */
async function postInTime(message: slack.SlackMessage): Promise<void> {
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
  /** The last post has failed for a reason that lasts, as a lost permission. Other computers get the chance to post first. */
  let letsOthersFirst = false
  let queue: Promise<unknown> = Promise.resolve()

  async function send(
    { event, key, at, message }: SlackPost,
    { channel, team, events }: slack.SlackTarget,
    addedAt: number,
  ) {
    if (!events[event] || (at && addedAt - Date.parse(at) > NEWS_MS)) return
    if (letsOthersFirst) {
      await wait(Math.max(0, addedAt + letOthersMs - Date.now()), undefined, { ref: false })
    }
    if (!(await isFirst(eventId(team, channel.id, event, key)))) return
    try {
      await postInTime(message())
      letsOthersFirst = false
      await recordUse('slack', { ok: true })
    } catch (error) {
      const reason = messageOf(error)
      letsOthersFirst = slack.isLasting(error)
      console.warn(`[plovin] Slack: ${reason}`)
      await recordUse('slack', { ok: false, message: reason, lasting: letsOthersFirst })
    }
  }

  /** Asks the service whether this computer is the first with an event. */
  async function isFirst(key: string): Promise<boolean> {
    const first = await call<{ by: string }>('POST', '/team/first', { by: ownId }, { 'idempotency-key': key })
    // A message that comes twice is better than none.
    if (!first.ok) console.warn(`[plovin] Slack: ${first.error.message}`)
    return !first.ok || first.data.by === ownId
  }

  /** This computer's Slack may belong to another workspace of the user, whose people shouldn't hear of this one. */
  async function isOfThisWorkspace({ team }: slack.SlackTarget): Promise<boolean> {
    const integration = await call<IntegrationRecord>('GET', '/integrations/slack')
    if (!integration.ok) return false
    const { status, config } = integration.data
    return status !== 'disconnected' && (config.workspace ?? team) === team
  }

  async function sendAll(posts: readonly SlackPost[], addedAt: number) {
    const target = await slack.target().catch(() => null)
    if (target && (await isOfThisWorkspace(target))) {
      for (const post of posts) await send(post, target, addedAt)
    }
  }

  return {
    add(posts: readonly SlackPost[]): void {
      if (!posts.length) return
      const addedAt = Date.now()
      queue = queue.then(() => sendAll(posts, addedAt)).catch(error => console.warn('[plovin] Slack:', error))
    },
    /** Settles when everything that was added was posted or left out. */
    idle: () => queue,
  }
}
