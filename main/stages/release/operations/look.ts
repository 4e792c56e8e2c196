// Answers what the user wants to look at: the output of a step, the test environment, and production.

import { fail, ok, type Result } from '../../../core/result'
import { shell } from '../../../core/shell'
import type { DeployStepKey, StepLine } from '../../../deploy/records'
import { STEP_META } from '../../../deploy/steps/table'
import { readStepLines } from '../record/load'
import { store } from '../store'
import { productionUrl } from '../view/production'

/** The output of a step of the newest release. While work goes on, all of it is in the record. */
export const stepLog = (projectId: string, key: DeployStepKey): Promise<Result<StepLine[]>> =>
  store.use(projectId, async record => {
    if (typeof key !== 'string' || !Object.hasOwn(STEP_META, key)) {
      return fail('validation_failed', 'Unknown step.')
    }
    const lines = record.lines.get(key) ?? []
    return lines.length || record.working ? ok(lines) : readStepLines(record, key)
  })

const openAddress = async (url: string | null, missing: string): Promise<Result<null>> => {
  if (!url) return fail('not_found', missing)
  await shell().system.openAddress(url)
  return ok(null)
}

export const openTest = (projectId: string): Promise<Result<null>> =>
  store.use(projectId, ({ testUrl }) => openAddress(testUrl, 'There’s no test environment yet.'))

export const openProduction = (projectId: string): Promise<Result<null>> =>
  store.use(projectId, record =>
    openAddress(
      record.environment?.liveVersion ? productionUrl(record) : null,
      'Nothing is in production yet.',
    ),
  )
