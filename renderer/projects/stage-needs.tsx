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
  stages: number[]
}

/** Each thing that is missing, with the stages that wait for it. Without a template, projects get the built-in pipeline. */
export function needsOf(template: Template | null, here: ToolStatuses): Need[] {
  const needs = new Map<string, Need>()
  const stages = template?.stages ?? standardPipeline()
  for (const [at, stage] of here ? stages.entries() : []) {
    for (const lack of whoCan({ ...stage, number: at + 1, mode: modeOf(stage) }, here!).lacks) {
      const known = needs.get(lack.toolId) ?? { ...lack, stages: [] }
      needs.set(lack.toolId, { ...known, stages: [...known.stages, at + 1] })
    }
  }
  return [...needs.values()]
}

export const useStageNeeds = (template: Template | null): Need[] => needsOf(template, useToolStatuses())

/** "Claude Code for stages 01 and 02, and VASK for stage 01" */
function needsProse(needs: readonly Need[]): string {
  const named = needs.map(({ toolId, stages }) => `${toolName(toolId)} for ${stagesProse(stages)}`)
  const last = named.pop()
  return named.length ? `${named.join(', ')}, and ${last}` : `${last}`
}

export function StageNeeds({ needs, onLeave }: { needs: readonly Need[]; onLeave: () => void }) {
  const navigate = useNavigate()
  // The stage installs that itself.
  const first = needs.find(({ toolId }) => toolId !== 'vask')
  if (!first) return null
  const isHeld = first.stages.includes(1)
  return (
    <InlineAlert
      tone={isHeld ? 'warning' : 'info'}
      title={isHeld ? 'Stage 01 can’t begin here yet' : 'Some stages need more than there is here'}
      actions={
        <Button
          variant="link"
          onClick={() => {
            onLeave()
            void navigate(integrationPath(first.toolId))
          }}
        >
          {first.why === 'over_limit' ? 'Open Integrations' : `Set up ${toolName(first.toolId)}`}
        </Button>
      }
    >
      {first.why === 'over_limit' ? lackText(first) : `Still missing: ${needsProse(needs)}.`}
    </InlineAlert>
  )
}
