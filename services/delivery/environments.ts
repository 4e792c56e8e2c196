// The routes of a project's two environments: where the project runs, what has to hold
// before a release, and the notes on it.

import { z } from 'zod'
import { LONGEST } from '../../common/limits'
import type { ReleaseNotes } from '../../main/deploy/records'
import type { House } from '../house'
import { answer } from '../http/answers'
import { readBody } from '../http/body'
import { type App, allowed, type Request } from '../http/caller'
import { Refusal } from '../http/refusal'
import { noteListChange } from '../pipeline/project-lists'
import { asDriver, projectFor } from '../pipeline/store'
import type { Db } from '../storage/records'
import { environmentOf } from './deployment-records'
import { preflightOf } from './preflight'

/**
 * A missing field and null mean different things to the PATCH below: a missing one stays as it is
 * stored, null clears it.
 */
const Place = z.string().max(300).nullish()
const Change = z.object({
  url: Place,
  host: Place,
  container: Place,
  proxy: Place,
  dns: Place,
  health: z.enum(['unknown', 'healthy', 'degraded']).optional(),
})
const Notes = z.object({
  version: z.string().max(LONGEST.releaseVersion).nullish(),
  body: z.string().max(LONGEST.releaseNotes),
  /**
   * When the notes were written that the user has seen and means to replace. Null: there were none.
   * Undefined: replace whatever is there.
   */
  replaces: z.string().max(LONGEST.releaseVersion).nullable().optional(),
})

export function environmentRoutes(app: App, house: House): void {
  const { db } = house
  // The handlers go on with the project that this answers, so the caller's access is settled
  // before a body is read or a row is touched.
  const projectInPath = (c: Request) => projectFor(db, c.get('caller'), c.req.param('id') ?? '')

  // Both paths are spelled out, so any other name in the place of the environment matches none of
  // these routes.
  for (const environment of ['test', 'production'] as const) {
    const path = `/projects/:id/environments/${environment}`
    app.get(path, async c => {
      const { id } = await projectInPath(c)
      return answer(c, await environmentOf(db, id, environment))
    })

    app.patch(path, allowed('canDeploy'), async c => {
      const { id } = await projectInPath(c)
      const change = await readBody(c, Change)
      const key = { project_id: id, environment }
      // These count only when the row is first made. A first change of `{ url: 'a' }` stores null
      // for the host and 'unknown' for the health. A later `{ host: 'b' }` sets the host alone and
      // keeps the url.
      const defaults = {
        url: null,
        host: null,
        container: null,
        proxy: null,
        dns: null,
        health: 'unknown',
      } as const
      // `key` comes last in the insert, so the row belongs to the project and environment of the
      // path. It is repeated in the update because an empty body leaves `change` empty, and an
      // update has to set at least one column.
      await asDriver(house, c.get('caller'), tx =>
        tx
          .insertInto('environments')
          .values({ ...defaults, ...change, ...key })
          .onConflict(conflict =>
            conflict.columns(['project_id', 'environment']).doUpdateSet({ ...key, ...change }),
          )
          .execute(),
      )
      // Lists of projects show the address in production.
      await noteListChange(db, id)
      return answer(c, await environmentOf(db, id, environment))
    })
  }

  app.get('/projects/:id/environments/production/preflight', async c =>
    answer(c, await preflightOf(db, await projectInPath(c))),
  )

  app.get('/projects/:id/environments/production/release-notes', async c => {
    const { id } = await projectInPath(c)
    return answer(c, await notesOf(db, id))
  })

  app.put('/projects/:id/environments/production/release-notes', allowed('canDeploy'), async c => {
    const { id } = await projectInPath(c)
    const { version, body, replaces } = await readBody(c, Notes)
    // `updated_at` is also the mark by which a later save recognizes these notes: the client gets
    // it as `updatedAt` and sends it back as `replaces`.
    const notes = { version: version ?? null, body, updated_at: house.now().toISOString() }
    const saved = await asDriver(house, c.get('caller'), tx =>
      tx
        .insertInto('release_notes')
        .values({ project_id: id, ...notes })
        .onConflict(conflict => {
          // This matters only when the project has notes already; otherwise the insert goes
          // through. Undefined overwrites them, null leaves them alone, and a time overwrites them
          // only if they still carry that same time. The comparison is part of the statement, so
          // no other save can slip in between check and write.
          const earlierNotes = conflict.column('project_id')
          if (replaces === undefined) return earlierNotes.doUpdateSet(notes)
          if (replaces === null) return earlierNotes.doNothing()
          return earlierNotes.doUpdateSet(notes).where('release_notes.updated_at', '=', replaces)
        })
        .returning('project_id')
        .executeTakeFirst(),
    )
    // A skipped or unmatched update returns no row, and that is the only sign that nothing was
    // written.
    if (!saved) throw new Refusal('conflict', 'The release notes were changed meanwhile.')
    return answer(c, await notesOf(db, id))
  })
}

/**
 * Answers null for a project without notes, which is also the value to send as `replaces` for the
 * first ones.
 */
async function notesOf(db: Db, projectId: string): Promise<ReleaseNotes | null> {
  const row = await db
    .selectFrom('release_notes')
    .select(['version', 'body', 'updated_at as updatedAt'])
    .where('project_id', '=', projectId)
    .executeTakeFirst()
  return row ?? null
}
