// What the checklist holds a release for, and somebody wants so. It counts for the release, whoever looks: the run's log tells the
// others. Whoever finds something else on their computer is asked anew.

import { settingsFile } from '../../../core/settings-file'
import { shortHash } from '../../../deploy/steps/names'
import { projectFile } from '../../common/project-file'
import type { Stage10Memory } from '../memory'

const KEPT = 50

const fileOf = (projectId: string) =>
  settingsFile<{ agreed: string[] }>(projectFile('stage10', projectId, 'agreed.json'))

export function readAgreed(projectId: string): string[] {
  const { agreed } = fileOf(projectId).read()
  return Array.isArray(agreed) ? agreed.filter(asks => typeof asks === 'string') : []
}

export const isAgreed = (
  { agreed, events }: Pick<Stage10Memory, 'agreed' | 'events'>,
  asks: string,
): boolean =>
  agreed.includes(asks) || events.some(event => event.type === 'agreed' && event.of === shortHash(asks))

/** Throws when it can't be kept. */
export function noteAgreed(record: Pick<Stage10Memory, 'project' | 'agreed'>, asks: string): void {
  record.agreed = [...record.agreed, asks].slice(-KEPT)
  fileOf(record.project.id).write({ agreed: record.agreed })
}
