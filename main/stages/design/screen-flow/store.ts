// Keeps the record of stage 04 for each project.

import { ok } from '../../../core/result'
import { fileOf } from '../../common/documents'
import { stoppedBeforeReview } from '../../common/runs'
import { resume } from '../../common/steps'
import { stageStore } from '../../common/store'
import type { StageStore } from '../../common/store-types'
import { PEN_FILE, penStatus } from '../pen-dev'
import { readDescription, readInputs } from './inputs'
import { DESIGN_MD } from './inventory'
import {
  approves,
  BUSY,
  blank,
  DESCRIPTION,
  DESIGN,
  fold,
  hasOldDescription,
  isUnfinished,
  modeOf,
  ownFiles,
  phaseOf,
  place,
  type Stage04Memory,
  view,
  waits,
} from './memory'
import { readSources } from './sources'

const PLACES = { [DESIGN]: PEN_FILE, [DESCRIPTION]: DESIGN_MD }

export const store: StageStore<'screen_flow', Stage04Memory> = stageStore<'screen_flow', Stage04Memory>({
  kind: 'screen_flow',
  name: 'Screen flow',
  busy: BUSY,
  blank,
  place,
  async load(record) {
    const [pen, sources] = await Promise.all([
      penStatus(record.checkout?.path ?? null, null),
      modeOf(record) === 'import' ? readSources() : [],
      readInputs(record),
      readDescription(record),
    ])
    return ok(Object.assign(record, { pen, sources }))
  },
  refresh: readInputs,
  fold,
  // What Pen.dev has shown is known to this process alone.
  keep: ({ missingRepository, document, pen, thumbsVersion }, loaded) => ({
    missingRepository,
    document,
    pen: { ...loaded.pen, saved: pen.saved },
    thumbsVersion: thumbsVersion + 1,
  }),
  loaded(record) {
    // Only the log tells that the folder has half of another one.
    if (isUnfinished(record) || hasOldDescription(record)) {
      record.description = record.savedDescription ?? record.description
    }
    resume(record)
    if (phaseOf(record) === 'review') record.error ??= stoppedBeforeReview(record)
  },
  paceMs: 250,
  view,
  waits,
  approves,
  approvedFiles: record =>
    Promise.all(
      ownFiles(record).flatMap(name => {
        const artifact = record.artifacts[name]
        return artifact ? [fileOf(PLACES[name], artifact)] : []
      }),
    ),
})
