// Code that a later stage has mended is on the base branch without having been tested: the tests learn of it.

import { call, path } from '../../session'
import type { StageKind } from '../../session/records'
import type { StageRecord } from './record'
import type { StageStore } from './store-types'

const changedCode = ({ project, stage }: Pick<StageRecord, 'project' | 'stage'>) =>
  path`/projects/${project.id}/stages/${stage.number}/changed-code`

/** An older service doesn't take it. */
export const tellMended = <K extends StageKind, R extends StageRecord>(
  store: StageStore<K, R>,
  record: R,
): void => store.post(record, { method: 'POST', path: changedCode(record), body: {} })

/** The same of what a later stage has only found: until the tests know, they refuse to run again. */
export const tellChanged = (record: Pick<StageRecord, 'project' | 'stage'>): Promise<unknown> =>
  call('POST', changedCode(record))
