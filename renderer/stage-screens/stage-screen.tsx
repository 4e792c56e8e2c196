/** The screen of whichever stage the address names: chosen by the stage’s kind, not by its place in the pipeline. */
import type { ReactNode } from 'react'
import { useParams } from 'react-router'
import { stageAfter as comesAfter } from '../../common/iterations'
import { kindOf, stageOfKind } from '../../common/stage-kinds'
import type { Project, Stage, StageKind } from '../../main/session/records'
import { type Loaded, useApi } from '../ui/data'
import { hasStageScreen, pad2 } from '../ui/format'
import { type SelectedProject, useSelectedProject } from '../ui/session'
import { Stage05Screen } from './build-plan/stage05-screen'
import { Stage07Screen } from './checks/stage07-screen'
import { KnownStage, Missing, StageAgentProvider, StageLoading, TopBar, useActiveTime } from './common'
import { Stage02Screen } from './features/stage02-screen'
import { Stage03Screen } from './identity/stage03-screen'
import { Stage06Screen } from './implementation/stage06-screen'
import { scopeOf, stageAfter, upstreamOf } from './neighbours'
import { Stage01Screen } from './premise/stage01-screen'
import { Stage10Screen } from './release/stage10-screen'
import { Stage04Screen } from './screen-flow/stage04-screen'
import { Stage08Screen } from './test-deploy/stage08-screen'
import { Stage09Screen } from './validation/stage09-screen'

interface Place {
  project: SelectedProject
  /** "01 · Premise / Need" */
  title: string
  next: Stage | null
  stage: Stage
  stages: readonly Stage[]
}

const SCREENS: Record<StageKind, (place: Place) => ReactNode> = {
  premise: ({ project, title, next }) => <Stage01Screen project={project} title={title} next={next} />,
  features: ({ project, title, next, stage, stages }) => (
    <Stage02Screen
      project={project}
      title={title}
      next={next}
      premise={stageOfKind(stages, 'premise')?.number ?? null}
      scope={scopeOf(stages, stage)}
    />
  ),
  visual_identity: ({ project, title, next }) => (
    <Stage03Screen project={project} title={title} next={next} />
  ),
  screen_flow: ({ project, title, next, stage, stages }) => (
    <Stage04Screen
      project={project}
      title={title}
      next={next}
      upstream={upstreamOf(stages, stage)}
      testing={stageAfter(stages, stage, 'testing')}
    />
  ),
  phase_breakdown: ({ project, title, next, stage, stages }) => (
    <Stage05Screen project={project} title={title} next={next} upstream={upstreamOf(stages, stage)} />
  ),
  implementation: ({ project, title, next, stage, stages }) => (
    <Stage06Screen
      project={project}
      title={title}
      next={next}
      upstream={upstreamOf(stages, stage)}
      deployStage={stageAfter(stages, stage, 'deploy_test')}
    />
  ),
  testing: ({ project, title, next, stage, stages }) => (
    <Stage07Screen project={project} title={title} next={next} upstream={upstreamOf(stages, stage)} />
  ),
  deploy_test: ({ project, title, next, stage, stages }) => (
    <Stage08Screen project={project} title={title} next={next} upstream={upstreamOf(stages, stage)} />
  ),
  deploy_production: ({ project, title }) => <Stage10Screen project={project} title={title} />,
  validation: ({ project, title, next }) => <Stage09Screen project={project} title={title} next={next} />,
}

export function StageScreen() {
  const { selected } = useSelectedProject()
  if (!selected) {
    return <Missing title="No project selected" body="Pick a project in the sidebar to open its stages." />
  }
  return <StageByKind key={selected.id} project={selected} />
}

function StageByKind({ project }: { project: SelectedProject }) {
  const n = Number(useParams().stageNumber)
  const detail = useApi('pipeline.getProject', () => window.plovin!.pipeline.getProject(project.id), [
    project.id,
  ])
  const stage = detail.data?.stages.find(({ number }) => number === n) ?? null
  useActiveTime(project.id, stage?.number ?? null)
  return (
    <StageAgentProvider tools={stage?.tools ?? []}>
      <KnownStage value={stage}>
        <StageScreenOf project={project} n={n} detail={detail} stage={stage} />
      </KnownStage>
    </StageAgentProvider>
  )
}

interface StageScreenOfProps {
  project: SelectedProject
  n: number
  detail: Pick<Loaded<Project>, 'data' | 'loading' | 'error' | 'reload'>
  stage: Stage | null
}

function StageScreenOf({ project, n, detail, stage }: StageScreenOfProps) {
  const { data, loading } = detail
  const unnamed = `Stage ${pad2(n || 0)}`
  if (!data) {
    if (loading) return <TopBar project={project} title={unnamed} />
    return <StageLoading project={project} title={unnamed} s={detail} />
  }
  if (!stage) return <Missing title={unnamed} body="This project has no such stage." />

  const title = `${pad2(stage.number)} · ${stage.name}`
  if (hasStageScreen(stage)) {
    const { stages } = data
    return SCREENS[kindOf(stage)!]({ project, title, next: comesAfter(stages, stage.number), stage, stages })
  }
  return (
    <Missing
      title={title}
      body="This stage’s screen comes next. Its status and runs are on the pipeline overview."
    />
  )
}
