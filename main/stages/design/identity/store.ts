// Keeps the record of stage 03 for each project.

import { fileOf } from '../../common/documents'
import { resume } from '../../common/steps'
import { stageStore } from '../../common/store'
import type { StageStore } from '../../common/store-types'
import { fold } from './fold'
import {
  blank,
  DELIVERABLES,
  deliverablesOf,
  filePath,
  isSaved,
  place,
  type Stage03Memory,
  unfinished,
} from './memory'
import { approves, paceMs, view, waits } from './view'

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
  loaded(record) {
    resume(record)
    record.error ??= unfinished(record)
  },
  paceMs,
  view,
  waits,
  approves,
  approvedFiles(record) {
    const made = deliverablesOf(record).filter(file => isSaved(record, file))
    const own = Object.values(record.artifacts).filter(({ fileName }) => DELIVERABLES.includes(fileName))
    return Promise.all(
      own.map(async artifact => {
        const path = filePath(artifact.fileName)
        // The service has marks in place of what is called like a secret.
        const known = made.find(({ fileName }) => fileName === artifact.fileName)
        return known ? { path, content: known.content } : fileOf(path, artifact)
      }),
    )
  },
})
