// What members write to each other in their conversations, with files. A message never changes its place in the
// conversation, and one that is sent twice is stored once.

import type { Selectable } from 'kysely'
import { z } from 'zod'
import { LARGEST, LONGEST, MOST_ATTACHMENTS } from '../../common/limits'
import type { MessageAttachment, TeamMessage } from '../../main/team/records'
import { type House, newId } from '../house'
import { answer } from '../http/answers'
import { queryCursor, queryNumber, readBody } from '../http/body'
import type { App, Caller, Request } from '../http/caller'
import { notFound, Refusal } from '../http/refusal'
import { asDriver } from '../pipeline/store'
import { offerUpload, readContent } from '../storage/contents'
import { lockRow } from '../storage/database'
import { keepBriefly, keptIn, takeKept } from '../storage/passing'
import type { Db } from '../storage/records'
import { attach, SentAttachment, withCurrentStages } from './attachments'
import { type ConversationRow, conversationFor } from './conversations'
import type { TeamTables } from './tables'

/** Clients report every few seconds that somebody is typing. So long after the last report, they have stopped. */
const TYPING_MS = 6000

const NewMessage = z
  .object({
    text: z.string().trim().max(LONGEST.message).default(''),
    attachments: z.array(SentAttachment).max(MOST_ATTACHMENTS).default([]),
    /** What the sender calls the message, so that it is known again when it is sent twice. */
    clientId: z.string().min(1).max(64).optional(),
  })
  .refine(message => message.text || message.attachments.length, 'Write a message or attach something.')

const File = z.object({
  fileName: z.string().trim().min(1).max(LONGEST.fileName),
  contentType: z.string().regex(/^[\w.+-]+\/[\w.+-]+(; ?[\w.+-]+=[\w.+-]+)*$/),
  sizeBytes: z.int().min(1),
})

export function messageRoutes(app: App, house: House): void {
  const { db } = house
  const typing = typingMembers(house)

  app.get('/team/conversations/:id/messages', async c => {
    const caller = c.get('caller')
    const { id } = await conversationFor(db, caller, c.req.param('id'))
    const { rows, hasMore } = await readPage(c, db, id)
    const messages = await withCurrentStages(db, caller.workspaceId, rows.map(messageRecord))
    return c.json({
      data: messages,
      meta: {
        page: { hasMore, nextCursor: hasMore ? (messages[0]?.cursor ?? null) : null },
        typing: await typing.othersIn(id, caller),
      },
    })
  })

  app.post('/team/conversations/:id/messages', async c => {
    const caller = c.get('caller')
    const message = await readBody(c, NewMessage)
    const conversation = await conversationFor(db, caller, c.req.param('id'))
    await mustHaveReader(db, conversation)
    const row = await storeMessage(house, caller, conversation.id, message)
    await typing.noteStopped(conversation.id, caller)
    return answer(c, messageRecord(row), 201)
  })

  app.post('/team/conversations/:id/typing', async c => {
    const { id } = await conversationFor(db, c.get('caller'), c.req.param('id'))
    await typing.noteTyping(id, c.get('caller'))
    return c.body(null, 204)
  })

  app.post('/team/uploads', async c => {
    const file = await readBody(c, File)
    if (file.sizeBytes > LARGEST.messageFile) {
      throw new Refusal('payload_too_large', `${file.fileName} is larger than 20 MB.`)
    }
    const { blobId, ...ticket } = await offerUpload(house, {
      ...file,
      workspaceId: c.get('caller').workspaceId,
    })
    return answer(c, { fileId: blobId, ...ticket }, 201)
  })

  app.get('/team/conversations/:id/files/:file', async c => {
    const { id } = await conversationFor(db, c.get('caller'), c.req.param('id'))
    const file = await db
      .selectFrom('conversation_files')
      .innerJoin('contents', 'contents.id', 'conversation_files.content_id')
      .select(['contents.id', 'contents.content_type', 'contents.size_bytes'])
      .where('conversation_files.conversation_id', '=', id)
      .where('contents.id', '=', c.req.param('file'))
      .executeTakeFirst()
    if (!file) throw notFound('file')
    // These headers keep a browser from running a shared file as a page of this server.
    return c.body(await readContent(house, file.id), 200, {
      'content-type': file.content_type,
      'content-length': String(file.size_bytes),
      'content-disposition': 'attachment',
      'content-security-policy': 'sandbox',
      'x-content-type-options': 'nosniff',
    })
  })
}

