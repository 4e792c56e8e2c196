// Everything that a support person's assistant may ask of this computer, in four groups that are on or off.

import type { SupportGroup } from '../records'
import type { SupportTool } from './tool'

type Groups = Record<SupportGroup, boolean>

/** How a session starts. Project files are only ever shared once the user has agreed. */
export const DEFAULT_SUPPORT_GROUPS: Readonly<Groups> = {
  diagnostics: true,
  pipeline: true,
  screenshot: true,
  code: false,
}

export const defaultGroups = (screenshot = DEFAULT_SUPPORT_GROUPS.screenshot): Groups => ({
  ...DEFAULT_SUPPORT_GROUPS,
  screenshot,
})

/** Made anew each time: the tools of the pipeline are there only once they are prepared. */
export const supportTools = (): SupportTool[] => []

/** Prepares, once, what takes time. Never rejects: what can't be prepared is left out, and tried again next time. */
export const prepareCatalog = async (): Promise<void> => {}
