// What people and an AI teammate say to each other, in the teammate's one thread.

import type { Selectable } from 'kysely'
import { z } from 'zod'
import type { TalkThreadMessage } from '../../main/team/records'
import { type House, newId } from '../house'
import { answer } from '../http/answers'
import { readBody } from '../http/body'
import { type App, allowed, type Caller, permissionsOf } from '../http/caller'
import { Refusal } from '../http/refusal'
import type { TeamTables } from './tables'
import { teammateFor } from './teammates'

const MESSAGES_SHOWN = 500

const Said = z.object({
  author: z.enum(['user', 'teammate']),
  text: z.string().trim().min(1, 'Write a message.'),
})

export function talkRoutes(app: App, house: House): void {
  const { db } = house

  app.get('/agentic-team/teammates/:id/thread', async c => {
    const { id } = await teammateFor(db, c.get('caller'), c.req.param('id'))
    const rows = await db
      .selectFrom('talk_messages')
      .selectAll()
      .where('teammate_id', '=', id)
      .orderBy('serial', 'desc')
      .limit(MESSAGES_SHOWN)
      .execute()
    return answer(c, { messages: rows.reverse().map(messageRecord) })
  })

  app.post('/agentic-team/teammates/:id/thread/messages', allowed('canComment'), async c => {
    const caller = c.get('caller')
    const { id } = await teammateFor(db, caller, c.req.param('id'))
    const { author, text } = await readBody(c, Said)
    const row = await db
      .insertInto('talk_messages')
      .values({
        id: newId('msg'),
        teammate_id: id,
        author,
        author_id: author === 'user' ? caller.memberId : id,
        text,
        created_at: house.now().toISOString(),
      })
      .returningAll()
      .executeTakeFirstOrThrow()
    return answer(c, messageRecord(row), 201)
  })

  app.post('/agentic-team/teammates/:id/thread/reset', allowed('canComment'), async c => {
    const { id } = await teammateFor(db, c.get('caller'), c.req.param('id'))
    const caller = c.get('caller')
    if (!permissionsOf(caller.role).canApproveDocuments && (await othersWrote(caller, id)))
      throw new Refusal('forbidden', 'Others have written here too. Reviewers can’t delete that.')
    await db.deleteFrom('talk_messages').where('teammate_id', '=', id).execute()
    return answer(c, { messages: [] })
  })

  async function othersWrote({ memberId }: Caller, id: string): Promise<boolean> {
    const theirs = await db
      .selectFrom('talk_messages')
      .select('id')
      .where('teammate_id', '=', id)
      .where('author', '=', 'user')
      .where('author_id', '<>', memberId)
      .limit(1)
      .executeTakeFirst()
    return theirs !== undefined
  }
}

const messageRecord = (row: Selectable<TeamTables['talk_messages']>): TalkThreadMessage => ({
  id: row.id,
  threadId: row.teammate_id,
  author: row.author,
  authorId: row.author_id,
  text: row.text,
  createdAt: row.created_at,
})
