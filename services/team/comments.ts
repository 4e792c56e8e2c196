// What people say about artifacts. A comment can be settled, or sent to the stage's agent as a request for a change.

import type { Selectable } from 'kysely'
import { z } from 'zod'
import { LONGEST } from '../../common/limits'
import type { Comment } from '../../main/pipeline/records'
import { type House, newId } from '../house'
import { answer, answerPage } from '../http/answers'
import { queryCursor, queryNumber, readBody, Whole } from '../http/body'
import { type App, allowed, type Caller, mustBeAllowed } from '../http/caller'
import { notFound, Refusal } from '../http/refusal'
import { artifactFor } from '../pipeline/artifact-store'
import { noteListChange } from '../pipeline/project-lists'
import { asDriver, runFor } from '../pipeline/store'
import type { Db } from '../storage/records'
import type { TeamTables } from './tables'

/**
 * The text is trimmed before its length is checked, so a comment of spaces fails with the first
 * message.
 */
const NewComment = z.object({
  text: z.string().trim().min(1, 'Write the comment first.').max(LONGEST.comment),
  anchor: z
    .object({
      section: z.string().max(LONGEST.section).nullish(),
      line: Whole.nullish(),
      quote: z.string().max(LONGEST.quote).nullish(),
    })
    .nullish(),
  parentId: z.string().nullish(),
  version: Whole.min(1).nullish(),
})
/**
 * The first shape that fits wins, and zod drops keys which that shape doesn't name: a body with
 * `resolved` and `runId` only settles the comment. A change request can't be taken back, since
 * only `true` is accepted.
 */
const CommentChange = z.union([
  z.object({ resolved: z.boolean() }),
  z.object({ sentAsChangeRequest: z.literal(true) }),
  // The run that works on the change which the comment has asked for.
  z.object({ runId: z.string() }),
])
type CommentChange = z.infer<typeof CommentChange>

export function commentRoutes(app: App, house: House): void {
  const { db } = house

  app.get('/artifacts/:id/comments', async c => {
    const { id } = await artifactFor(db, c.get('caller'), c.req.param('id'))
    const limit = queryNumber(c, 'limit', { min: 1, max: 100, default: 100 })
    // Reads one row more than asked for, so that `answerPage` can tell whether another page
    // follows. Without a cursor, reading starts after serial 0.
    const rows = await db
      .selectFrom('comments')
      .selectAll()
      .where('artifact_id', '=', id)
      .where('serial', '>', queryCursor(c) ?? 0)
      .orderBy('serial')
      .limit(limit + 1)
      .execute()
    return answerPage(c, rows, limit, 'serial', commentRecord)
  })

  app.post('/artifacts/:id/comments', allowed('canComment'), async c => {
    const caller = c.get('caller')
    const { id, projectId } = await artifactFor(db, caller, c.req.param('id'))
    const { text, anchor, parentId, version } = await readBody(c, NewComment)
    // `commentFor` refuses a parent that the caller can't see. The check after it keeps a thread
    // within one artifact.
    if (parentId) {
      const parent = await commentFor(db, caller, parentId)
      if (parent.artifact_id !== id) throw new Refusal('validation_failed', 'Unknown comment to reply to.')
    }
    // The author's name is stored with the comment, so the list needs no lookup of members. Flags
    // are stored as 0 or 1 and the anchor as JSON, which `commentRecord` turns back.
    const row = await db
      .insertInto('comments')
      .values({
        id: newId('cmt'),
        artifact_id: id,
        author_id: caller.memberId,
        author_name: caller.displayName,
        parent_id: parentId ?? null,
        version: version ?? null,
        text,
        anchor: anchor ? JSON.stringify(anchor) : null,
        resolved: 0,
        sent_as_change_request: 0,
        run_id: null,
        created_at: house.now().toISOString(),
      })
      .returningAll()
      .executeTakeFirstOrThrow()
    // Comes after the write, here and in the other two routes, so a write that throws notes no
    // change.
    await noteListChange(db, projectId)
    return answer(c, commentRecord(row), 201)
  })

  app.patch('/comments/:id', async c => {
    const caller = c.get('caller')
    // The comment is loaded before anything is decided, because the right to settle it depends on
    // its author.
    const comment = await commentFor(db, caller, c.req.param('id'))
    const change = await readBody(c, CommentChange)
    // Settling is up to the author or an admin. Sending on and naming the run need the right to
    // approve documents instead, even from the author.
    if ('resolved' in change) mustBeAuthorOrAdmin(caller, comment, 'resolve')
    else mustBeAllowed(caller, 'canApproveDocuments')
    // No stage changes with a comment, so the project isn't locked for it.
    const row = await asDriver(house, caller, async tx =>
      tx
        .updateTable('comments')
        .set(await changedColumns(tx, caller, change))
        .where('id', '=', comment.id)
        .returningAll()
        .executeTakeFirstOrThrow(),
    )
    // The project comes from `commentFor`, as the updated row doesn't have it.
    await noteListChange(db, comment.project_id)
    return answer(c, commentRecord(row))
  })

  // Replies to a deleted comment stay: they are other people's words.
  app.delete('/comments/:id', async c => {
    const caller = c.get('caller')
    const comment = await commentFor(db, caller, c.req.param('id'))
    mustBeAuthorOrAdmin(caller, comment, 'delete')
    await db.deleteFrom('comments').where('id', '=', comment.id).execute()
    await noteListChange(db, comment.project_id)
    return c.body(null, 204)
  })
}

type CommentRow = Selectable<TeamTables['comments']>

/**
 * Returns only the columns of the one change, so the update leaves the others as they are. A run
 * must first be found for this caller before its id is stored.
 */
async function changedColumns(db: Db, caller: Caller, change: CommentChange): Promise<Partial<CommentRow>> {
  if ('resolved' in change) return { resolved: change.resolved ? 1 : 0 }
  if ('sentAsChangeRequest' in change) return { sent_as_change_request: 1 }
  const run = await runFor(db, caller, change.runId)
  return { run_id: run.id }
}

function mustBeAuthorOrAdmin(caller: Caller, comment: CommentRow, action: 'resolve' | 'delete'): void {
  if (caller.role === 'admin' || comment.author_id === caller.memberId) return
  throw new Refusal('forbidden', `Only admins and its author can ${action} a comment.`)
}

/**
 * A comment is reachable only through its artifact: `artifactFor` decides whether the caller may
 * see it, and also supplies the project. Routes that get a bare comment id must come through here.
 */
async function commentFor(db: Db, caller: Caller, id: string): Promise<CommentRow & { project_id: string }> {
  const comment = await db.selectFrom('comments').selectAll().where('id', '=', id).executeTakeFirst()
  if (!comment) throw notFound('comment')
  const { projectId } = await artifactFor(db, caller, comment.artifact_id)
  return { ...comment, project_id: projectId }
}

/**
 * The nulls stand before the stored anchor, so stored keys replace them: `{"section":"Result"}`
 * becomes section "Result" with `line` and `quote` null. A comment without an anchor keeps null as
 * a whole.
 */
const commentRecord = (row: CommentRow): Comment => ({
  id: row.id,
  artifactId: row.artifact_id,
  text: row.text,
  anchor: row.anchor === null ? null : { section: null, line: null, quote: null, ...JSON.parse(row.anchor) },
  author: row.author_name,
  authorId: row.author_id,
  parentId: row.parent_id,
  version: row.version,
  resolved: row.resolved === 1,
  sentAsChangeRequest: row.sent_as_change_request === 1,
  runId: row.run_id,
  createdAt: row.created_at,
})
