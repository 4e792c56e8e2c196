// What the checklist holds a release for, and somebody on this computer wants so. Another one asks anew: there the word is typed by
// somebody who may not know.

import { settingsFile } from '../../../core/settings-file'
import { projectFile } from '../../common/project-file'
import type { Stage10Memory } from '../memory'

const KEPT = 50

const fileOf = (projectId: string) =>
  settingsFile<{ agreed: string[] }>(projectFile('stage10', projectId, 'agreed.json'))

export function readAgreed(projectId: string): string[] {
  const { agreed } = fileOf(projectId).read()
  return Array.isArray(agreed) ? agreed.filter(asks => typeof asks === 'string') : []
}

/** Throws when it can't be kept. */
export function noteAgreed(r: Pick<Stage10Memory, 'project' | 'agreed'>, asks: string): void {
  r.agreed = [...r.agreed, asks].slice(-KEPT)
  fileOf(r.project.id).write({ agreed: r.agreed })
}
