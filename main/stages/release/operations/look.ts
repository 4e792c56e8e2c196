// What the user looks at: the stage, what a step has said, and the two addresses.

import { fail, ok, type Result } from '../../../core/result'
import { shell } from '../../../core/shell'
import type { DeployStepKey, StepLine } from '../../../deploy/records'
import { STEP_META } from '../../../deploy/steps/table'
import { readStepLines } from '../record/load'
import { store } from '../store'
import { productionUrl } from '../view/production'

export const stepLog = (projectId: string, key: DeployStepKey): Promise<Result<StepLine[]>> =>
  store.use(projectId, async record => {
    if (typeof key !== 'string' || !Object.hasOwn(STEP_META, key)) {
      return fail('validation_failed', 'Unknown step.')
    }
    const known = record.lines.get(key) ?? []
    return known.length || record.working ? ok(known) : readStepLines(record, key)
  })

const open = async (url: string | null, missing: string): Promise<Result<null>> => {
  if (!url) return fail('not_found', missing)
  await shell().system.openAddress(url)
  return ok(null)
}

export const openTest = (projectId: string): Promise<Result<null>> =>
  store.use(projectId, ({ testUrl }) => open(testUrl, 'There’s no test environment yet.'))

export const openProduction = (projectId: string): Promise<Result<null>> =>
  store.use(projectId, record =>
    open(record.environment?.liveVersion ? productionUrl(record) : null, 'Nothing is in production yet.'),
  )
