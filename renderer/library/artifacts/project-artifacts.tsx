/** One project’s artifacts by stage, with the chosen one’s details beside them. */
import { CircleCheck, Download, FileStack, Layers, TriangleAlert, Upload } from 'lucide-react'
import { useMemo, useState } from 'react'
import { useNavigate } from 'react-router'
import type { Artifact, Project } from '../../../main/session/records'
import { type ArtifactFilter, buildGroups, matchesFilter } from '../../projects/pipeline/artifacts/rows'
import { useLiveProject } from '../../projects/pipeline/live-project'
import { useToolStatuses } from '../../projects/pipeline/stages/tool-statuses'
import { NEEDS_CONNECTION, useConnectivity } from '../../ui/data'
import { pad2 } from '../../ui/format'
import { Page } from '../../ui/frame/page'
import { Button, EmptyState, Loading, PageHeader, SegmentedControl, Toast } from '../../ui/kit'
import { type SelectedProject, useStageAccess } from '../../ui/session'
import { ArtifactCommentsSection } from '../comments'
import { menuOf, useArtifactActions } from './actions'
import { ArtifactTable, focusRow } from './artifact-table'
import styles from './artifacts.module.css'
import { ArtifactDrawer } from './drawer/artifact-drawer'
import type { ProjectRow } from './rows'
import { useEarlierPhases, useImplementation, useProducers } from './sources'
import { UploadVersionDialog } from './upload-version-dialog'

export function ProjectArtifacts({ selected }: { selected: SelectedProject }) {
  const { loaded, artifacts } = useLiveProject(selected.id)
  const { data: project } = loaded
  const reload = () => {
    loaded.reload()
    artifacts.reload()
  }
  if (project && artifacts.data) {
    return (
      <Overview
        project={project}
        artifacts={artifacts.data}
        current={!loaded.refreshing && !artifacts.refreshing}
        onReload={reload}
      />
    )
  }
  const { loading, error } = project ? artifacts : loaded
  return (
    <Page crumbs={crumbsOf(selected)}>
      {loading ? (
        <Loading className={styles.middle}>Loading artifacts…</Loading>
      ) : (
        <EmptyState
          icon={TriangleAlert}
          title={`Couldn’t load the artifacts of ${selected.name}`}
          description={error}
          actions={<Button onClick={reload}>Try again</Button>}
          className={styles.middle}
        />
      )}
    </Page>
  )
}

const crumbsOf = ({ name }: { name: string }) => [{ label: name, to: '/pipeline' }, { label: 'Artifacts' }]

const FILTERS: { value: ArtifactFilter; label: string }[] = [
  { value: 'all', label: 'All' },
  { value: 'approved', label: 'Approved' },
  { value: 'needs_review', label: 'Needs review' },
]

const NOTHING = {
  approved: {
    title: 'Nothing approved yet',
    description: 'Approved artifacts show up here as you approve each stage.',
  },
  needs_review: {
    title: 'Nothing waits for your review',
    description: 'Artifacts that need your approval show up here.',
  },
}

/** The drawer’s own buttons stay in reach. */
const BESIDE_DRAWER = { right: 344 }

interface OverviewProps {
  project: Project
  artifacts: Artifact[]
  /** Nothing of it is from an earlier time. */
  current: boolean
  onReload: () => void
}

