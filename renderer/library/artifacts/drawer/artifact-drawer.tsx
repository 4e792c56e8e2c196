/** One artifact beside the table: what waits, its details, its history, and what people say of it. */
import { Download, Link2 } from 'lucide-react'
import type { ReactNode } from 'react'
import type { StageGitState } from '../../../../main/git'
import type { Stage } from '../../../../main/session/records'
import { fileUrl } from '../../../projects/pipeline/artifacts/files'
import { ARTIFACT_STATUS } from '../../../projects/pipeline/artifacts/rows'
import { type Loaded, useApi } from '../../../ui/data'
import { pad2 } from '../../../ui/format'
import { Button, Drawer } from '../../../ui/kit'
import { OnlineButton } from '../../../ui/session'
import type { ArtifactActions } from '../actions'
import type { FileRow, ProjectRow, PullRow } from '../rows'
import type { BuildRun } from '../sources'
import styles from './drawer.module.css'
import { FileDetails } from './file-details'
import { PullDetails } from './pull-details'

interface ArtifactDrawerProps {
  row: ProjectRow
  projectId: string
  stages: readonly Stage[]
  /** The build’s newest run. */
  run: BuildRun | null
  actions: ArtifactActions
  /** Whether the user has opened the drawer: then the focus goes there, so that they can go on without a mouse. */
  takesFocus: boolean
  onClose: () => void
  /** What stands below the details. */
  extra?: ReactNode
}

/** Needs the row’s id as its key, since its state belongs to one row. */
export function ArtifactDrawer(props: ArtifactDrawerProps) {
  // The row is passed again after the spread, because the check of its kind narrows this constant
  // but not the row inside props. That is how each drawer gets its own kind of row without a cast.
  const { row } = props
  return row.kind === 'file' ? <FileDrawer {...props} row={row} /> : <PullDrawer {...props} row={row} />
}

/**
 * Loads the git state of the file's stage once and shares it: the footer builds the link to copy
 * from it, and the details read the branch from it.
 */
function FileDrawer({ row, projectId, ...props }: ArtifactDrawerProps & { row: FileRow }) {
  const { stages, actions, extra } = props
  const stage = stages.find(({ number }) => number === row.stage)
  // The asOf text differs as soon as the stage's status, its gate's approval time or the file's
  // current version does, so it ties the git state to what was known when it was asked for. If the
  // stage isn't in the list, its two parts read "undefined" and the version alone tells the texts
  // apart.
  const git = useApi(
    'pipeline.stageGit',
    () => window.plovin!.pipeline.stageGit(projectId, row.stage),
    [projectId, row.stage],
    { asOf: `${stage?.status} ${stage?.gate.approvedAt} ${row.artifact.currentVersion}` },
  )
  return (
    <Frame {...props} row={row} footer={<FileFooter row={row} git={git} actions={actions} />}>
      <FileDetails row={row} stages={stages} git={git} actions={actions} />
      {extra}
    </Frame>
  )
}

function PullDrawer({ row, ...props }: Omit<ArtifactDrawerProps, 'row'> & { row: PullRow }) {
  const { stages, run, actions, extra } = props
  const { id, pullRequest } = row.phase
  // A pull row must come from a phase that has a pull request: without one, reading the url throws
  // here and no drawer is drawn.
  const url = pullRequest!.url
  return (
    <Frame
      {...props}
      row={row}
      footer={
        <>
          <OnlineButton
            icon={Download}
            loading={actions.busy === `pull:${id}`}
            onClick={() => actions.downloadPull(row.phase)}
          >
            Download diff
          </OnlineButton>
          <Button variant="ghost" icon={Link2} title={url} onClick={() => actions.copyLink(url)}>
            Copy link
          </Button>
        </>
      }
    >
      <PullDetails row={row} stages={stages} run={run} actions={actions} />
      {extra}
    </Frame>
  )
}

interface FrameProps extends Pick<ArtifactDrawerProps, 'row' | 'takesFocus' | 'onClose'> {
  footer: ReactNode
  children: ReactNode
}

/**
 * Both kinds of drawer share this shell. The tabIndex of -1 lets a script focus the drawer while
 * it stays out of the Tab order.
 */
const Frame = ({ row, takesFocus, onClose, footer, children }: FrameProps) => (
  <Drawer
    title={row.name}
    subtitle={`${row.type} · stage ${pad2(row.stage)}`}
    icon={row.icon}
    tone={ARTIFACT_STATUS[row.status].tone}
    onClose={onClose}
    footer={footer}
    ref={takesFocus ? takeFocus : undefined}
    tabIndex={-1}
    className={styles.drawer}
  >
    {children}
  </Drawer>
)

/**
 * Stands outside the component so that it remains the same function between renders. React calls a
 * new ref function again after a render, which would pull the focus out of whatever is being typed
 * in the drawer. It gets null when the drawer goes away.
 */
const takeFocus = (drawer: HTMLElement | null) => drawer?.focus()

interface FileFooterProps {
  row: FileRow
  git: Loaded<StageGitState>
  actions: ArtifactActions
}

function FileFooter({ row: { artifact }, git, actions }: FileFooterProps) {
  // Without a link the copy button is disabled, which is what the assertion in its onClick relies
  // on. The tooltip explains a lacking link once the git state is there, and is left out before
  // that.
  const link = fileUrl(git.data, artifact.fileName)
  return (
    <>
      <OnlineButton
        icon={Download}
        loading={actions.busy === `download:${artifact.id}`}
        onClick={() => actions.download(artifact)}
      >
        Download
      </OnlineButton>
      <Button
        variant="ghost"
        icon={Link2}
        disabled={!link}
        title={link ?? (git.data ? 'This file has no page on the repository’s website yet.' : undefined)}
        onClick={() => actions.copyLink(link!)}
      >
        Copy link
      </Button>
    </>
  )
}
