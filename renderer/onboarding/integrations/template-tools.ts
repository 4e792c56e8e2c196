/** The tools that a template's stages call: each with what the workspace and this computer say of it. */
import type { ListedIntegration } from '../../../main/integrations/records'
import type { PipelineTemplate } from '../../../main/session/records'
import { mergeIntegrations } from '../../integrations/catalog'
import { numbered, stagesUsing } from '../../projects/pipeline/stages/rules'
import { toolsOf } from '../../projects/pipeline/stages/tool-statuses'
import { needsOf } from '../../projects/stage-needs'
import { type Loaded, usePolling } from '../../ui/data'
import { toolName } from '../../ui/format'
import { useScans } from './scans'
import { viewOf } from './tool-view'
import type { ListedTool } from './tools-table'

const PLATFORM_MS = 3000

export function useTemplateTools(
  template: PipelineTemplate | null,
  workspace: Pick<Loaded<ListedIntegration[]>, 'data' | 'loading' | 'reload'>,
) {
  const { data, reload } = workspace
  const toolsHere = data && toolsOf(data)
  const isPlatformUnknown = data !== null && !toolsHere?.get('plovin_platform')?.models
  // The list doesn't wait for a server that takes its time to name its models.
  usePolling(reload, { everyMs: PLATFORM_MS, isActive: isPlatformUnknown })
  const rows = mergeIntegrations(data ?? [])
    .map(row => ({
      ...row,
      stagesUsed: stagesUsing(row.toolId, numbered(template), toolsHere).map(({ number }) => number),
    }))
    .filter(({ stagesUsed }) => stagesUsed.length > 0)
  const { scans, scanOne, scanAll } = useScans(rows.map(({ toolId }) => toolId))

  const tools = rows.map((row): ListedTool => {
    const knownTool = {
      ...row,
      status: workspace.loading ? null : row.status,
      models: toolsHere?.get(row.toolId)?.models,
    }
    return { row, view: viewOf(knownTool, scans[row.toolId]) }
  })
  const missingForFirstStage = needsOf(template, toolsHere)
    .filter(({ stages }) => stages.includes(1))
    .map(({ toolId }) => toolName(toolId))

  return {
    tools,
    /** The names of the tools without which no project can begin here. */
    missingForFirstStage,
    scanOne,
    scanAll,
  }
}
