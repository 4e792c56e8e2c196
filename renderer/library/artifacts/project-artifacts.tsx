/** One project’s artifacts by stage, with the chosen one’s details beside them. */
import { CircleCheck, Download, FileStack, Layers, TriangleAlert, Upload } from 'lucide-react'
import { useMemo, useState } from 'react'
import { useNavigate } from 'react-router'
import type { Artifact, Project } from '../../../main/session/records'
import { type ArtifactFilter, matchesFilter } from '../../projects/pipeline/artifacts/rows'
import { useLiveProject } from '../../projects/pipeline/live-project'
import { NEEDS_CONNECTION, useConnectivity } from '../../ui/data'
import { pad2 } from '../../ui/format'
import { Page } from '../../ui/frame/page'
import { Button, EmptyState, Loading, PageHeader, SegmentedControl, Toast } from '../../ui/kit'
import { type SelectedProject, useStageAccess } from '../../ui/session'
import { ArtifactCommentsSection } from '../comments'
import { renderMenu, useArtifactActions } from './actions'
import { ArtifactTable, focusRow } from './artifact-table'
import styles from './artifacts.module.css'
import { ArtifactDrawer } from './drawer/artifact-drawer'
import type { ProjectGroup, ProjectRow } from './rows'
import { useArtifactGroups } from './sources'
import { UploadVersionDialog } from './upload-version-dialog'

