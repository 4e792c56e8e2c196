// Conversations between two members, or of everybody about one project.

import { sql } from 'kysely'
import { z } from 'zod'
import type { TeamConversation } from '../../main/team/records'
import { type House, newId } from '../house'
import { answer } from '../http/answers'
import { readBody } from '../http/body'
import type { App, Caller } from '../http/caller'
import { notFound, Refusal } from '../http/refusal'
import type { Db, Tx } from '../storage/records'

/** So many characters of the last message stand in the list of conversations. */
const PREVIEW_LENGTH = 200

const Partner = z.union([z.object({ memberId: z.string() }), z.object({ projectId: z.string() })])
/** The last message that somebody has read. Without one, they have read all. */
const ReadReport = z.object({ messageId: z.string().nullish() })

export function conversationRoutes(app: App, house: House): void {
  const { db } = house

  app.get('/team/conversations', async c => {
    const rows = await conversationsOf(db, c.get('caller'))
    return answer(c, rows.map(conversationRecord))
  })

  app.post('/team/conversations', async c => {
    const caller = c.get('caller')
    const partner = await readBody(c, Partner)
    const id = await db
      .transaction()
      .execute(tx =>
        'memberId' in partner
          ? openDirect(tx, house, caller, partner.memberId)
          : openAboutProject(tx, house, caller, partner.projectId),
      )
    return answer(c, conversationRecord(await conversationFor(db, caller, id)), 201)
  })

  app.get('/team/conversations/:id', async c =>
    answer(c, conversationRecord(await conversationFor(db, c.get('caller'), c.req.param('id')))),
  )

  app.post('/team/conversations/:id/read', async c => {
    const caller = c.get('caller')
    const { messageId } = await readBody(c, ReadReport)
    const conversation = await conversationFor(db, caller, c.req.param('id'))
    let readUpTo = conversation.last_message ?? 0
    if (messageId) {
      const message = await db
        .selectFrom('messages')
        .select('serial')
        .where('id', '=', messageId)
        .where('conversation_id', '=', conversation.id)
        .executeTakeFirst()
      if (!message) throw notFound('message')
      readUpTo = message.serial
    }

    await db
      .insertInto('conversation_members')
      .values({
        conversation_id: conversation.id,
        member_id: caller.memberId,
        name: caller.displayName,
        read_up_to: readUpTo,
      })
      .onConflict(conflict =>
        conflict
          .columns(['conversation_id', 'member_id'])
          .doUpdateSet({ read_up_to: readUpTo })
          // Reports of two windows may arrive in any order: what was read stays read.
          .where('conversation_members.read_up_to', '<', readUpTo),
      )
      .execute()
    return c.body(null, 204)
  })
}

/** The id of the one conversation between the caller and this member. It is made when they talk for the first time. */
async function openDirect(tx: Tx, house: House, caller: Caller, memberId: string): Promise<string> {
  if (memberId === caller.memberId) throw new Refusal('validation_failed', 'Pick somebody else to talk to.')
  const partner = await tx
    .selectFrom('members')
    .innerJoin('users', 'users.id', 'members.user_id')
    .select(['members.id', 'users.display_name'])
    .where('members.id', '=', memberId)
    .where('members.workspace_id', '=', caller.workspaceId)
    .where('members.joined_at', 'is not', null)
    .executeTakeFirst()
  if (!partner) throw notFound('member')

  const id = await findOrCreate(tx, house, caller, {
    kind: 'direct',
    about: [caller.memberId, memberId].sort().join(' '),
    project_id: null,
  })
  await tx
    .insertInto('conversation_members')
    .values([
      { conversation_id: id, member_id: caller.memberId, name: caller.displayName, read_up_to: 0 },
      { conversation_id: id, member_id: partner.id, name: partner.display_name, read_up_to: 0 },
    ])
    .onConflict(conflict => conflict.doNothing())
    .execute()
  return id
}

/** The id of the one conversation about a project, which everybody in the workspace can read. */
async function openAboutProject(tx: Tx, house: House, caller: Caller, projectId: string): Promise<string> {
  const project = await tx
    .selectFrom('projects')
    .select('id')
    .where('id', '=', projectId)
    .where('workspace_id', '=', caller.workspaceId)
    .where('deleted_at', 'is', null)
    .executeTakeFirst()
  if (!project) throw notFound('project')
  return findOrCreate(tx, house, caller, { kind: 'project', about: projectId, project_id: projectId })
}

/** The id of the conversation that is about this. Two members who open it at the same time get the same one. */
async function findOrCreate(
  tx: Tx,
  house: House,
  caller: Caller,
  conversation: { kind: TeamConversation['kind']; about: string; project_id: string | null },
): Promise<string> {
  await tx
    .insertInto('conversations')
    .values({
      id: newId('cnv'),
      workspace_id: caller.workspaceId,
      ...conversation,
      last_message: null,
      updated_at: house.now().toISOString(),
    })
    .onConflict(conflict => conflict.columns(['workspace_id', 'about']).doNothing())
    .execute()
  const { id } = await tx
    .selectFrom('conversations')
    .select('id')
    .where('workspace_id', '=', caller.workspaceId)
    .where('about', '=', conversation.about)
    .executeTakeFirstOrThrow()
  return id
}

