// How the user wants stage 06 to work. It is kept on this computer, for each project.

import { settingsFile } from '../../../core/settings-file'
import type { Stage06Options } from './records'

const file = settingsFile<Record<string, Partial<Stage06Options>>>('stage06.json')

const DEFAULTS: Stage06Options = { stopAfterTask: false }

export const getOptions = (projectId: string): Stage06Options => ({ ...DEFAULTS, ...file.read()[projectId] })

/** Throws when they can't be written. */
export function saveOptions(projectId: string, raw: unknown): Stage06Options {
  const options = { stopAfterTask: (raw as Stage06Options | null)?.stopAfterTask === true }
  file.change({ [projectId]: options })
  return options
}
