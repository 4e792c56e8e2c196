// Deploys what an agent has changed. The same rules apply as when the user deploys.

import { stageCalled } from '../../../../common/stage-kinds'
import type { Result } from '../../../core/result'
import { no } from '../../common/work'
import { drive } from '../drive/drive'
import { refuse } from '../drive/refuse'
import type { Stage08Memory } from '../memory'
import { isEarly } from '../record/deployments'
import { retryFrom } from '../record/phase'
import { commitOf } from '../record/versions'
import type { DriveMode, PhaseRequest, Stage08View, UndeployedChange } from '../records'
import { store } from '../store'

type Change = Pick<UndeployedChange, 'sha' | 'rebuild'>

/** With the trigger "auto" the autopilot deploys its own fix, and goes on counting its attempts. */
export const deployChanges = (
  projectId: string,
  { sha, rebuild }: Change,
  trigger: 'user' | 'auto' = 'user',
): Promise<Result<Stage08View>> =>
  store.use(
    projectId,
    record => {
      const begin = (mode: DriveMode) => refuse(record, mode) ?? drive(record, mode, trigger)
      // When only the setup has changed, a retry is enough. It begins with the first step that uses the change.
      if (!sha && !rebuild && retryFrom(record)) return begin('retry')
      if (!isEarly(record)) return begin('start')
      const phase = phaseOfNewest(record, sha)
      if (!phase) {
        return no(
          `Before Testing is approved only merged phases deploy: deploy one from ${stageCalled(record.project.stages, 'implementation')}.`,
        )
      }
      const refused = refuse(record, 'phase')
      if (refused) return refused
      record.phaseRequest = phase
      return drive(record, 'phase', trigger)
    },
    { reload: true },
  )

/**
 * The merged phase that the newest deployment shows, with the new commit if there is one. Null: it isn't a preview. What the service doesn't
 * say of it may stand in this computer's own notes on the deployments, `record.index`.
 */
function phaseOfNewest(record: Stage08Memory, newSha: string | null): PhaseRequest | null {
  const [deployment] = record.deployments
  const indexEntry = deployment && record.index[deployment.id]
  const id = deployment?.source?.phaseId ?? indexEntry?.phase?.id
  const number = deployment?.source?.phaseNumber ?? indexEntry?.phase?.number
  const name = deployment?.source?.phaseName ?? indexEntry?.phase?.name
  const sha = newSha ?? (deployment ? commitOf(record, deployment) : null)
  return id && number !== undefined && sha ? { id, number, name: name || `Phase ${number}`, sha } : null
}
