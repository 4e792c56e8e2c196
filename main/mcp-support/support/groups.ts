// The four groups of support tools, each on or off. Known before any tool is loaded.

import { DEFAULT_SUPPORT_GROUPS } from '../../../common/support'
import type { SupportGroups } from './protocol'

export const defaultGroups = (screenshot = DEFAULT_SUPPORT_GROUPS.screenshot): SupportGroups => ({
  ...DEFAULT_SUPPORT_GROUPS,
  screenshot,
})
