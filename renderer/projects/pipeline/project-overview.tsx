/** One project’s pipeline, as a list of its stages or as a loop, with what belongs to the project beside it. */
import { TriangleAlert } from 'lucide-react'
import { useState } from 'react'
import { useNavigate } from 'react-router'
import type { Project } from '../../../main/session/records'
import { useAction, useConnectivity, useRemembered } from '../../ui/data'
import { hasStageScreen, stagePath } from '../../ui/format'
import { Page } from '../../ui/frame/page'
import { Button, EmptyState, Loading } from '../../ui/kit'
import { type SelectedProject, useSelectedProject, useStageAccess } from '../../ui/session'
import { isLoopProject } from './loop/loop'
import { LoopView } from './loop/loop-view'
import styles from './overview.module.css'
import { OverviewActions } from './overview-actions'
import { useOverviewData } from './overview-data'
import { OverviewHeader } from './overview-header'
import { ContextRail } from './rail/context-rail'
import { startBlock, startsNext } from './stages/rules'
import { StageList } from './stages/stage-list'
import { TemplateSwitchDialog } from './template-switch/template-switch-dialog'

export function ProjectOverview({ selected }: { selected: SelectedProject }) {
  const { loaded, artifacts, loop, statuses, pipelineFile } = useOverviewData(selected)
  const { data: project, reload } = loaded
  const { online } = useConnectivity()
  const { canRun } = useStageAccess()
  const navigate = useNavigate()
  const [chosenView, setChosenView] = useRemembered(`plovin.pipeline.view.${selected.id}`)
  const [selectedNode, setSelectedNode] = useState<number | null>(null)
  const [expanded, setExpanded] = useExpanded(project, loaded.refreshing)
  const [switchOpen, setSwitchOpen] = useState(false)
  const { busy, error, run } = useAction<'toggle'>()
  const toggling = busy !== null

  const loopOffered = isLoopProject(project) && loop.supported !== false
  const view = loopOffered && chosenView !== 'list' ? 'loop' : 'list'

  const togglePause = async ({ id, paused }: Project) => {
    const { pipeline } = window.plovin!
    const result = await run(
      'toggle',
      () => (paused ? pipeline.resumeProject(id) : pipeline.pauseProject(id)),
      'Couldn’t update the pipeline.',
    )
    if (result.ok) reload()
  }

  const focusStage = (number: number) => {
    const stage = project?.stages.find(each => each.number === number)
    if (stage && hasStageScreen(stage)) return void navigate(stagePath(stage))
    if (view === 'loop') return setSelectedNode(number)
    setExpanded(number)
    requestAnimationFrame(() =>
      document.getElementById(`stage-${number}`)?.scrollIntoView({ behavior: 'smooth', block: 'center' }),
    )
  }

  const name = { label: project?.name ?? selected.name, to: '/pipeline' }
  const crumbs =
    view === 'loop'
      ? [name, { label: 'Pipeline', to: '/pipeline' }, { label: 'Loop view' }]
      : [name, { label: 'Pipeline' }]

  if (!project) {
    return (
      <Page crumbs={crumbs}>
        {loaded.loading ? (
          <Loading className={styles.middle}>Loading the pipeline…</Loading>
        ) : (
          <LoadFailure name={selected.name} error={loaded.error} onRetry={reload} />
        )}
      </Page>
    )
  }

  const header = (
    <OverviewHeader
      project={project}
      view={view}
      onView={loopOffered ? setChosenView : null}
      toggling={toggling}
      onResume={() => togglePause(project)}
      error={error}
    />
  )
  const shared = {
    statuses,
    pipelineFile,
    onChanged: reload,
    onChangePipeline: () => setSwitchOpen(true),
  }
  return (
    <Page
      crumbs={crumbs}
      actions={
        <OverviewActions
          project={project}
          toggling={toggling}
          onTogglePause={() => togglePause(project)}
          onReview={focusStage}
          quiet={
            view === 'list' &&
            canRun &&
            project.stages.some(
              stage =>
                stage.number === expanded && startsNext(stage, startBlock(project, stage, online, statuses)),
            )
          }
        />
      }
    >
      {view === 'loop' && isLoopProject(project) ? (
        <LoopView
          {...shared}
          project={project}
          data={loop}
          selected={selectedNode}
          onSelect={setSelectedNode}
        >
          {header}
        </LoopView>
      ) : (
        <div className={styles.room}>
          <div className={styles.overview}>
            <div className={styles.main}>
              {header}
              <StageList
                project={project}
                artifacts={artifacts.data ?? []}
                statuses={statuses}
                expanded={expanded}
                onExpand={setExpanded}
                onChanged={reload}
              />
            </div>
            <ContextRail
              {...shared}
              project={project}
              artifacts={artifacts}
              onViewArtifacts={() => navigate('/artifacts')}
            />
          </div>
        </div>
      )}
      {switchOpen && (
        <TemplateSwitchDialog project={project} onClose={() => setSwitchOpen(false)} onChanged={reload} />
      )}
    </Page>
  )
}

/** The stage that is open in the list: first the one that the pipeline is at, then whichever the user opens. */
function useExpanded(project: Project | null, refreshing: boolean) {
  const [chosen, setChosen] = useState<number | null>()
  // What was cached may be from another day; the pipeline's place counts once it is known.
  if (chosen === undefined && project && !refreshing) setChosen(project.currentStage)
  return [chosen === undefined ? (project?.currentStage ?? null) : chosen, setChosen] as const
}

interface LoadFailureProps {
  name: string
  error: string | null
  onRetry: () => void
}

function LoadFailure({ name, error, onRetry }: LoadFailureProps) {
  const { clear } = useSelectedProject()
  return (
    <EmptyState
      icon={TriangleAlert}
      title={`Couldn’t load ${name}`}
      description={error}
      className={styles.middle}
      actions={
        <>
          <Button onClick={clear}>Choose another project</Button>
          <Button variant="primary" onClick={onRetry}>
            Try again
          </Button>
        </>
      }
    />
  )
}
