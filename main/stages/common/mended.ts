// Code that a later stage has mended is on the base branch without having been tested: the tests learn of it.

import { path } from '../../session'
import type { StageKind } from '../../session/records'
import type { StageRecord } from './record'
import type { StageStore } from './store-types'

/** An older service doesn't take it. */
export const tellMended = <K extends StageKind, R extends StageRecord>(store: StageStore<K, R>, r: R): void =>
  store.post(r, {
    method: 'POST',
    path: path`/projects/${r.project.id}/stages/${r.stage.number}/changed-code`,
    body: {},
  })
