// Where members say that they are at their machine, and what they are on.

import { z } from 'zod'
import { LONGEST } from '../../common/limits'
import type { House } from '../house'
import { readBody } from '../http/body'
import type { App } from '../http/caller'

const Report = z.object({
  state: z.enum(['active', 'idle', 'offline']),
  projectId: z.string().max(80).nullish(),
  stageNumber: z.int().min(1).max(50).nullish(),
  activity: z.string().max(LONGEST.activity).nullish(),
})

export function presenceRoutes(app: App, house: House): void {
  app.put('/team/presence', async c => {
    const { state, projectId, stageNumber, activity } = await readBody(c, Report)
    const now = house.now().toISOString()
    const seen = { status: state, reported_at: now }
    const doing = {
      project_id: projectId ?? null,
      stage_number: projectId ? (stageNumber ?? null) : null,
      activity: activity || null,
    }
    await house.db
      .insertInto('presence')
      .values({
        member_id: c.get('caller').memberId,
        ...seen,
        ...doing,
        active_at: state === 'active' ? now : null,
      })
      .onConflict(known =>
        known.column('member_id').doUpdateSet({
          ...seen,
          ...(state !== 'offline' && doing),
          ...(state === 'active' && { active_at: now }),
        }),
      )
      .execute()
    return c.body(null, 204)
  })
}