export function ProjectArtifacts({ selected }: { selected: SelectedProject }) {
  const { loaded, artifacts } = useLiveProject(selected.id)
  const { data: project } = loaded
  // Reloads both, since an upload or a run can change the stages as well as the files.
  const reload = () => {
    loaded.reload()
    artifacts.reload()
  }
  // Data that is there is shown even while it is being refreshed; the flag passed on tells the two
  // apart. Loading and errors matter further down, when one of the two is still lacking.
  if (project && artifacts.data) {
    return (
      <Overview
        project={project}
        artifacts={artifacts.data}
        isCurrent={!loaded.refreshing && !artifacts.refreshing}
        onReload={reload}
      />
    )
  }
  // Reports on the one that is lacking: the project first, and the artifacts once the project is
  // there.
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

/**
 * Has no entry for the filter "all", so that one must be ruled out before a lookup here.
 */
const NO_MATCHES = {
  approved: {
    title: 'Nothing approved yet',
    description: 'Approved artifacts show up here as you approve each stage.',
  },
  needs_review: {
    title: 'Nothing waits for your review',
    description: 'Artifacts that need your approval show up here.',
  },
}

/** Keeps notices off the open drawer, so that they don't cover its buttons. */
const BESIDE_DRAWER = { right: 344 }

interface OverviewProps {
  project: Project
  artifacts: Artifact[]
  /** Whether both are up to date, and not from the cache. */
  isCurrent: boolean
  onReload: () => void
}

function Overview({ project, artifacts, isCurrent, onReload }: OverviewProps) {
  const { stages } = project
  const { online } = useConnectivity()
  const { groups, buildRun, isLoaded } = useArtifactGroups(project, artifacts)
  // Taken before the filter, so that the open drawer and the counts on the filters don't depend on
  // which filter is set.
  const rows = groups.flatMap(group => group.rows)
  const [filter, setFilter] = useState<ArtifactFilter>('all')
  const matchingGroups = useMemo(() => filteredGroups(groups, filter), [groups, filter])

  // The first choice is made once, so it waits until the project, the artifacts and the groups are
  // all up to date. Made from cached rows, it could open an artifact that no longer waits for a
  // review.
  const { chosen, choose } = useChosen(rows, isCurrent && isLoaded)
  // Undefined when nothing is chosen and also when the chosen row isn't among the rows. The id is
  // kept in that case, so the drawer opens once a row with it turns up.
  const chosenRow = rows.find(({ id }) => id === chosen.id)
  const { actions, downloadAll, notice, setNotice } = useArtifactActions(project)

  const { canRun: canUpload } = useStageAccess()
  // Null means that the dialog is closed. An object with a null id means that it is open with no
  // artifact picked beforehand.
  const [upload, setUpload] = useState<{ artifactId: string | null } | null>(null)
  // Superseded artifacts can't be replaced, so they neither appear in the dialog nor count as
  // something to upload to.
  const replaceable = artifacts.filter(({ approval }) => approval !== 'superseded')
  const uploadUnavailable = reasonAgainstUpload({ online, canUpload, hasArtifacts: replaceable.length > 0 })

  // Closes the dialog, opens the artifact that came back, and only then asks for new data, so the
  // drawer can show the old version until the reload is done. For version 5 of SPEC.md in stage 1
  // the notice starts with "Uploaded SPEC.md v5."
  const onUploaded = ({ id, fileName, currentVersion, stageNumber }: Artifact) => {
    setUpload(null)
    choose(id)
    const text = `Uploaded ${fileName} v${currentVersion}. Stage ${pad2(stageNumber)} is back in review.`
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
            onClick={() => setUpload({ artifactId: chosenRow?.kind === 'file' ? chosenRow.id : null })}
          >
            Upload artifact
          </Button>
          <DownloadAllButton
            isPrimary={chosenRow?.status !== 'needs_review'}
            isBusy={actions.busy === 'all'}
            hasArtifacts={artifacts.length > 0}
            onClick={downloadAll}
          />
        </>
      }
      aside={
        chosenRow ? (
          <ArtifactDrawer
            key={chosenRow.id}
            row={chosenRow}
            projectId={project.id}
            stages={stages}
            run={buildRun}
            actions={actions}
            takesFocus={chosen.byUser}
            onClose={() => {
              // The focus goes back to the table row, because the drawer that may hold it is about
              // to disappear. Without this, someone on a keyboard would lose their place.
              choose(null)
              focusRow(chosenRow.id)
            }}
            extra={<RowComments row={chosenRow} project={project} onRun={onReload} />}
          />
        ) : null
      }
    >
      <PageHeader
        title="Artifacts"
        subtitle="Everything the pipeline has produced for this project, grouped by stage. Later stages read the approved version of each artifact."
        aside={rows.length > 0 && <FilterControl rows={rows} value={filter} onChange={setFilter} />}
      />
      {matchingGroups.length > 0 ? (
        <ArtifactTable
          groups={matchingGroups}
          selected={chosenRow?.id ?? null}
          onSelect={({ id }) => choose(id === chosenRow?.id ? null : id)}
          menu={(row, close) =>
            renderMenu(
              row,
              {
                actions,
                online,
                uploadUnavailable,
                // Starts the dialog with the menu's own row, whichever row the drawer shows. The
                // button at the top uses the drawer's file instead, and picks none for a pull
                // request.
                onUpload: ({ id }) => setUpload({ artifactId: id }),
              },
              close,
            )
          }
        />
      ) : (
        <NoRows total={rows.length} filter={filter} onShowAll={() => setFilter('all')} />
      )}
      {upload && (
        <UploadVersionDialog
          artifacts={replaceable}
          stages={stages}
          initialId={upload.artifactId}
          onClose={() => setUpload(null)}
          onUploaded={onUploaded}
        />
      )}
      {notice && (
        <Toast tone={notice.tone} style={chosenRow && BESIDE_DRAWER} onClose={() => setNotice(null)}>
          {notice.text}
        </Toast>
      )}
    </Page>
  )
}

interface RowCommentsProps {
  row: ProjectRow
  project: Project
  /**
   * Reloads the project and its artifacts, as a run started from the comments may change both.
   */
  onRun: () => void
}

/** Pull requests have no comments here, only files do. */
const RowComments = ({ row, project, onRun }: RowCommentsProps) =>
  row.kind === 'file' && (
    <ArtifactCommentsSection
      projectId={project.id}
      stage={project.stages.find(({ number }) => number === row.stage) ?? null}
      artifact={row.artifact}
      onRun={onRun}
    />
  )

/**
 * Copies each group instead of changing it. Groups left without rows are dropped, so an empty
 * result means that no row matches, which is what decides between the table and the empty state.
 */
const filteredGroups = (groups: readonly ProjectGroup[], filter: ArtifactFilter) =>
  groups
    .map(group => ({ ...group, rows: group.rows.filter(row => matchesFilter(row, filter)) }))
    .filter(group => group.rows.length)

