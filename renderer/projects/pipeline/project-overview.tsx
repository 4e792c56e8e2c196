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
import { ListView } from './list-view'
import { isLoopProject } from './loop/loop'
import { LoopView } from './loop/loop-view'
import styles from './overview.module.css'
import { OverviewActions } from './overview-actions'
import { useOverviewData } from './overview-data'
import { OverviewHeader } from './overview-header'
import { startBlock, startsNext, type ToolStatuses } from './stages/rules'
import { TemplateSwitchDialog } from './template-switch/template-switch-dialog'

export function ProjectOverview({ selected }: { selected: SelectedProject }) {
  const { loaded, artifacts, loop, statuses, pipelineFile } = useOverviewData(selected)
  const { data: project, reload } = loaded
  const { togglePause, toggling, error } = usePauseToggle(reload)
  const [switchOpen, setSwitchOpen] = useState(false)

  const [chosenView, setChosenView] = useRemembered(`plovin.pipeline.view.${selected.id}`)
  const canShowLoop = isLoopProject(project) && loop.supported !== false
  const view = canShowLoop && chosenView !== 'list' ? 'loop' : 'list'

  // Each view remembers its own stage: the loop the one that is selected, the list the one that is open.
  const [selectedNode, setSelectedNode] = useState<number | null>(null)
  const [expanded, setExpanded] = useExpanded(project, loaded.refreshing)
  const isStartOffered = useIsStartOffered(project, expanded, statuses)

  const navigate = useNavigate()
  const focusStage = (stageNumber: number) => {
    const stage = project?.stages.find(({ number }) => number === stageNumber)
    if (stage && hasStageScreen(stage)) return void navigate(stagePath(stage))
    if (view === 'loop') return setSelectedNode(stageNumber)
    setExpanded(stageNumber)
    requestAnimationFrame(() => scrollToStage(stageNumber))
  }

  const crumbs = crumbsOf(project?.name ?? selected.name, view)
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
      onView={canShowLoop ? setChosenView : null}
      toggling={toggling}
      onResume={() => togglePause(project)}
      error={error}
    />
  )
  const viewProps = {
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
          hasOtherWayOn={view === 'list' && isStartOffered}
        />
      }
    >
      {view === 'loop' && isLoopProject(project) ? (
        <LoopView
          {...viewProps}
          project={project}
          data={loop}
          selected={selectedNode}
          onSelect={setSelectedNode}
        >
          {header}
        </LoopView>
      ) : (
        <ListView
          {...viewProps}
          project={project}
          artifacts={artifacts}
          expanded={expanded}
          onExpand={setExpanded}
        >
          {header}
        </ListView>
      )}
      {switchOpen && (
        <TemplateSwitchDialog project={project} onClose={() => setSwitchOpen(false)} onChanged={reload} />
      )}
    </Page>
  )
}

function crumbsOf(projectName: string, view: 'list' | 'loop') {
  const project = { label: projectName, to: '/pipeline' }
  if (view === 'list') return [project, { label: 'Pipeline' }]
  return [project, { label: 'Pipeline', to: '/pipeline' }, { label: 'Loop view' }]
}

const scrollToStage = (stageNumber: number) =>
  document.getElementById(`stage-${stageNumber}`)?.scrollIntoView({ behavior: 'smooth', block: 'center' })

/** Pauses a pipeline that runs, and resumes one that is paused. */
function usePauseToggle(onChanged: () => void) {
  const { busy, error, run } = useAction<'toggle'>()
  const togglePause = async ({ id, paused }: Project) => {
    const { pipeline } = window.plovin!
    const result = await run(
      'toggle',
      () => (paused ? pipeline.resumeProject(id) : pipeline.pauseProject(id)),
      'Couldn’t update the pipeline.',
    )
    if (result.ok) onChanged()
  }
  return { togglePause, toggling: busy !== null, error }
}

/** Whether the stage that is open in the list has a button to start it, which is then the project's next step. */
function useIsStartOffered(
  project: Project | null,
  expanded: number | null,
  statuses: ToolStatuses,
): boolean {
  const { online } = useConnectivity()
  const { canRun } = useStageAccess()
  const openStage = project?.stages.find(({ number }) => number === expanded)
  if (!project || !openStage || !canRun) return false
  return startsNext(openStage, startBlock(project, openStage, online, statuses))
}

/** The number of the stage that is open in the list: first the pipeline's current one, then whichever the user opens. */
function useExpanded(project: Project | null, refreshing: boolean) {
  // Undefined until the project is up to date, and null when the user has closed the open stage.
  const [chosen, setChosen] = useState<number | null>()
  // A cached project may be from another day, when the pipeline was at another stage.
  if (chosen === undefined && project && !refreshing) setChosen(project.currentStage)
  const expanded = chosen === undefined ? (project?.currentStage ?? null) : chosen
  return [expanded, setChosen] as const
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
