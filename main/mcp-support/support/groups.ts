// The four groups of support tools, each on or off. Known before any tool is loaded.

import type { SupportGroups } from './protocol'

/** How a session starts. Project files are only ever shared once the user has agreed. */
export const DEFAULT_SUPPORT_GROUPS: Readonly<SupportGroups> = {
  diagnostics: true,
  pipeline: true,
  screenshot: true,
  code: false,
}

export const defaultGroups = (screenshot = DEFAULT_SUPPORT_GROUPS.screenshot): SupportGroups => ({
  ...DEFAULT_SUPPORT_GROUPS,
  screenshot,
})