interface UploadConditions {
  online: boolean
  canUpload: boolean
  hasArtifacts: boolean
}

/** Why nothing can be uploaded now, or null. */
function reasonAgainstUpload({ online, canUpload, hasArtifacts }: UploadConditions): string | null {
  // The order sets which reason is given when several apply: someone offline whose role can't
  // upload is told about the connection.
  if (!online) return NEEDS_CONNECTION
  if (!canUpload) return 'Your role can’t change artifacts.'
  return hasArtifacts ? null : 'There are no artifacts to replace yet.'
}

interface DownloadAllButtonProps {
  /**
   * False while the drawer shows a row that needs a review, since the button that opens its stage
   * is the primary one then.
   */
  isPrimary: boolean
  isBusy: boolean
  hasArtifacts: boolean
  onClick: () => void
}

function DownloadAllButton({ isPrimary, isBusy, hasArtifacts, onClick }: DownloadAllButtonProps) {
  const { online } = useConnectivity()
  // Undefined stands for "available" here and in the next line, and the button is disabled by
  // anything else. Being offline outranks having no artifacts.
  const whyEmpty = hasArtifacts ? undefined : 'There are no artifacts yet.'
  const unavailable = online ? whyEmpty : NEEDS_CONNECTION
  return (
    <Button
      variant={isPrimary ? 'primary' : 'secondary'}
      icon={Download}
      loading={isBusy}
      disabled={unavailable !== undefined}
      title={unavailable}
      onClick={onClick}
    >
      Download all
    </Button>
  )
}

interface FilterControlProps {
  /**
   * All rows, not the filtered ones; otherwise the counts of the other filters would fall whenever
   * one is set.
   */
  rows: readonly ProjectRow[]
  value: ArtifactFilter
  onChange: (filter: ArtifactFilter) => void
}

/** The filters, each with the number of rows that it leaves. */
const FilterControl = ({ rows, value, onChange }: FilterControlProps) => (
  <SegmentedControl
    label="Filter artifacts"
    value={value}
    onChange={onChange}
    options={FILTERS.map(option => ({
      ...option,
      count: rows.filter(row => matchesFilter(row, option.value)).length,
    }))}
  />
)

interface NoRowsProps {
  /** How many rows there are without the filter. */
  total: number
  filter: ArtifactFilter
  onShowAll: () => void
}

/** In place of the table, when no artifact passes the filter or there is none at all. */
function NoRows({ total, filter, onShowAll }: NoRowsProps) {
  const navigate = useNavigate()
  // The filter gets the blame only if there are rows without it. With 3 rows and none approved,
  // the filter "approved" offers "Show all 3"; with no rows at all, any filter leads to the text
  // about an empty project below.
  if (filter !== 'all' && total > 0) {
    return (
      <EmptyState
        icon={CircleCheck}
        {...NO_MATCHES[filter]}
        actions={<Button onClick={onShowAll}>Show all {total}</Button>}
        className={styles.middle}
      />
    )
  }
  return (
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
  )
}

/**
 * The row whose details are open: first one that waits for a review, then whichever the user opens. While the rows aren't
 * loaded, none is.
 */
function useChosen(rows: readonly ProjectRow[], isLoaded: boolean) {
  // Null means that no choice has been made yet, while an object with a null id means that nothing
  // is open by choice. The difference keeps the drawer from opening by itself again after the user
  // has closed it.
  const [chosen, setChosen] = useState<{ id: string | null; byUser: boolean } | null>(null)
  // Sets state while rendering, which React allows for a component's own state: it renders again
  // at once, before the children. The check for a missing choice is what ends this, as it fails
  // after the first time, even if no row waits.
  if (!chosen && isLoaded) {
    // Takes the first waiting row in the order of the groups. It isn't marked as the user's
    // choice, so the drawer opens without taking the focus.
    const waitingRow = rows.find(({ status }) => status === 'needs_review')
    setChosen({ id: waitingRow?.id ?? null, byUser: false })
  }
  return {
    chosen: chosen ?? { id: null, byUser: false },
    // Closing counts as a choice of the user too. A choice made before the rows are loaded also
    // stands, and the automatic one is then skipped.
    choose: (id: string | null) => setChosen({ id, byUser: true }),
  }
}
