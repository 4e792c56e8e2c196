/** The tools that a template's stages call: each with what the workspace and this computer say of it. */
import type { ListedIntegration } from '../../../main/integrations/records'
import type { PipelineTemplate } from '../../../main/session/records'
import { mergeIntegrations } from '../../integrations/catalog'
import { toolsOf } from '../../projects/pipeline/stages/tool-statuses'
import { needsOf } from '../../projects/stage-needs'
import type { Loaded } from '../../ui/data'
import { toolName } from '../../ui/format'
import { useScans } from './scans'
import { viewOf } from './tool-view'
import type { ListedTool } from './tools-table'

export function useTemplateTools(
  template: PipelineTemplate | null,
  workspace: Pick<Loaded<ListedIntegration[]>, 'data' | 'loading'>,
) {
  const toolsHere = workspace.data && toolsOf(workspace.data)
  const rows = mergeIntegrations(workspace.data ?? [])
    .map(row => ({ ...row, stagesUsed: stagesCalling(row.toolId, template) }))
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

/** The numbers of the stages that call the tool. */
const stagesCalling = (toolId: string, template: PipelineTemplate | null): number[] =>
  template?.stages.flatMap(({ tools }, index) => (tools.includes(toolId) ? [index + 1] : [])) ?? []