/** Refuses a message to somebody who has left the workspace: they would never read it. */
async function mustHaveReader(db: Db, { kind, member_id, member_name }: ConversationRow): Promise<void> {
  if (kind !== 'direct') return
  const reader = await db
    .selectFrom('members')
    .select('id')
    .where('id', '=', member_id)
    .where('joined_at', 'is not', null)
    .executeTakeFirst()
  if (!reader) throw new Refusal('member_left', `${member_name} has left this workspace and can’t read this.`)
}

/**
 * Some messages of a conversation, the oldest first: those before or after a cursor, or else the newest. `hasMore`:
 * there are messages older than these.
 */
async function readPage(c: Request, db: Db, conversationId: string) {
  const limit = queryNumber(c, 'limit', { min: 1, max: 100, default: 50 })
  const before = queryCursor(c, 'before')
  const after = queryCursor(c, 'after')
  const messages = db.selectFrom('messages').selectAll().where('conversation_id', '=', conversationId)
  if (before === null && after !== null) {
    const newer = messages.where('serial', '>', after).orderBy('serial').limit(limit)
    const rows = await newer.execute()
    // The message that the cursor stands for is older than these, at least.
    return { rows, hasMore: rows.length > 0 }
  }
  const older = before === null ? messages : messages.where('serial', '<', before)
  const rows = await older
    .orderBy('serial', 'desc')
    .limit(limit + 1)
    .execute()
  return { rows: rows.slice(0, limit).reverse(), hasMore: rows.length > limit }
}

function storeMessage(
  house: House,
  caller: Caller,
  conversationId: string,
  { text, attachments, clientId = newId('msg') }: z.infer<typeof NewMessage>,
): Promise<MessageRow> {
  // Refused when it is sent as work on a run that another computer has taken over. What people write themselves never is.
  return asDriver(house, caller, async tx => {
    // Messages are stored one after the other. Otherwise a client
    // that asks for what is new could miss one that is stored late.
    await lockRow(tx, 'conversations', conversationId)
    const earlier = await tx
      .selectFrom('messages')
      .selectAll()
      .where('conversation_id', '=', conversationId)
      .where('author_id', '=', caller.memberId)
      .where('client_id', '=', clientId)
      .executeTakeFirst()
    if (earlier) return earlier

    const storedAttachments: MessageAttachment[] = []
    for (const attachment of attachments) {
      storedAttachments.push(await attach(tx, caller.workspaceId, conversationId, attachment))
    }

    const conversation = await tx
      .selectFrom('conversations')
      .leftJoin('messages as last', 'last.serial', 'conversations.last_message')
      .select(['conversations.updated_at', 'last.number'])
      .where('conversations.id', '=', conversationId)
      .executeTakeFirstOrThrow()
    // Screens order messages by time, so no two may have the same.
    const time = Math.max(house.now().getTime(), Date.parse(conversation.updated_at) + 1)
    const message = await tx
      .insertInto('messages')
      .values({
        id: newId('msg'),
        conversation_id: conversationId,
        number: (conversation.number ?? 0) + 1,
        author_id: caller.memberId,
        author_name: caller.displayName,
        client_id: clientId,
        text,
        attachments: JSON.stringify(storedAttachments),
        created_at: new Date(time).toISOString(),
      })
      .returningAll()
      .executeTakeFirstOrThrow()
    await tx
      .updateTable('conversations')
      .set({ last_message: message.serial, updated_at: message.created_at })
      .where('id', '=', conversationId)
      .execute()
    return message
  })
}

/** Keeps for some seconds who is typing in which conversation. */
function typingMembers(house: House) {
  const placeOf = (conversationId: string) => `typing ${conversationId}`
  return {
    noteTyping: (conversationId: string, { memberId, displayName }: Caller) =>
      keepBriefly(house, placeOf(conversationId), memberId, displayName, TYPING_MS),
    noteStopped: (conversationId: string, { memberId }: Caller) =>
      takeKept(house, placeOf(conversationId), memberId),
    async othersIn(conversationId: string, { memberId }: Caller) {
      const members = await keptIn<string>(house, placeOf(conversationId))
      return members
        .map(({ name, value }) => ({ id: name, displayName: value }))
        .filter(({ id }) => id !== memberId)
    },
  }
}

type MessageRow = Selectable<TeamTables['messages']>

const messageRecord = (row: MessageRow): TeamMessage => ({
  id: row.id,
  conversationId: row.conversation_id,
  kind: 'text',
  authorId: row.author_id,
  authorName: row.author_name,
  text: row.text,
  attachments: JSON.parse(row.attachments),
  // Always so. Screens find in the text itself who is mentioned.
  mentions: [],
  event: null,
  clientId: row.client_id,
  createdAt: row.created_at,
  cursor: String(row.serial),
})
