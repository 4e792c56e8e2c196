// All tools that a support person's assistant can call on this computer. They are in four groups, each of which is on or off.

import { codeTools } from './code/tools'
import type { SupportTool } from './tool'
import { diagnosticsTools } from './tools/diagnostics'
import { localSettingsTools } from './tools/local-settings'
import { pipelineTools, preparePipeline } from './tools/pipeline'
import { screenshotTools } from './tools/screenshot'

/** The list is made anew each time, because the pipeline's tools are only in it once they are prepared. */
export const supportTools = (): SupportTool[] => [
  ...diagnosticsTools(),
  ...localSettingsTools(),
  ...pipelineTools(),
  ...screenshotTools(),
  ...codeTools(),
]

/** Prepares the tools that take time. When that fails, they are left out, and the next call tries again. */
export const prepareCatalog = preparePipeline
