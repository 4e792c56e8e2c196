// Keeps the record of stage 04 for each project.

import { ok } from '../../../core/result'
import { fileOf } from '../../common/documents'
import { stoppedBeforeReview } from '../../common/runs'
import { resumeStep } from '../../common/steps'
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
  type Stage04Memory,
  takeArtifacts,
  view,
  waits,
} from './memory'
import { readSources } from './sources'

/** Where the stage's documents lie in the repository. */
const PLACES = { [DESIGN]: PEN_FILE, [DESCRIPTION]: DESIGN_MD }

export const store: StageStore<'screen_flow', Stage04Memory> = stageStore<'screen_flow', Stage04Memory>({
  kind: 'screen_flow',
  name: 'Screen flow',
  busy: BUSY,
  blank,
  takeArtifacts,
  async load(record) {
    const [pen, sources] = await Promise.all([
      // Null: nobody knows yet whether the design file has all that Pen.dev shows.
      penStatus(record.checkout?.path ?? null, null),
      modeOf(record) === 'import' ? readSources() : [],
      readInputs(record),
      readDescription(record),
    ])
    record.pen = pen
    record.sources = sources
    return ok(record)
  },
  refresh: readInputs,
  fold,
  // What this process has read from Pen.dev is in no log. A higher `thumbsVersion` has the screens load the pictures again.
  keepOnReload: ({ missingRepository, document, pen, thumbsVersion }, loaded) => ({
    missingRepository,
    document,
    pen: { ...loaded.pen, saved: pen.saved },
    thumbsVersion: thumbsVersion + 1,
  }),
  onLoaded(record) {
    // The log tells when the DESIGN.md in the folder is an agent's unfinished one, or an earlier version. Then the uploaded text counts.
    if (isUnfinished(record) || hasOldDescription(record)) {
      record.description = record.savedDescription ?? record.description
    }
    resumeStep(record)
    if (phaseOf(record) === 'review') record.error ??= stoppedBeforeReview(record)
  },
  // The view is large, so it is sent at most so often.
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
