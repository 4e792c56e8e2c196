// Keeps the record of stage 03 for each project.

import { fileOf } from '../../common/documents'
import { resumeStep } from '../../common/steps'
import { stageStore } from '../../common/store'
import type { StageStore } from '../../common/store-types'
import { fold } from './fold'
import {
  blank,
  DELIVERABLES,
  deliverablesOf,
  filePath,
  isSaved,
  type Stage03Memory,
  takeArtifacts,
  whyUnfinished,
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
  takeArtifacts,
  fold,
  keepOnReload: ({ missingRepository, noImages, error, runs }, loaded) => ({
    missingRepository,
    // That nobody can draw stays on the screen until a new run has begun.
    ...(noImages && runs.length === loaded.runs.length && { noImages, error }),
  }),
  onLoaded(record) {
    resumeStep(record)
    record.error ??= whyUnfinished(record)
  },
  paceMs,
  view,
  waits,
  approves,
  approvedFiles(record) {
    const savedFiles = deliverablesOf(record).filter(file => isSaved(record, file))
    const ownArtifacts = Object.values(record.artifacts).filter(({ fileName }) =>
      DELIVERABLES.includes(fileName),
    )
    return Promise.all(
      ownArtifacts.map(async artifact => {
        const path = filePath(artifact.fileName)
        // The service's copy has marks in place of whatever looks like a secret, so the text from here is better.
        const saved = savedFiles.find(({ fileName }) => fileName === artifact.fileName)
        return saved ? { path, content: saved.content } : fileOf(path, artifact)
      }),
    )
  },
})
