// Members' applications report here whether somebody is at the computer, and what they are working on.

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
    const report = { status: state, reported_at: now }
    const work = {
      project_id: projectId ?? null,
      stage_number: projectId ? (stageNumber ?? null) : null,
      activity: activity || null,
    }
    await house.db
      .insertInto('presence')
      .values({
        member_id: c.get('caller').memberId,
        ...report,
        ...work,
        active_at: state === 'active' ? now : null,
      })
      .onConflict(conflict =>
        conflict.column('member_id').doUpdateSet({
          ...report,
          // Others still see what somebody who has gone was last working on.
          ...(state !== 'offline' && work),
          ...(state === 'active' && { active_at: now }),
        }),
      )
      .execute()
    return c.body(null, 204)
  })
}
