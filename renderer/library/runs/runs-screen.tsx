/** Every run of every stage, newest first: how it ended, how long it took, what it cost and who started it. */
import { CircleAlert, History, Layers } from 'lucide-react'
import { useEffect, useMemo, useState } from 'react'
import { useNavigate, useSearchParams } from 'react-router'
import { runsIteration } from '../../../common/iterations'
import type { Run } from '../../../main/session/records'
import {
  publishEcosystem,
  recentFromRuns,
  recentRuns,
  rememberRecent,
  setWeekRuns,
  useConnectivity,
  useProjects,
  useStable,
  weekHighlight,
  weekRunCount,
} from '../../ui/data'
import { stagePath } from '../../ui/format'
import { Page } from '../../ui/frame/page'
import { Button, EmptyState, Loading, PageHeader, SegmentedControl } from '../../ui/kit'
import { OnlineButton, useAuth, useSelectedProject, useWorkspace } from '../../ui/session'
import { EarlierRun } from './earlier-run'
import { PlaceFilters } from './place-filters'
import { STATUS_FILTER, type StatusChoice } from './run-words'
import { isFiltered, type RunFilters, useProjectDetails, useRuns } from './runs-data'
import styles from './runs-screen.module.css'
import { nameOf, RunsTable, runStageLabel } from './runs-table'

/**
 * Object.entries keeps the order in which the filters are written down, and so do the buttons. It
 * widens the keys to strings, hence the cast.
 */
const STATUS_OPTIONS = Object.entries(STATUS_FILTER).map(([value, { label }]) => ({
  value: value as StatusChoice,
  label,
}))

/**
 * Puts the filters together, loads the runs that fit them, and then the projects of those runs.
 * The hooks build on one another in this order: the details need the list, telling other
 * applications needs both, and opening a run needs the details and the function that tells. Runs
 * that are loaded stay in the table even if a later request fails, since what stands in for the
 * table is drawn only when there are none.
 */
export function RunsScreen() {
  // The address has the project and the stage, so that other screens can lead to their runs.
  const [address, setAddress] = useSearchParams()
  // Kept here and not in the address, so a link can't set it, and it is "all" again whenever the
  // screen is mounted anew.
  const [status, setStatus] = useState<StatusChoice>('all')
  // Without the parameter this is Number(null), which is 0, and text such as "abc" gives NaN. Both
  // fail the check below and mean every stage, as do 2.5 and -1, while "4" filters by stage 4.
  const stage = Number(address.get('stage'))
  const filters: RunFilters = {
    projectId: address.get('project') || null,
    stage: Number.isInteger(stage) && stage > 0 ? stage : null,
    status,
  }

  const { me } = useWorkspace()
  const list = useRuns(filters)
  const { runs } = list
  const details = useProjectDetails(list, filters.projectId)
  const publishRuns = useRecentRuns(runs, details, { isComplete: !isFiltered(filters) })
  // Holds the run itself and not its id, so the dialog stays open when a reload or another filter
  // takes the run out of the list.
  const [earlierRun, setEarlierRun] = useState<Run | null>(null)
  const openRun = useOpenRun(details, publishRuns, setEarlierRun)

  return (
    <Page
      crumbs={[{ label: me?.workspace?.name ?? 'Workspace', to: '/settings/workspace' }, { label: 'Runs' }]}
      actions={
        <PlaceFilters
          {...filters}
          details={details}
          onChange={place => setAddress(place, { replace: true })}
        />
      }
    >
      <PageHeader
        title="Runs"
        subtitle="Every stage run of the workspace’s projects, newest first: how it ended, how long it took, what it cost and who started it."
        aside={
          <SegmentedControl
            label="Filter runs by status"
            options={STATUS_OPTIONS}
            value={status}
            onChange={setStatus}
          />
        }
      />
      {runs.length > 0 ? (
        <>
          <RunsTable runs={runs} details={details} onOpen={openRun} />
          {list.hasMore && (
            <OnlineButton
              loading={list.loadingMore}
              className={styles.more}
              onClick={() => void list.loadMore()}
            >
              Load more
            </OnlineButton>
          )}
        </>
      ) : (
        <NoRuns list={list} isFiltered={isFiltered(filters)} />
      )}
      {earlierRun && (
        <EarlierRun
          run={earlierRun}
          stage={runStageLabel(earlierRun, nameOf(details.get(earlierRun.projectId), earlierRun))}
          onClose={() => setEarlierRun(null)}
        />
      )}
    </Page>
  )
}

interface NoRunsProps {
  /**
   * Just the part of the list that tells why it is empty.
   */
  list: Pick<ReturnType<typeof useRuns>, 'loading' | 'error' | 'reload'>
  isFiltered: boolean
}

