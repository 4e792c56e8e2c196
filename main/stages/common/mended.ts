// A stage after the tests may fix code, and that comes to the base branch without having been tested. The service is told,
// so that the tests have to run again.

import { call, path } from '../../session'
import type { StageKind } from '../../session/records'
import type { StageRecord } from './record'
import type { StageStore } from './store-types'

const changedCode = ({ project, stage }: Pick<StageRecord, 'project' | 'stage'>) =>
  path`/projects/${project.id}/stages/${stage.number}/changed-code`

/** After a fix. The service hears of it, however late. */
export const tellMended = <K extends StageKind, R extends StageRecord>(
  store: StageStore<K, R>,
  record: R,
): void => store.post(record, { method: 'POST', path: changedCode(record), body: {} })

/**
 * When a stage finds commits of others that came after the tests. To be waited for: until the service knows, it refuses to
 * run the tests again.
 */
export const tellChanged = (record: Pick<StageRecord, 'project' | 'stage'>): Promise<unknown> =>
  call('POST', changedCode(record))
