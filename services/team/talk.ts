// What people and an AI teammate say to each other, in the teammate's one thread.

import type { Selectable } from 'kysely'
import { z } from 'zod'
import { permissionsOf } from '../../common/roles'
import type { TalkThreadMessage } from '../../main/team/records'
import { type House, newId } from '../house'
import { answer } from '../http/answers'
import { readBody } from '../http/body'
import { type App, allowed, type Caller } from '../http/caller'
import { Refusal } from '../http/refusal'
import { lockRow } from '../storage/database'
import type { Db, Tx } from '../storage/records'
import type { TeamTables } from './tables'
import { teammateFor } from './teammates'

/**
 * Older messages stay in the table but are not sent: with 501 in a thread, the very first is left
 * out.
 */
const MESSAGES_SHOWN = 500

/**
 * The text is trimmed before its length is checked, so a message of nothing but spaces is refused.
 * `answers` may be left out, null or empty: each of these means the newest open question.
 */
const NewMessage = z.object({
  author: z.enum(['user', 'teammate']),
  text: z.string().trim().min(1, 'Write a message.'),
  answers: z.string().max(80).nullish(),
})

/**
 * Each route looks the teammate up first, so one that was removed or belongs to another workspace
 * is refused before its messages are read or changed.
 */
export function talkRoutes(app: App, house: House): void {
  const { db } = house

  app.get('/agentic-team/teammates/:id/thread', async c => {
    const { id } = await teammateFor(db, c.get('caller'), c.req.param('id'))
    // Read newest first, so that the limit cuts off the oldest messages; the answer turns them
    // round again.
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
    const { author, text, answers } = await readBody(c, NewMessage)
    const isByMember = author === 'user'
    const row = await db.transaction().execute(async tx => {
      // Of two answers that come at the same time, only one may be taken for a question.
      await lockRow(tx, 'teammates', id)
      // The open question is looked up while the values are put together, so after the lock and
      // before the insert. A second reply that comes at the same time finds the first one's row
      // and is refused, with nothing stored.
      return tx
        .insertInto('talk_messages')
        .values({
          id: newId('msg'),
          teammate_id: id,
          author,
          author_id: isByMember ? caller.memberId : id,
          text,
          answers: isByMember ? null : await questionToAnswer(tx, caller, id, answers),
          created_at: house.now().toISOString(),
        })
        .returningAll()
        .executeTakeFirstOrThrow()
    })
    return answer(c, messageRecord(row), 201)
  })

  app.post('/agentic-team/teammates/:id/thread/reset', allowed('canComment'), async c => {
    const caller = c.get('caller')
    const { id } = await teammateFor(db, caller, c.req.param('id'))
    // Whoever can approve documents may clear any thread of the workspace, and for them the query
    // isn't even run.
    if (!permissionsOf(caller.role).canApproveDocuments && (await haveOthersWritten(db, caller, id))) {
      throw new Refusal('forbidden', 'Others have written here too. Reviewers can’t delete that.')
    }
    await db.deleteFrom('talk_messages').where('teammate_id', '=', id).execute()
    return answer(c, { messages: [] })
  })
}

/**
 * A teammate's own words don't count as somebody else's, so a thread of one member's questions and
 * the replies to them can be cleared by that member.
 */
async function haveOthersWritten(db: Db, { memberId }: Caller, teammateId: string): Promise<boolean> {
  const message = await db
    .selectFrom('talk_messages')
    .select('id')
    .where('teammate_id', '=', teammateId)
    .where('author', '=', 'user')
    .where('author_id', '<>', memberId)
    .limit(1)
    .executeTakeFirst()
  return message !== undefined
}

/**
 * The id of the message that a teammate's words answer. A teammate's agent runs on the computer of whoever talks with
 * it, so a member sends its words. They are only accepted as the one answer to something that this member has said.
 */
async function questionToAnswer(
  tx: Tx,
  { memberId }: Caller,
  teammateId: string,
  answers: string | null | undefined,
): Promise<string> {
  // A question is open as long as no row names its id in `answers`. Say a member has asked Q1,
  // then Q2: a reply without an id goes to Q2, the next one to Q1, and a third is refused.
  const unanswered = tx
    .selectFrom('talk_messages as said')
    .select('said.id')
    .where('said.teammate_id', '=', teammateId)
    .where('said.author', '=', 'user')
    .where('said.author_id', '=', memberId)
    .where(({ not, exists, selectFrom }) =>
      not(
        exists(
          selectFrom('talk_messages as reply').select('reply.id').whereRef('reply.answers', '=', 'said.id'),
        ),
      ),
    )
    .orderBy('said.serial', 'desc')
  // Without a message named, it is the newest.
  const question = answers ? unanswered.where('said.id', '=', answers) : unanswered
  const row = await question.limit(1).executeTakeFirst()
  // An unknown id, another member's question and one that already has its reply all end here
  // alike.
  if (!row) throw new Refusal('forbidden', 'A teammate only answers what you have said to it.')
  return row.id
}

/**
 * A thread has no record of its own: the teammate's id serves as its id.
 */
const messageRecord = (row: Selectable<TeamTables['talk_messages']>): TalkThreadMessage => ({
  id: row.id,
  threadId: row.teammate_id,
  author: row.author,
  authorId: row.author_id,
  text: row.text,
  answers: row.answers,
  createdAt: row.created_at,
})