/** In place of the table: the runs are still loading, couldn't be loaded, or there are none. */
function NoRuns({ list: { loading, error, reload }, isFiltered }: NoRunsProps) {
  const { online } = useConnectivity()
  const { selected } = useSelectedProject()
  const navigate = useNavigate()

  // The order of these cases matters. An empty list means that there are no runs only after
  // loading and failure are ruled out, and only then do the filters explain it.
  if (loading) return <Loading className={styles.middle}>Loading runs…</Loading>
  if (error) {
    return (
      <EmptyState
        icon={CircleAlert}
        title="Couldn’t load the runs"
        description={online ? error : 'Waiting for the connection…'}
        actions={
          <Button variant="primary" onClick={reload}>
            Try again
          </Button>
        }
        className={styles.middle}
      />
    )
  }
  if (isFiltered) {
    return (
      <EmptyState
        icon={History}
        title="No runs match these filters"
        description="Clear a filter to see more runs."
        className={styles.middle}
      />
    )
  }
  // The button is left out while no project is selected.
  return (
    <EmptyState
      icon={History}
      title="No runs yet"
      description="Each time a stage runs, it shows up here."
      actions={
        selected && (
          <Button icon={Layers} onClick={() => navigate('/pipeline')}>
            Open pipeline
          </Button>
        )
      }
      className={styles.middle}
    />
  )
}

type Details = ReturnType<typeof useProjectDetails>

/**
 * Tells the maker's other applications of the runs on the screen. `isComplete` says that no filter hides any: only then can
 * the runs of this week be counted. The answered function does the same for a single run, which becomes the most recent.
 */
function useRecentRuns(runs: readonly Run[], details: Details, { isComplete }: { isComplete: boolean }) {
  const { me } = useWorkspace()
  const { user } = useAuth()
  const { projects } = useProjects()
  // Until the workspace is loaded, both are undefined, and the function below then tells nothing.
  const { id: workspaceId, name: workspaceName } = me?.workspace ?? {}
  const manyWorkspaces = (me?.workspaces.length ?? 0) > 1
  const maintenance = user?.accountType === 'maintenance'

  // A new function is made when the project details or the list of projects change. That sets off
  // the effect below, which tells the same runs again, now with the names that were missing.
  const publishRuns = useMemo(() => {
    const cards = new Map(projects.map(card => [card.id, card]))
    const projectOf = ({ projectId, stageNumber }: Run) => {
      const project = details.get(projectId)
      const card = cards.get(projectId)
      // A card knows the name of the current stage alone. With the card at stage 7, a run of stage
      // 7 gets that name, and one of stage 4 gets null until the project's details are there.
      const currentName = card?.currentStage === stageNumber ? card.currentStageName : null
      return {
        stageName: project?.stages.find(({ number }) => number === stageNumber)?.name ?? currentName,
        repository: project?.facts.repository ?? card?.repository,
      }
    }

    return (newRuns: readonly Run[]) => {
      // An empty list is not published, so a filter that fits nothing leaves standing what was
      // told before.
      if (!workspaceId || !newRuns.length) return
      const workspace = { workspaceId, workspaceName: workspaceName ?? '', manyWorkspaces, projectOf }
      // Has to come before publishing, which reads the remembered runs back. They include those of
      // earlier calls, so a single run joins the list and doesn't replace it.
      rememberRecent(recentFromRuns(newRuns, workspace))
      publishEcosystem({ maintenance, recent: [...recentRuns()], highlight: weekHighlight() })
    }
  }, [workspaceId, workspaceName, manyWorkspaces, maintenance, details, projects])

  useEffect(() => {
    // Set before publishing, because the highlight is read there. Under a filter the last count
    // stays: after 2 runs in the full list, a filter that leaves 1 still tells of 2.
    if (isComplete && runs.length) setWeekRuns(weekRunCount(runs))
    publishRuns(runs)
  }, [isComplete, runs, publishRuns])
  return publishRuns
}

/** Opens the stage of a run, or the run's log when the stage shows another iteration by now, or was removed. */
function useOpenRun(
  details: Details,
  publishRuns: (runs: readonly Run[]) => void,
  openEarlierRun: (run: Run) => void,
) {
  const { select } = useSelectedProject()
  const navigate = useNavigate()
  return useStable((run: Run) => {
    const project = details.get(run.projectId)
    // Without the project, it can't be known whether the stage still exists or which iteration it
    // shows.
    if (!project) return
    const stage = project.stages.find(({ number }) => number === run.stageNumber)
    if (!stage) return openEarlierRun(run)
    const shownIteration = runsIteration(project, stage)
    // If the stage shows iteration 2, a run of iteration 1 opens its log and one of iteration 2
    // opens the stage. With null there is nothing to compare, and the stage opens.
    if (shownIteration !== null && shownIteration !== run.iteration) return openEarlierRun(run)

    // A run that is still queued may have no start. The copy that is told gets the present time in
    // its place, while the run in the list stays as it is.
    publishRuns([{ ...run, startedAt: run.startedAt ?? new Date().toISOString() }])
    // Has to come with the navigation, as a path such as `/pipeline/stage/7` names the stage but
    // not its project.
    select({ id: project.id, name: project.name, repo: project.facts.repository ?? '' })
    void navigate(stagePath(stage))
  })
}
