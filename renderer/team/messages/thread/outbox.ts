/**
 * The user's messages that aren't among those loaded from the service yet: on their way, failed, or just confirmed. They
 * are sent whatever the screen shows meanwhile. Thanks to its client id, a message arrives only once, even if it is sent
 * several times.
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

/** Begins the names of the lists in the browser's storage. */
const OUTBOX_KIND = 'team.unsent'

/**
 * The unsent messages of a conversation. After a reload, nobody knows whether a message on its way has arrived: it counts
 * as failed, and is sent again.
 */
export const outboxOf = keptLists<ThreadMessage>(OUTBOX_KIND, messages =>
  messages.flatMap(message => {
    const { local } = message
    if (!local) return []
    if (local.status === 'failed') return message
    return { ...message, local: { ...local, status: 'failed', error: NOT_SENT, waits: true } }
  }),
)

export function newClientId(): string {
  const id = globalThis.crypto?.randomUUID?.() ?? `${Date.now()}-${Math.random().toString(36).slice(2)}`
  return id.replaceAll(/[^\w-]/g, '')
}

/** Shows the message at once, and sends it. Answers whether it has arrived. */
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
    // Only the service gives messages their place among the others.
    cursor: '',
    local: { status: 'sending', attachments: items.map(({ input }) => input) },
  }
  outboxOf(conversationId).change(messages => [...messages, message])
  return deliver(conversationId, clientId)
}

/** By client id, what sends each message that waits for the connection. */
const waiting = new Map<string, () => void>()
let isListening = false

function sendOnReconnect(conversationId: string, clientId: string) {
  waiting.set(clientId, () => void deliver(conversationId, clientId))
  if (isListening) return
  isListening = true
  onReconnect(() => {
    const senders = [...waiting.values()]
    waiting.clear()
    for (const sendNow of senders) sendNow()
  })
}

/** Older messages aren't sent by themselves: they may say something that isn't true any more, so the user decides. */
const MAX_AGE_MS = 60 * 60_000

/** It is shown as failed, with the buttons to send it or to discard it. */
const leftToUser = (message: ThreadMessage): ThreadMessage => ({
  ...message,
  local: message.local && { ...message.local, waits: false },
})

/** Sends the messages that were on their way, or waited for the connection, when the window was closed or reloaded. */
export function sendUnsent() {
  const namesBegin = draftName(`${OUTBOX_KIND}.`)
  for (const name of Object.keys(localStorage)) {
    if (!name.startsWith(namesBegin)) continue
    const conversationId = name.slice(namesBegin.length)
    const outbox = outboxOf(conversationId)
    for (const { local, clientId, createdAt } of outbox.get()) {
      if (!local?.waits || !clientId || waiting.has(clientId)) continue
      const isRecent = Date.now() - Date.parse(createdAt) < MAX_AGE_MS
      if (isRecent) {
        void deliver(conversationId, clientId)
      } else {
        const leave = (each: ThreadMessage) => (each.clientId === clientId ? leftToUser(each) : each)
        outbox.change(messages => messages.map(leave))
      }
    }
  }
}

/** After a short break, the connection is mostly back before the user has noticed. So a message is tried once more. */
const SHORT_BREAK_MS = 1500

const isCutOff = (answer: Result<unknown>) => !answer.ok && answer.error.code === 'network_error'

type Outbox = ReturnType<typeof outboxOf>

/**
 * The last delivery of each outbox, which the next one waits for. If messages were sent at the same time, one that a short
 * break holds up would arrive after those written later.
 */
const lastDeliveries = new Map<Outbox, Promise<boolean>>()

/** Sends a message of the outbox as soon as those before it are done. Answers whether it has arrived. */
export function deliver(conversationId: string, clientId: string): Promise<boolean> {
  const outbox = outboxOf(conversationId)
  const deliverThis = () => deliverFrom(outbox, conversationId, clientId)
  const previous = lastDeliveries.get(outbox) ?? Promise.resolve(true)
  const delivery = previous.then(deliverThis, deliverThis)
  lastDeliveries.set(outbox, delivery)
  return delivery
}

async function deliverFrom(outbox: Outbox, conversationId: string, clientId: string): Promise<boolean> {
  const message = outbox.get().find(each => each.local && each.clientId === clientId)
  if (!message?.local) return false
  const { text, local } = message
  const setLocal = (next: ThreadMessage['local']) =>
    outbox.change(messages =>
      messages.map(each => (each.local && each.clientId === clientId ? { ...each, local: next } : each)),
    )

  // Another user has signed in meanwhile, or the workspace was changed: it must not be sent in their name.
  if (outboxOf(conversationId) !== outbox) {
    setLocal({ ...local, status: 'failed', error: NOT_SENT })
    return false
  }

  setLocal({ status: 'sending', attachments: local.attachments })
  const attempt = () =>
    ask(
      () => window.plovin!.team.send(conversationId, { text, attachments: local.attachments, clientId }),
      NOT_SENT,
    )
  let answer = await attempt()
  if (isCutOff(answer) && isOnline()) {
    await new Promise(resolve => setTimeout(resolve, SHORT_BREAK_MS))
    answer = await attempt()
  }

  if (answer.ok) {
    const confirmed = answer.data
    outbox.change(messages => mergeMessages(messages, [confirmed]))
  } else {
    const waits = isCutOff(answer)
    setLocal({ attachments: local.attachments, status: 'failed', error: answer.error.message, waits })
    if (waits) sendOnReconnect(conversationId, clientId)
  }
  return answer.ok
}

export const discard = (conversationId: string, clientId: string) =>
  outboxOf(conversationId).change(messages =>
    messages.filter(message => !message.local || message.clientId !== clientId),
  )

/**
 * Takes messages out of the outbox that were loaded from the service, and confirmed ones that are older than what was
 * loaded last.
 */
export function dropLoaded(conversationId: string, loaded: readonly TeamMessage[]) {
  const outbox = outboxOf(conversationId)
  const newestLoaded = loaded.at(-1)?.createdAt ?? ''
  const remaining = mergeMessages<ThreadMessage>(outbox.get(), loaded).filter(
    message => message.local || message.createdAt > newestLoaded,
  )
  if (remaining.length < outbox.get().length) outbox.change(() => remaining)
}
