// Keeps the record of stage 03 for each project.

import { fileOf } from '../../common/documents'
import { resume } from '../../common/steps'
import { stageStore } from '../../common/store'
import type { StageStore } from '../../common/store-types'
import {
  approves,
  blank,
  DELIVERABLES,
  filePath,
  fold,
  paceMs,
  place,
  type Stage03Memory,
  view,
  waits,
} from './memory'

export const store: StageStore<'visual_identity', Stage03Memory> = stageStore<
  'visual_identity',
  Stage03Memory
>({
  kind: 'visual_identity',
  name: 'Visual identity',
  busy: 'The visual identity is still being generated.',
  blank,
  place,
  fold,
  keep: ({ missingRepository, noImages, error, runs }, loaded) => ({
    missingRepository,
    // Until somebody has begun after all.
    ...(noImages && runs.length === loaded.runs.length && { noImages, error }),
  }),
  loaded: resume,
  paceMs,
  view,
  waits,
  approves,
  approvedFiles: r =>
    Promise.all(
      Object.values(r.artifacts)
        .filter(({ fileName }) => DELIVERABLES.includes(fileName))
        .map(artifact => fileOf(filePath(artifact.fileName), artifact)),
    ),
})
