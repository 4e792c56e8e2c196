// The phases that earlier iterations have built, as far as the pipeline service keeps them.

import { ok, type Result } from '../../../core/result'
import { listEarlierPhases } from '../../../session'
import type { EarlierPhase } from '../phases/records'
import { phaseRow } from '../phases/rows'
import { store } from '../phases/store'
import { viewPhase } from '../phases/view'

export const earlier = (projectId: string): Promise<Result<EarlierPhase[]>> =>
  store.use(projectId, async record => {
    const phases = await listEarlierPhases(projectId)
    if (!phases.ok) return phases
    return ok(
      phases.data.map(phase => ({ ...viewPhase(record, phaseRow(phase)), iteration: phase.iteration })),
    )
  })
