/** What can be done with an artifact, from its row and from its drawer. */
import { ArrowUpRight, Download, FileDiff, GitPullRequest, Link2, Upload } from 'lucide-react'
import { Fragment, type ReactNode } from 'react'
import { useNavigate } from 'react-router'
import type { Artifact, Project } from '../../../main/session/records'
import type { PhaseView } from '../../../main/stages/build/phases/records'
import { NEEDS_CONNECTION, useCopied, useSaving } from '../../ui/data'
import { pad2, stagePath } from '../../ui/format'
import { type KitIcon, MenuItem, MenuSeparator } from '../../ui/kit'
import type { FileRow, ProjectRow, PullRow } from './rows'

export interface ArtifactActions {
  openStage: (number: number) => void
  download: (artifact: Artifact) => void
  downloadDiff: (artifact: Artifact, from: number, to: number) => void
  downloadPull: (phase: PhaseView) => void
  copyLink: (address: string) => void
  /** What is being saved right now: "all", or "download:", "diff:" or "pull:" with an id. */
  busy: string | null
}

const SAVE_FAILURE = 'Couldn’t save the file.'

/**
 * All four downloads go through one `useSaving`, so they share a single `busy` value. Copying a
 * link writes to the same notice, and the caller shows one message for whatever happened last.
 */
export function useArtifactActions({ id: projectId, stages }: Pick<Project, 'id' | 'stages'>) {
  const { busy, notice, setNotice, save } = useSaving<string>()
  const { copy } = useCopied()
  const navigate = useNavigate()
  const { pipeline } = window.plovin!
  // The label lands in the middle of a sentence, so it is a file name or a phrase in lower case:
  // "the changes v3 → v4" gives "Saved the changes v3 → v4 to ~/Downloads/…".
  const noticesFor = (fileLabel: string) => ({
    saved: (path: string) => `Saved ${fileLabel} to ${path}`,
    failed: SAVE_FAILURE,
  })

  const actions: ArtifactActions = {
    busy,
    openStage: number => void navigate(stagePath(stages.find(stage => stage.number === number))),
    // The prefix in the key tells a download of the file from one of its diff, since both carry
    // the same artifact id.
    download: ({ id, fileName }) =>
      void save(`download:${id}`, () => pipeline.downloadArtifact(id), noticesFor(fileName)),
    downloadDiff: ({ id }, from, to) =>
      void save(
        `diff:${id}`,
        () => pipeline.downloadArtifactDiff(id, from, to),
        noticesFor(`the changes v${from} → v${to}`),
      ),
    downloadPull({ id, pullRequest }) {
      // A phase may have no pull request. Then nothing is requested, and neither `busy` nor the
      // notice changes.
      if (!pullRequest) return
      const request = () => pipeline.downloadPullRequestDiff(pullRequest.url)
      void save(`pull:${id}`, request, noticesFor('the pull request diff'))
    },
    async copyLink(address) {
      const isCopied = await copy(address)
      if (isCopied) setNotice({ tone: 'success', text: 'Link copied' })
      else setNotice({ tone: 'danger', text: 'Couldn’t copy the link.' })
    },
  }
  const downloadAll = () =>
    void save('all', () => pipeline.downloadAllArtifacts(projectId), noticesFor('every artifact'))

  return { actions, downloadAll, notice, setNotice }
}

/**
 * `unavailable` is both the switch and the explanation: `renderMenu` disables the entry when there
 * is a text and shows that text as its title. Null and undefined both leave the entry usable.
 */
interface MenuAction {
  icon: KitIcon
  label: string
  /** Why it can’t be done now. */
  unavailable?: string | null
  run: () => void
}

interface MenuOptions {
  actions: ArtifactActions
  online: boolean
  /** Why nothing can be uploaded now. Null when it can. */
  uploadUnavailable: string | null
  onUpload: (artifact: Artifact) => void
}

/**
 * The way to the stage has to stay first, since `renderMenu` draws its line before the entry at
 * index 1. The labels serve as React keys there, so no two entries of one menu may share a label.
 */
function menuActions(row: ProjectRow, options: MenuOptions): MenuAction[] {
  const openStage: MenuAction = {
    icon: ArrowUpRight,
    label: openLabel(row),
    run: () => options.actions.openStage(row.stage),
  }
  return [openStage, ...(row.kind === 'pull' ? pullActions(row, options) : fileActions(row, options))]
}

/**
 * Expects a phase that has a pull request. Only the diff is fetched through the bridge, so it
 * alone is held back while offline.
 */
function pullActions({ phase }: PullRow, { actions, online }: MenuOptions): MenuAction[] {
  const { url } = phase.pullRequest!
  return [
    { icon: GitPullRequest, label: 'Open pull request', run: () => void window.open(url) },
    {
      icon: Download,
      label: 'Download diff',
      unavailable: online ? null : NEEDS_CONNECTION,
      run: () => actions.downloadPull(phase),
    },
    { icon: Link2, label: 'Copy link', run: () => actions.copyLink(url) },
  ]
}

function fileActions(row: FileRow, options: MenuOptions): MenuAction[] {
  const { actions, online, uploadUnavailable, onUpload } = options
  const offline = online ? null : NEEDS_CONNECTION
  const { artifact } = row
  const version = artifact.currentVersion
  const entries: MenuAction[] = [
    { icon: Download, label: 'Download', unavailable: offline, run: () => actions.download(artifact) },
  ]
  // A first version has nothing before it to compare with. At v4 the entry reads "Download diff v3
  // → v4" and asks for exactly these two numbers.
  if (version > 1) {
    entries.push({
      icon: FileDiff,
      label: `Download diff v${version - 1} → v${version}`,
      unavailable: offline,
      run: () => actions.downloadDiff(artifact, version - 1, version),
    })
  }
  // A superseded file can still be downloaded, but not replaced. The upload has its own reason for
  // being unavailable, which the caller works out, instead of the plain offline one.
  if (row.status !== 'superseded') {
    entries.push({
      icon: Upload,
      label: 'Upload new version…',
      unavailable: uploadUnavailable,
      run: () => onUpload(artifact),
    })
  }
  return entries
}

/**
 * Only the wording depends on the status; both labels belong to the same step to the stage. Stage
 * 1 gives "Open stage 01".
 */
export const openLabel = ({ status, stage }: Pick<ProjectRow, 'status' | 'stage'>) =>
  status === 'needs_review' ? 'Open review' : `Open stage ${pad2(stage)}`

/** The entries of a row's menu. A line separates the way to the stage from what can be done with the artifact. */
export const renderMenu = (row: ProjectRow, options: MenuOptions, close: () => void): ReactNode =>
  menuActions(row, options).map(({ icon, label, unavailable, run }, index) => (
    <Fragment key={label}>
      {index === 1 && <MenuSeparator />}
      <MenuItem
        icon={icon}
        label={label}
        disabled={Boolean(unavailable)}
        title={unavailable ?? undefined}
        onClick={() => {
          // The menu doesn’t wait for the action: a download goes on after it has closed and tells
          // its outcome in the notice.
          close()
          run()
        }}
      />
    </Fragment>
  ))
