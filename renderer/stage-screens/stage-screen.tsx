/** The screen of whichever stage the address names: chosen by the stage’s kind, not by its place in the pipeline. */
import type { ComponentType } from 'react'
import { useParams } from 'react-router'
import { kindOf } from '../../common/stage-kinds'
import type { StageKind } from '../../main/session/records'
import { useProject } from '../ui/data'
import { hasStageScreen, pad2 } from '../ui/format'
import { useSelectedProject } from '../ui/session'
import { Stage05Screen } from './build-plan/stage05-screen'
import { Stage07Screen } from './checks/stage07-screen'
import {
  Missing,
  neighboursOf,
  OpenStageContext,
  StageAgentProvider,
  StageLoading,
  TopBar,
  useActiveTime,
} from './common'
import { Stage02Screen } from './features/stage02-screen'
import { Stage03Screen } from './identity/stage03-screen'
import { Stage06Screen } from './implementation/stage06-screen'
import { Stage01Screen } from './premise/stage01-screen'
import { Stage10Screen } from './release/stage10-screen'
import { Stage04Screen } from './screen-flow/stage04-screen'
import { Stage08Screen } from './test-deploy/stage08-screen'
import { Stage09Screen } from './validation/stage09-screen'

/**
 * A kind added to StageKind doesn't compile until it has a screen here. A project can still bring
 * a kind that this record lacks, which is why StageByKind asks hasStageScreen first.
 */
const SCREENS: Record<StageKind, ComponentType<{ projectId: string }>> = {
  premise: Stage01Screen,
  features: Stage02Screen,
  visual_identity: Stage03Screen,
  screen_flow: Stage04Screen,
  phase_breakdown: Stage05Screen,
  implementation: Stage06Screen,
  testing: Stage07Screen,
  deploy_test: Stage08Screen,
  validation: Stage09Screen,
  deploy_production: Stage10Screen,
}

export function StageScreen() {
  const { selected } = useSelectedProject()
  if (!selected) {
    return <Missing title="No project selected" body="Pick a project in the sidebar to open its stages." />
  }
  // The key mounts everything below anew when another project is selected, so no state of one
  // project's stage is carried into the next.
  return <StageByKind key={selected.id} projectId={selected.id} />
}

function StageByKind({ projectId }: { projectId: string }) {
  // An address such as "abc" gives NaN, which equals no stage number, so the stage stays null.
  const stageNumber = Number(useParams().stageNumber)
  const detail = useProject(projectId)
  const { data, loading } = detail
  const stage = data?.stages.find(({ number }) => number === stageNumber) ?? null
  // Called before anything is decided, as hooks must run on each render. The number is null until
  // the stage is found.
  useActiveTime(projectId, stage?.number ?? null)

  // The order matters: without data nothing can be said about the stage, so a missing stage is
  // reported only once the project is there. While loading there is just the top bar; after a
  // failure, StageLoading gets the project's handle.
  function screen() {
    const unnamed = `Stage ${pad2(stageNumber || 0)}`
    if (!data) return loading ? <TopBar title={unnamed} /> : <StageLoading title={unnamed} handle={detail} />
    if (!stage) return <Missing title={unnamed} body="This project has no such stage." />
    // False when the stage has no screen, which leads to the notice below.
    const Screen = hasStageScreen(stage) && SCREENS[kindOf(stage)!]
    if (Screen) return <Screen projectId={projectId} />
    return (
      <Missing
        title={`${pad2(stageNumber)} · ${stage.name}`}
        body="This stage’s screen comes next. Its status and runs are on the pipeline overview."
      />
    )
  }
  // The providers also wrap the loading and missing cases, with no tools and null then. A stage is
  // found only in loaded data, so `data!` holds wherever it is read.
  return (
    <StageAgentProvider tools={stage?.tools ?? []}>
      <OpenStageContext value={stage && neighboursOf(data!.stages, stage)}>{screen()}</OpenStageContext>
    </StageAgentProvider>
  )
}
