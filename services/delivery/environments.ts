// Where a project runs, what is written about its release, and who went back to an earlier one.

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
  /** When the notes were written that these take the place of; null: there were none. Without it, whatever is there goes. */
  replaces: z.string().max(LONGEST.releaseVersion).nullable().optional(),
})

export function environmentRoutes(app: App, house: House): void {
  const { db } = house
  const project = (c: Request) => projectFor(db, c.get('caller'), c.req.param('id') ?? '')

  for (const environment of ['test', 'production'] as const) {
    const path = `/projects/:id/environments/${environment}`
    app.get(path, async c => answer(c, await environmentOf(db, (await project(c)).id, environment)))

    app.patch(path, allowed('canDeploy'), async c => {
      const { id } = await project(c)
      const change = await readBody(c, Change)
      const place = { project_id: id, environment }
      const nowhere = {
        url: null,
        host: null,
        container: null,
        proxy: null,
        dns: null,
        health: 'unknown',
      } as const
      await asDriver(house, c.get('caller'), tx =>
        tx
          .insertInto('environments')
          .values({ ...nowhere, ...change, ...place })
          .onConflict(known =>
            known.columns(['project_id', 'environment']).doUpdateSet({ ...place, ...change }),
          )
          .execute(),
      )
      await noteListChange(db, id)
      return answer(c, await environmentOf(db, id, environment))
    })
  }

  app.get('/projects/:id/environments/production/preflight', async c =>
    answer(c, await preflightOf(db, await project(c))),
  )

  app.get('/projects/:id/environments/production/release-notes', async c =>
    answer(c, await notesOf(db, (await project(c)).id)),
  )

  app.put('/projects/:id/environments/production/release-notes', allowed('canDeploy'), async c => {
    const { id } = await project(c)
    const { version, body, replaces } = await readBody(c, Notes)
    const written = { version: version ?? null, body, updated_at: house.now().toISOString() }
    const saved = await asDriver(house, c.get('caller'), tx =>
      tx
        .insertInto('release_notes')
        .values({ project_id: id, ...written })
        .onConflict(known => {
          const own = known.column('project_id')
          if (replaces === undefined) return own.doUpdateSet(written)
          return replaces === null
            ? own.doNothing()
            : own.doUpdateSet(written).where('release_notes.updated_at', '=', replaces)
        })
        .returning('project_id')
        .executeTakeFirst(),
    )
    if (!saved) throw new Refusal('conflict', 'The release notes were changed meanwhile.')
    return answer(c, await notesOf(db, id))
  })
}

async function notesOf(db: Db, projectId: string): Promise<ReleaseNotes | null> {
  const row = await db
    .selectFrom('release_notes')
    .select(['version', 'body', 'updated_at as updatedAt'])
    .where('project_id', '=', projectId)
    .executeTakeFirst()
  return row ?? null
}