/** The conversation, as long as the caller may read it. For anybody else there is none. */
export async function conversationFor(db: Db, caller: Caller, id: string): Promise<ConversationRow> {
  const [row] = await conversationsOf(db, caller, id)
  if (!row) throw notFound('conversation')
  return row
}

/** A conversation as one member sees it. */
export interface ConversationRow {
  id: string
  kind: TeamConversation['kind']
  updated_at: string
  /** Serial of the newest message. */
  last_message: number | null
  /** These three are null in conversations between two members. */
  project_id: string | null
  project_name: string | null
  repository: string | null
  /** The other one of the two members. Null in conversations about a project. */
  member_id: string | null
  member_name: string | null
  /** From here on, the newest message. Null while there is none. */
  last_id: string | null
  author_id: string | null
  author_name: string | null
  created_at: string | null
  text: string | null
  /** How many messages the member hasn't read. */
  unread: number | null
}

/** The ids of the conversations that the caller may read. With `id`, only that one, or none. */
async function readableIds(db: Db, caller: Caller, id: string | undefined): Promise<string[]> {
  const aboutProjects = db
    .selectFrom('conversations')
    .innerJoin('projects', 'projects.id', 'conversations.project_id')
    .select('conversations.id')
    .where('projects.workspace_id', '=', caller.workspaceId)
    .where('projects.deleted_at', 'is', null)
    .$if(!!id, rows => rows.where('conversations.id', '=', id ?? ''))
  const direct = db
    .selectFrom('conversation_members')
    .innerJoin('conversations', 'conversations.id', 'conversation_members.conversation_id')
    .select('conversations.id')
    .where('conversation_members.member_id', '=', caller.memberId)
    .where('conversations.workspace_id', '=', caller.workspaceId)
    .where('conversations.kind', '=', 'direct')
    .$if(!!id, rows => rows.where('conversations.id', '=', id ?? ''))
  const rows = await aboutProjects.unionAll(direct).execute()
  return rows.map(row => row.id)
}

/**
 * The conversations that the caller may read, the newest first. With `id`, only that one,
 * or none. Every member asks for them all the time, so the ids are read before: with
 * them, PostgreSQL looks up the rest, and doesn't go through everybody's messages.
 */
export async function conversationsOf(db: Db, caller: Caller, id?: string): Promise<ConversationRow[]> {
  const ids = await readableIds(db, caller, id)
  if (!ids.length) return []

  return (
    db
      .selectFrom('conversations')
      .leftJoin('projects', 'projects.id', 'conversations.project_id')
      .leftJoin('conversation_members as me', join =>
        join.onRef('me.conversation_id', '=', 'conversations.id').on('me.member_id', '=', caller.memberId),
      )
      .leftJoin('conversation_members as other', join =>
        join
          .onRef('other.conversation_id', '=', 'conversations.id')
          // `about` holds the ids of both members. Looking for "not
          // me" would find everybody who has read about a project.
          .on(
            'other.member_id',
            '=',
            sql<string>`trim(replace(conversations.about, ${caller.memberId}, ''))`,
          ),
      )
      .leftJoin('messages as last', 'last.serial', 'conversations.last_message')
      .leftJoin('messages as seen', 'seen.serial', 'me.read_up_to')
      .select([
        'conversations.id',
        'conversations.kind',
        'conversations.updated_at',
        'conversations.last_message',
      ])
      .select(['projects.id as project_id', 'projects.name as project_name', 'projects.repository'])
      .select(['other.member_id', 'other.name as member_name'])
      .select(['last.id as last_id', 'last.author_id', 'last.author_name', 'last.created_at'])
      .select(sql<string | null>`substr(last.text, 1, ${sql.lit(PREVIEW_LENGTH)})`.as('text'))
      // All messages since the one that the member has read last, without their own.
      .select(query =>
        query
          .selectFrom('messages')
          .select(own =>
            sql<number>`coalesce(last.number, 0) - coalesce(seen.number, 0) - ${own.fn.countAll()}`.as(
              'unread',
            ),
          )
          .whereRef('messages.conversation_id', '=', 'conversations.id')
          .where('messages.author_id', '=', caller.memberId)
          .where('messages.serial', '>', sql<number>`coalesce(me.read_up_to, 0)`)
          .as('unread'),
      )
      .where('conversations.id', 'in', ids)
      .orderBy('conversations.updated_at', 'desc')
      .execute()
  )
}

const conversationRecord = (row: ConversationRow): TeamConversation => ({
  id: row.id,
  kind: row.kind,
  title: row.member_name ?? row.project_name ?? '',
  memberId: row.member_id,
  project: row.project_id
    ? { id: row.project_id, name: row.project_name ?? '', repository: row.repository ?? '' }
    : null,
  unreadCount: row.unread ?? 0,
  updatedAt: row.updated_at,
  lastMessage: row.last_id
    ? {
        id: row.last_id,
        kind: 'text',
        authorId: row.author_id ?? '',
        authorName: row.author_name ?? '',
        preview: row.text?.slice(0, PREVIEW_LENGTH) || 'Shared an attachment',
        createdAt: row.created_at ?? '',
      }
    : null,
})
