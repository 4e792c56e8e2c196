/** What is known of a file: where it is, who made it, and its versions. */

import { useState } from 'react'
import { stageAfter } from '../../../../common/iterations'
import type { StageGitState } from '../../../../main/git'
import type { ArtifactVersion, Stage } from '../../../../main/session/records'
import { branchOf } from '../../../projects/pipeline/artifacts/files'
import { ARTIFACT_STATUS } from '../../../projects/pipeline/artifacts/rows'
import { type Loaded, useApi } from '../../../ui/data'
import { formatBytes, formatDateTime, pad2, stageLabel } from '../../../ui/format'
import { Button, InlineAlert, KVList, Loading } from '../../../ui/kit'
import { useStageAccess } from '../../../ui/session'
import { ArtifactDiffDialog } from '../../diffs/artifact-diff-dialog'
import { Part } from '../../part'
import type { ArtifactActions } from '../actions'
import type { FileRow } from '../rows'
import { History } from './history'
import { OpenStage, ReviewAlert } from './open-stage'
import { APPROVAL_PHRASE, runWords } from './words'

/**
 * Stands for both the producer and the run of a version that no run has made.
 */
const BY_HAND = 'Uploaded by hand'

interface FileDetailsProps {
  row: FileRow
  stages: readonly Stage[]
  git: Loaded<StageGitState>
  actions: ArtifactActions
}

export function FileDetails({ row, stages, git, actions }: FileDetailsProps) {
  const { artifact, stage: stageNumber } = row
  const { id, currentVersion, updatedAt } = artifact
  // Loaded here once for two readers: the facts look up the current version in the list, and the
  // history shows the whole of it. The asOf text changes with the current version or the time of
  // the last update.
  const versions = useApi(
    'pipeline.getArtifactVersions',
    () => window.plovin!.pipeline.getArtifactVersions(id),
    [id],
    { asOf: `${currentVersion} ${updatedAt}` },
  )
  // The facts come from a hook because they load the run themselves, so this call has to stay
  // ahead of any conditional return.
  const facts = useFileFacts({ row, stages, git, versions })
  // The version whose changes are shown, compared with the one before it.
  const [comparedVersion, setComparedVersion] = useState<number | null>(null)

  // The link beside the history compares the current version, the buttons in the history any later
  // one. Both are offered from version 2 on, so the dialog's lower number is at least 1: choosing
  // version 3 compares 2 with 3. Null keeps the dialog closed.
  return (
    <>
      {row.status === 'needs_review' && <WhatWaits stageNumber={stageNumber} stages={stages} />}
      <OpenStage row={row} actions={actions} />
      <Part title="Details">
        <KVList items={facts.map(fact => ({ ...fact, mono: true }))} />
      </Part>
      <Part
        title="Version history"
        aside={
          currentVersion > 1 && (
            <Button variant="link" onClick={() => setComparedVersion(currentVersion)}>
              Changes v{currentVersion - 1} → v{currentVersion}
            </Button>
          )
        }
      >
        <VersionHistory row={row} versions={versions} onCompare={setComparedVersion} />
      </Part>
      {comparedVersion !== null && (
        <ArtifactDiffDialog
          artifact={artifact}
          from={comparedVersion - 1}
          to={comparedVersion}
          downloading={actions.busy === `diff:${id}`}
          onDownload={() => actions.downloadDiff(artifact, comparedVersion - 1, comparedVersion)}
          onClose={() => setComparedVersion(null)}
        />
      )}
    </>
  )
}

interface FileFactsOptions extends Omit<FileDetailsProps, 'actions'> {
  versions: Loaded<ArtifactVersion[]>
}

