/**
 * What the user has written and the service's pages don't show yet: on its way, failed, or just confirmed. A message goes
 * on its way whatever the screen shows meanwhile, and under its client id it arrives once, however often it is sent.
 */
import type { Result } from '../../../../main/core/result'
import type { MessageAttachment, NewAttachment, TeamMessage } from '../../../../main/team/records'
import { ask, isOnline, onReconnect } from '../../../ui/data'
import { draftName } from '../../../ui/data/drafts'
import { keptLists } from '../kept-list'
import { mergeMessages, type ThreadMessage } from './messages'

const NOT_SENT = 'Couldn’t send the message.'

/** An attachment as it is sent, and as it is shown. */
export interface ComposerItem {
  input: NewAttachment
  preview: MessageAttachment
}

export interface Me {
  /** The id of the user's membership in the workspace. */
  id: string
  name: string
}

const KEPT = 'team.unsent'

/** Nobody can tell whether a message arrived whose window has gone. */
export const outboxOf = keptLists<ThreadMessage>(KEPT, messages =>
  messages.flatMap(message => {
    const { local } = message
    if (!local) return []
    return local.status === 'failed'
      ? message
      : { ...message, local: { ...local, status: 'failed', error: NOT_SENT, waits: true } }
  }),
)

export const newClientId = () =>
  (globalThis.crypto?.randomUUID?.() ?? `${Date.now()}-${Math.random().toString(36).slice(2)}`).replaceAll(
    /[^\w-]/g,
    '',
  )

/** Whether the service has taken it. */
export function send(
  conversationId: string,
  me: Me,
  text: string,
  items: readonly ComposerItem[],
): Promise<boolean> {
  const clientId = newClientId()
  const message: ThreadMessage = {
    id: `local:${clientId}`,
    conversationId,
    kind: 'text',
    authorId: me.id,
    authorName: me.name,
    text: text.trim(),
    attachments: items.map(({ preview }) => preview),
    mentions: [],
    event: null,
    clientId,
    createdAt: new Date().toISOString(),
    cursor: '',
    local: { status: 'sending', attachments: items.map(({ input }) => input) },
  }
  outboxOf(conversationId).change(all => [...all, message])
  return deliver(conversationId, clientId)
}

/** What the connection has kept from being sent goes on its way when it returns, whatever is on the screen then. */
const waiting = new Map<string, () => void>()
let listens = false

function sendOnReturn(conversationId: string, clientId: string) {
  waiting.set(clientId, () => void deliver(conversationId, clientId))
  if (listens) return
  listens = true
  onReconnect(() => {
    const all = [...waiting.values()]
    waiting.clear()
    for (const sendNow of all) sendNow()
  })
}

/** What is older may say something that isn't true anymore: the user decides. */
const LEFT_FOR_MS = 60 * 60_000

/** Sends what was on its way, or waited for the connection, when the window was reloaded or the application ended. */
export function sendLeft() {
  const start = draftName(`${KEPT}.`)
  for (const name of Object.keys(localStorage)) {
    if (!name.startsWith(start)) continue
    const conversationId = name.slice(start.length)
    for (const { local, clientId, createdAt } of outboxOf(conversationId).get()) {
      if (local?.waits && clientId && !waiting.has(clientId)) {
        if (Date.now() - Date.parse(createdAt) < LEFT_FOR_MS) void deliver(conversationId, clientId)
      }
    }
  }
}

/** A line that breaks is mostly there again before anybody has noticed. */
const SHORT_BREAK_MS = 1500

const isCutOff = (sent: Result<unknown>) => !sent.ok && sent.error.code === 'network_error'

type Outbox = ReturnType<typeof outboxOf>

/** What is on its way from each: one after the other, or what a break kept back would come after what was written later. */
const underWay = new Map<Outbox, Promise<boolean>>()

export function deliver(conversationId: string, clientId: string): Promise<boolean> {
  const outbox = outboxOf(conversationId)
  const next = () => deliverFrom(outbox, conversationId, clientId)
  const sent = (underWay.get(outbox) ?? Promise.resolve(true)).then(next, next)
  underWay.set(outbox, sent)
  return sent
}

async function deliverFrom(outbox: Outbox, conversationId: string, clientId: string): Promise<boolean> {
  const message = outbox.get().find(each => each.local && each.clientId === clientId)
  if (!message?.local) return false
  const { text, local } = message
  const mark = (next: ThreadMessage['local']) =>
    outbox.change(all =>
      all.map(each => (each.local && each.clientId === clientId ? { ...each, local: next } : each)),
    )
  // Somebody else uses this window by now, or another workspace.
  if (outboxOf(conversationId) !== outbox) {
    mark({ ...local, status: 'failed', error: NOT_SENT })
    return false
  }
  mark({ status: 'sending', attachments: local.attachments })
  const attempt = () =>
    ask(
      () => window.plovin!.team.send(conversationId, { text, attachments: local.attachments, clientId }),
      NOT_SENT,
    )
  let sent = await attempt()
  if (isCutOff(sent) && isOnline()) {
    await new Promise(resolve => setTimeout(resolve, SHORT_BREAK_MS))
    sent = await attempt()
  }
  if (sent.ok) {
    outbox.change(all => mergeMessages(all, [sent.data]))
  } else {
    const waits = isCutOff(sent)
    mark({ attachments: local.attachments, status: 'failed', error: sent.error.message, waits })
    if (waits) sendOnReturn(conversationId, clientId)
  }
  return sent.ok
}

export const discard = (conversationId: string, clientId: string) =>
  outboxOf(conversationId).change(all => all.filter(each => !each.local || each.clientId !== clientId))

/** What the pages show, or have gone past, is theirs. */
export function settle(conversationId: string, pages: readonly TeamMessage[]) {
  const outbox = outboxOf(conversationId)
  const newest = pages.at(-1)?.createdAt ?? ''
  const open = mergeMessages<ThreadMessage>(outbox.get(), pages).filter(
    each => each.local || each.createdAt > newest,
  )
  if (open.length < outbox.get().length) outbox.change(() => open)
}
