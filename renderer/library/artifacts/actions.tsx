/** What can be done with an artifact, from its row and from its drawer. */
import { ArrowUpRight, Download, FileDiff, GitPullRequest, Link2, Upload } from 'lucide-react'
import { Fragment, type ReactNode } from 'react'
import { useNavigate } from 'react-router'
import type { Artifact, Project } from '../../../main/session/records'
import type { PhaseView } from '../../../main/stages/build/phases/records'
import { NEEDS_CONNECTION, useCopied, useSaving } from '../../ui/data'
import { pad2, stagePath } from '../../ui/format'
import { type KitIcon, MenuItem, MenuSeparator } from '../../ui/kit'
import type { ProjectRow } from './rows'

export interface ArtifactActions {
  openStage: (number: number) => void
  download: (artifact: Artifact) => void
  downloadDiff: (artifact: Artifact, from: number, to: number) => void
  downloadPull: (phase: PhaseView) => void
  copyLink: (address: string) => void
  /** What is saved right now: "all", or "download:", "diff:" or "pull:" with an id. */
  busy: string | null
}

const UNSAVED = 'Couldn’t save the file.'

export function useArtifactActions({ id: projectId, stages }: Pick<Project, 'id' | 'stages'>) {
  const { busy, notice, setNotice, save } = useSaving<string>()
  const { copy } = useCopied()
  const navigate = useNavigate()
  const { pipeline } = window.plovin!
  const into = (what: string) => ({ saved: (path: string) => `Saved ${what} to ${path}`, failed: UNSAVED })

  const actions: ArtifactActions = {
    busy,
    openStage: number => void navigate(stagePath(stages.find(stage => stage.number === number))),
    download: ({ id, fileName }) =>
      void save(`download:${id}`, () => pipeline.downloadArtifact(id), into(fileName)),
    downloadDiff: ({ id }, from, to) =>
      void save(
        `diff:${id}`,
        () => pipeline.downloadArtifactDiff(id, from, to),
        into(`the changes v${from} → v${to}`),
      ),
    downloadPull({ id, pullRequest }) {
      if (!pullRequest) return
      const request = () => pipeline.downloadPullRequestDiff(pullRequest.url)
      void save(`pull:${id}`, request, into('the pull request diff'))
    },
    async copyLink(address) {
      const copied = await copy(address)
      setNotice(
        copied
          ? { tone: 'success', text: 'Link copied' }
          : { tone: 'danger', text: 'Couldn’t copy the link.' },
      )
    },
  }
  const downloadAll = () =>
    void save('all', () => pipeline.downloadAllArtifacts(projectId), into('every artifact'))
  return { actions, downloadAll, notice, setNotice }
}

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
  /** Why nothing can be uploaded. */
  uploadUnavailable: string | null
  onUpload: (artifact: Artifact) => void
}

function menuActions(row: ProjectRow, options: MenuOptions): MenuAction[] {
  const { actions, online, uploadUnavailable, onUpload } = options
  const offline = online ? null : NEEDS_CONNECTION
  const open: MenuAction = {
    icon: ArrowUpRight,
    label: openLabel(row),
    run: () => actions.openStage(row.stage),
  }
  if (row.kind === 'pull') {
    const { phase } = row
    const url = phase.pullRequest!.url
    return [
      open,
      { icon: GitPullRequest, label: 'Open pull request', run: () => void window.open(url) },
      {
        icon: Download,
        label: 'Download diff',
        unavailable: offline,
        run: () => actions.downloadPull(phase),
      },
      { icon: Link2, label: 'Copy link', run: () => actions.copyLink(url) },
    ]
  }
  const { artifact } = row
  const version = artifact.currentVersion
  const entries: MenuAction[] = [
    open,
    { icon: Download, label: 'Download', unavailable: offline, run: () => actions.download(artifact) },
  ]
  if (version > 1) {
    entries.push({
      icon: FileDiff,
      label: `Download diff v${version - 1} → v${version}`,
      unavailable: offline,
      run: () => actions.downloadDiff(artifact, version - 1, version),
    })
  }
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

export const openLabel = ({ status, stage }: Pick<ProjectRow, 'status' | 'stage'>) =>
  status === 'needs_review' ? 'Open review' : `Open stage ${pad2(stage)}`

export const menuOf = (row: ProjectRow, options: MenuOptions, close: () => void): ReactNode =>
  menuActions(row, options).map(({ icon, label, unavailable, run }, index) => (
    <Fragment key={label}>
      {index === 1 && <MenuSeparator />}
      <MenuItem
        icon={icon}
        label={label}
        disabled={Boolean(unavailable)}
        title={unavailable ?? undefined}
        onClick={() => {
          close()
          run()
        }}
      />
    </Fragment>
  ))