function useFileFacts({ row, stages, git, versions }: FileFactsOptions) {
  const { artifact, stage: stageNumber } = row
  const { currentVersion, approvedAt } = artifact
  const stage = stages.find(({ number }) => number === stageNumber)

  // Undefined while the versions load, when they couldn't be loaded, and when the list lacks the
  // current version.
  const current = versions.data?.find(({ version }) => version === currentVersion)
  // A version counts as uploaded by hand once it has been found without a run. One that isn't
  // known yet must not be labelled so.
  const isByHand = current !== undefined && current.producedByRunId === null
  // As soon as the list is there, its entry decides, even if it names no run. Until then the
  // artifact's own run id is used, so that the run can load without waiting for the versions.
  const runId = versions.data ? (current?.producedByRunId ?? null) : artifact.producedByRunId
  // With no run id, the hook gets that empty value in place of a function, so getRun isn't called
  // without an id.
  const run = useApi('pipeline.getRun', runId && (() => window.plovin!.pipeline.getRun(runId)), [runId])
  // The order matters: an upload by hand comes first, then a loaded run. The dots also cover the
  // loading of the versions, since these may still change which run is meant. The dash is left for
  // when both have ended without a run.
  const runText = () => {
    if (isByHand) return BY_HAND
    if (run.data) return runWords(run.data)
    return run.loading || versions.loading ? '…' : '—'
  }

  const facts = [
    { key: 'Stage', value: stageLabel(stageNumber, stage?.name ?? '') },
    { key: 'Produced by', value: isByHand ? BY_HAND : row.producedBy },
    { key: 'Branch', value: branchText(git) },
    {
      key: 'Version',
      value: `v${currentVersion} · ${formatBytes(artifact.sizeBytes ?? current?.sizeBytes)}`,
    },
    { key: 'Run', value: runText() },
  ]
  // The approval time alone isn't enough: an artifact can carry one while its row has another
  // status, and then no approval is listed.
  if (row.status === 'approved' && approvedAt) {
    facts.push({ key: 'Approved', value: formatDateTime(approvedAt) })
  }
  // Added after the optional approval, so that it stays the last fact either way.
  facts.push({ key: 'Updated', value: formatDateTime(artifact.updatedAt) })
  return facts
}

function branchText({ data, loading }: Loaded<StageGitState>) {
  if (data) return branchOf(data)
  return loading ? '…' : '—'
}

interface VersionHistoryProps {
  row: FileRow
  versions: Loaded<ArtifactVersion[]>
  /** Shows what a version has changed. */
  onCompare: (version: number) => void
}

/**
 * The error is reached when loading has ended without data.
 */
function VersionHistory({ row, versions, onCompare }: VersionHistoryProps) {
  if (versions.loading) return <Loading>Loading versions…</Loading>
  if (!versions.data) return <InlineAlert tone="danger">{versions.error}</InlineAlert>

  // The current version is found by its number, not by its place in the list. Version 1 gets no
  // compare action, as nothing comes before it.
  const { currentVersion } = row.artifact
  return (
    <History
      tone={ARTIFACT_STATUS[row.status].tone}
      items={versions.data.map(artifactVersion => {
        const { version, createdAt } = artifactVersion
        return {
          key: String(version),
          isCurrent: version === currentVersion,
          text: `v${version} · ${noteOf(artifactVersion)}`,
          createdAt,
          onCompare: version > 1 ? () => onCompare(version) : undefined,
        }
      })}
    />
  )
}

/**
 * An empty note counts as none. A pending version without a note reads "waiting for review" if a
 * run made it, and "uploaded by hand" if not.
 */
const noteOf = ({ note, producedByRunId, approval }: ArtifactVersion) =>
  note || (producedByRunId ? APPROVAL_PHRASE[approval] : 'uploaded by hand')

/** Says what can't go on until the file is approved. */
function WhatWaits({ stageNumber, stages }: { stageNumber: number; stages: readonly Stage[] }) {
  const { canApprove } = useStageAccess()
  // With a stage 4 after stage 3, the alert names stage 4 as the one held up. After the last stage
  // nothing is held up, so the text below names the stage itself and who has to approve it.
  const nextStage = stageAfter(stages, stageNumber)
  if (nextStage) {
    return (
      <ReviewAlert>{`Stage ${pad2(nextStage.number)} can’t start until this artifact is approved.`}</ReviewAlert>
    )
  }
  // An empty name falls back to the stage's number too, as does a stage that isn't in the list.
  const name = stages.find(({ number }) => number === stageNumber)?.name || `Stage ${pad2(stageNumber)}`
  return <ReviewAlert>{`${name} waits for ${canApprove ? 'your' : 'a builder’s'} approval.`}</ReviewAlert>
}
