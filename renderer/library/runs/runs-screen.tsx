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
import { nameOf, RunsTable, stageOfRun } from './runs-table'

const STATUS_OPTIONS = Object.entries(STATUS_FILTER).map(([value, { label }]) => ({
  value: value as StatusChoice,
  label,
}))

export function RunsScreen() {
  const [address, setAddress] = useSearchParams()
  const [status, setStatus] = useState<StatusChoice>('all')
  const stage = Number(address.get('stage'))
  const filters: RunFilters = {
    projectId: address.get('project') || null,
    stage: Number.isInteger(stage) && stage > 0 ? stage : null,
    status,
  }
  const list = useRuns(filters)
  const { runs, loading, error } = list
  const details = useProjectDetails(list, filters.projectId)
  const { me } = useWorkspace()
  const { online } = useConnectivity()
  const { selected } = useSelectedProject()
  const navigate = useNavigate()
  const publish = useRecentRuns(runs, details, !isFiltered(filters))
  const [earlier, setEarlier] = useState<Run | null>(null)
  const open = useOpenRun(details, publish, setEarlier)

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
          <RunsTable runs={runs} details={details} onOpen={open} />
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
      ) : loading ? (
        <Loading className={styles.middle}>Loading runs…</Loading>
      ) : error ? (
        <EmptyState
          icon={CircleAlert}
          title="Couldn’t load the runs"
          description={online ? error : 'Waiting for the connection…'}
          actions={
            <Button variant="primary" onClick={list.reload}>
              Try again
            </Button>
          }
          className={styles.middle}
        />
      ) : isFiltered(filters) ? (
        <EmptyState
          icon={History}
          title="No runs match these filters"
          description="Clear a filter to see more runs."
          className={styles.middle}
        />
      ) : (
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
      )}
      {earlier && (
        <EarlierRun
          run={earlier}
          stage={stageOfRun(earlier, nameOf(details.get(earlier.projectId), earlier))}
          onClose={() => setEarlier(null)}
        />
      )}
    </Page>
  )
}

type Details = ReturnType<typeof useProjectDetails>

/**
 * Tells the maker's other applications of the runs that are shown. Those of this week are counted only where all are
 * shown. The function that it returns puts one run before the others.
 */
function useRecentRuns(runs: readonly Run[], details: Details, complete: boolean) {
  const { me } = useWorkspace()
  const { user } = useAuth()
  const { projects } = useProjects()
  const { id: workspaceId, name: workspaceName } = me?.workspace ?? {}
  const manyWorkspaces = (me?.workspaces.length ?? 0) > 1
  const maintenance = user?.accountType === 'maintenance'

  const remember = useMemo(() => {
    const cards = new Map(projects.map(card => [card.id, card]))
    return (some: readonly Run[]) => {
      if (!workspaceId || !some.length) return
      const projectOf = ({ projectId, stageNumber }: Run) => {
        const project = details.get(projectId)
        const card = cards.get(projectId)
        const current = card?.currentStage === stageNumber ? card.currentStageName : null
        return {
          stageName: project?.stages.find(({ number }) => number === stageNumber)?.name ?? current,
          repository: project?.facts.repository ?? card?.repository,
        }
      }
      const workspace = { workspaceId, workspaceName: workspaceName ?? '', manyWorkspaces, projectOf }
      rememberRecent(recentFromRuns(some, workspace))
      publishEcosystem({ maintenance, recent: [...recentRuns()], highlight: weekHighlight() })
    }
  }, [workspaceId, workspaceName, manyWorkspaces, maintenance, details, projects])

  useEffect(() => {
    if (complete && runs.length) setWeekRuns(weekRunCount(runs))
    remember(runs)
  }, [complete, runs, remember])
  return remember
}

function useOpenRun(
  details: Details,
  remember: (runs: readonly Run[]) => void,
  openEarlier: (run: Run) => void,
) {
  const { select } = useSelectedProject()
  const navigate = useNavigate()
  return useStable((run: Run) => {
    const project = details.get(run.projectId)
    const stage = project?.stages.find(({ number }) => number === run.stageNumber)
    if (!project) return
    const iteration = stage && runsIteration(project, stage)
    if (!stage || (iteration !== null && iteration !== run.iteration)) return openEarlier(run)
    remember([{ ...run, startedAt: run.startedAt ?? new Date().toISOString() }])
    select({ id: project.id, name: project.name, repo: project.facts.repository ?? '' })
    void navigate(stagePath(stage))
  })
}
