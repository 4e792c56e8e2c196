// Everything that a support person's assistant may ask of this computer, in four groups that are on or off.

import { codeTools } from './code/tools'
import type { SupportTool } from './tool'
import { diagnosticsTools } from './tools/diagnostics'
import { localSettingsTools } from './tools/local-settings'
import { pipelineTools, preparePipeline } from './tools/pipeline'
import { screenshotTools } from './tools/screenshot'

/** Made anew each time: the tools of the pipeline are there only once they are prepared. */
export const supportTools = (): SupportTool[] => [
  ...diagnosticsTools(),
  ...localSettingsTools(),
  ...pipelineTools(),
  ...screenshotTools(),
  ...codeTools(),
]

/** Prepares, once, what takes time. Never rejects: what can't be prepared is left out, and tried again next time. */
export const prepareCatalog = preparePipeline