function Overview({ project, artifacts, current, onReload }: OverviewProps) {
  const { stages } = project
  const { online } = useConnectivity()
  const navigate = useNavigate()
  const statuses = useToolStatuses()
  const producers = useProducers(project.id, stages, artifacts)
  const { stageNumber, state: build, ready } = useImplementation(project)
  const earlier = useEarlierPhases(project)
  const phases = useMemo(() => [...earlier, ...(build?.phases ?? [])], [earlier, build])
  const groups = useMemo(
    () => buildGroups(stages, artifacts, { stageNumber, phases }, producers, statuses),
    [stages, artifacts, stageNumber, phases, producers, statuses],
  )
  const rows = groups.flatMap(group => group.rows)
  const [filter, setFilter] = useState<ArtifactFilter>('all')
  const shown = useMemo(
    () =>
      groups
        .map(group => ({ ...group, rows: group.rows.filter(row => matchesFilter(row, filter)) }))
        .filter(group => group.rows.length),
    [groups, filter],
  )

  const { chosen, choose } = useChosen(rows, current && ready)
  const row = rows.find(({ id }) => id === chosen.id)
  const { actions, downloadAll, notice, setNotice } = useArtifactActions(project)

  const { canRun: mayUpload } = useStageAccess()
  const [upload, setUpload] = useState<{ artifactId: string | null } | null>(null)
  const uploadable = artifacts.filter(({ approval }) => approval !== 'superseded')
  const uploadUnavailable = !online
    ? NEEDS_CONNECTION
    : !mayUpload
      ? 'Your role can’t change artifacts.'
      : uploadable.length
        ? null
        : 'There are no artifacts to replace yet.'
  const downloadUnavailable = !online
    ? NEEDS_CONNECTION
    : artifacts.length
      ? null
      : 'There are no artifacts yet.'
  const uploaded = ({ id, fileName, currentVersion, stageNumber: back }: Artifact) => {
    setUpload(null)
    choose(id)
    const text = `Uploaded ${fileName} v${currentVersion}. Stage ${pad2(back)} is back in review.`
    setNotice({ tone: 'success', text })
    onReload()
  }

  return (
    <Page
      crumbs={crumbsOf(project)}
      actions={
        <>
          <Button
            icon={Upload}
            disabled={uploadUnavailable !== null}
            title={uploadUnavailable ?? undefined}
            onClick={() => setUpload({ artifactId: row?.kind === 'file' ? row.id : null })}
          >
            Upload artifact
          </Button>
          <Button
            variant={row?.status === 'needs_review' ? 'secondary' : 'primary'}
            icon={Download}
            loading={actions.busy === 'all'}
            disabled={downloadUnavailable !== null}
            title={downloadUnavailable ?? undefined}
            onClick={downloadAll}
          >
            Download all
          </Button>
        </>
      }
      aside={
        row ? (
          <ArtifactDrawer
            key={row.id}
            row={row}
            projectId={project.id}
            stages={stages}
            run={build?.run ?? null}
            actions={actions}
            takesFocus={chosen.byUser}
            onClose={() => {
              choose(null)
              focusRow(row.id)
            }}
            extra={
              row.kind === 'file' && (
                <ArtifactCommentsSection
                  projectId={project.id}
                  stage={stages.find(({ number }) => number === row.stage) ?? null}
                  artifact={row.artifact}
                  onRun={onReload}
                />
              )
            }
          />
        ) : null
      }
    >
      <PageHeader
        title="Artifacts"
        subtitle="Everything the pipeline has produced for this project, grouped by stage. Later stages read the approved version of each artifact."
        aside={
          rows.length > 0 && (
            <SegmentedControl
              label="Filter artifacts"
              value={filter}
              onChange={setFilter}
              options={FILTERS.map(option => ({
                ...option,
                count: rows.filter(each => matchesFilter(each, option.value)).length,
              }))}
            />
          )
        }
      />
      {shown.length > 0 ? (
        <ArtifactTable
          groups={shown}
          selected={row?.id ?? null}
          onSelect={({ id }) => choose(id === row?.id ? null : id)}
          menu={(each, close) =>
            menuOf(
              each,
              {
                actions,
                online,
                uploadUnavailable,
                onUpload: ({ id }) => setUpload({ artifactId: id }),
              },
              close,
            )
          }
        />
      ) : filter !== 'all' && rows.length > 0 ? (
        <EmptyState
          icon={CircleCheck}
          {...NOTHING[filter]}
          actions={<Button onClick={() => setFilter('all')}>Show all {rows.length}</Button>}
          className={styles.middle}
        />
      ) : (
        <EmptyState
          icon={FileStack}
          title="No artifacts yet"
          description="Each stage adds its output here once it runs, for you to review and approve."
          actions={
            <Button icon={Layers} onClick={() => navigate('/pipeline')}>
              Open pipeline
            </Button>
          }
          className={styles.middle}
        />
      )}
      {upload && (
        <UploadVersionDialog
          artifacts={uploadable}
          stages={stages}
          initialId={upload.artifactId}
          onClose={() => setUpload(null)}
          onUploaded={uploaded}
        />
      )}
      {notice && (
        <Toast tone={notice.tone} style={row && BESIDE_DRAWER} onClose={() => setNotice(null)}>
          {notice.text}
        </Toast>
      )}
    </Page>
  )
}

/** The row whose details are open: first what waits for a review, then whatever the user opens. */
function useChosen(rows: readonly ProjectRow[], known: boolean) {
  const [chosen, setChosen] = useState<{ id: string | null; byUser: boolean } | null>(null)
  if (!chosen && known) {
    setChosen({ id: rows.find(({ status }) => status === 'needs_review')?.id ?? null, byUser: false })
  }
  return {
    chosen: chosen ?? { id: null, byUser: false },
    choose: (id: string | null) => setChosen({ id, byUser: true }),
  }
}
