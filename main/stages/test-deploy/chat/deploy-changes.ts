// Deploys what agents have changed, under the rules that hold for everybody who deploys.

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

/** With "auto" nobody has asked for it: the autopilot goes on counting. */
export const deployChanges = (
  projectId: string,
  { sha, rebuild }: Change,
  trigger: 'user' | 'auto' = 'user',
): Promise<Result<Stage08View>> =>
  store.use(
    projectId,
    record => {
      const begin = (mode: DriveMode) => refuse(record, mode) ?? drive(record, mode, trigger)
      // A changed setup counts from the first step that it touches.
      if (!sha && !rebuild && retryFrom(record)) return begin('retry')
      if (!isEarly(record)) return begin('start')
      const phase = phaseAgain(record, sha)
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
    true,
  )

/** That of the newest deployment. */
function phaseAgain(record: Stage08Memory, changed: string | null): PhaseRequest | null {
  const [deployment] = record.deployments
  const known = deployment && record.index[deployment.id]
  const id = deployment?.source?.phaseId ?? known?.phase?.id
  const number = deployment?.source?.phaseNumber ?? known?.phase?.number
  const name = deployment?.source?.phaseName ?? known?.phase?.name
  const sha = changed ?? (deployment ? commitOf(record, deployment) : null)
  return id && number !== undefined && sha ? { id, number, name: name || `Phase ${number}`, sha } : null
}
