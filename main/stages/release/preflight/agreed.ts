// Some checks before a release can be confirmed: "yes, it is meant so". This keeps what was confirmed on this computer. The others of the
// team learn it from the run's log. Whoever finds something else on their own computer is asked anew.

import { settingsFile } from '../../../core/settings-file'
import { shortHash } from '../../../deploy/steps/names'
import { projectFile } from '../../common/project-file'
import type { Stage10Memory } from '../memory'

const MOST_KEPT = 50

const fileOf = (projectId: string) =>
  settingsFile<{ agreed: string[] }>(projectFile('stage10', projectId, 'agreed.json'))

export function readAgreed(projectId: string): string[] {
  const { agreed } = fileOf(projectId).read()
  return Array.isArray(agreed) ? agreed.filter(asks => typeof asks === 'string') : []
}

/**
 * Whether anybody has confirmed this. `asks` stands for exactly what a check has told them, as
 * "taken shop.example.com 10.0.0.9:80".
 */
export const isAgreed = (
  { agreed, events }: Pick<Stage10Memory, 'agreed' | 'events'>,
  asks: string,
): boolean =>
  agreed.includes(asks) || events.some(event => event.type === 'agreed' && event.of === shortHash(asks))

/** Throws when the file can't be written. */
export function noteAgreed(record: Pick<Stage10Memory, 'project' | 'agreed'>, asks: string): void {
  record.agreed = [...record.agreed, asks].slice(-MOST_KEPT)
  fileOf(record.project.id).write({ agreed: record.agreed })
}
