/** Says before a project is made what its stages lack here, and leads to where that is mended. */
import { useNavigate } from 'react-router'
import { standardPipeline } from '../../common/stage-kinds'
import { modeOf } from '../../common/stage-modes'
import { type Lack, lackText, whoCan } from '../../common/who-can'
import type { PipelineTemplate } from '../../main/session/records'
import { integrationPath, stagesProse } from '../integrations/catalog'
import { toolName } from '../ui/format'
import { Button, InlineAlert } from '../ui/kit'
import type { ToolStatuses } from './pipeline/stages/rules'
import { useToolStatuses } from './pipeline/stages/tool-statuses'

type Template = Pick<PipelineTemplate, 'stages'>

interface Need extends Lack {
  /** Numbers of the stages that wait for it. */
  stages: number[]
}

/**
 * Each tool that is missing here, with the stages that wait for it. Without a template, projects get the built-in pipeline.
 * As long as nobody knows which tools there are, nothing is missing.
 */
export function needsOf(template: Template | null, toolStatuses: ToolStatuses): Need[] {
  if (!toolStatuses) return []

  const needs = new Map<string, Need>()
  const stages = template?.stages ?? standardPipeline()
  for (const [index, stage] of stages.entries()) {
    const number = index + 1
    const { lacks } = whoCan({ ...stage, number, mode: modeOf(stage) }, toolStatuses)
    for (const lack of lacks) {
      const need = needs.get(lack.toolId) ?? { ...lack, stages: [] }
      need.stages.push(number)
      needs.set(lack.toolId, need)
    }
  }
  return [...needs.values()]
}

export const useStageNeeds = (template: Template | null): Need[] => needsOf(template, useToolStatuses())

/** "Claude Code for stages 01 and 02, and VASK for stage 01" */
function needsProse(needs: readonly Need[]): string {
  const phrases = needs.map(({ toolId, stages }) => `${toolName(toolId)} for ${stagesProse(stages)}`)
  const last = phrases.pop()
  return phrases.length ? `${phrases.join(', ')}, and ${last}` : `${last}`
}

export function StageNeeds({ needs, onLeave }: { needs: readonly Need[]; onLeave: () => void }) {
  const navigate = useNavigate()
  // The button never leads to VASK, and where only that is missing there is no notice: the stage that needs it offers to install it.
  const firstNeed = needs.find(({ toolId }) => toolId !== 'vask')
  if (!firstNeed) return null

  const isFirstStageHeld = firstNeed.stages.includes(1)
  const isOverLimit = firstNeed.why === 'over_limit'
  return (
    <InlineAlert
      tone={isFirstStageHeld ? 'warning' : 'info'}
      title={isFirstStageHeld ? 'Stage 01 can’t begin here yet' : 'Some stages need more than there is here'}
      actions={
        <Button
          variant="link"
          onClick={() => {
            onLeave()
            void navigate(integrationPath(firstNeed.toolId))
          }}
        >
          {isOverLimit ? 'Open Integrations' : `Set up ${toolName(firstNeed.toolId)}`}
        </Button>
      }
    >
      {isOverLimit ? lackText(firstNeed) : `Still missing: ${needsProse(needs)}.`}
    </InlineAlert>
  )
}
