/**
 * The pictures of the screens, as addresses by the ids of their frames. They are read again when `version` says that there are
 * new ones.
 */
import { useApi } from '../../ui/data'

export type Thumbnails = Readonly<Record<string, string>>

const NO_THUMBNAILS: Thumbnails = {}

export const useThumbnails = (projectId: string, version: number): Thumbnails =>
  useApi('stage04.thumbnails', () => window.plovin!.stage04.thumbnails(projectId), [projectId], {
    asOf: String(version),
    keep: false,
  }).data ?? NO_THUMBNAILS
