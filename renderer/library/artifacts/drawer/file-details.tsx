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

const BY_HAND = 'Uploaded by hand'

interface FileDetailsProps {
  row: FileRow
  stages: readonly Stage[]
  git: Loaded<StageGitState>
  actions: ArtifactActions
}

export function FileDetails({ row, stages, git, actions }: FileDetailsProps) {
  const { artifact, stage: number } = row
  const { id, currentVersion, updatedAt, approvedAt } = artifact
  const versions = useApi(
    'pipeline.getArtifactVersions',
    () => window.plovin!.pipeline.getArtifactVersions(id),
    [id],
    { asOf: `${currentVersion} ${updatedAt}` },
  )
  const current = versions.data?.find(({ version }) => version === currentVersion)
  const byHand = current !== undefined && current.producedByRunId === null
  const runId = versions.data ? (current?.producedByRunId ?? null) : artifact.producedByRunId
  const run = useApi('pipeline.getRun', runId && (() => window.plovin!.pipeline.getRun(runId)), [runId])
  const [compared, setCompared] = useState<number | null>(null)
  const compare = (version: number) => () => setCompared(version)
  const stage = stages.find(each => each.number === number)

  const runValue = () => {
    if (byHand) return BY_HAND
    if (run.data) return runWords(run.data)
    return run.loading || versions.loading ? '…' : '—'
  }
  const details = [
    { key: 'Stage', value: stageLabel(number, stage?.name ?? '') },
    { key: 'Produced by', value: byHand ? BY_HAND : row.producedBy },
    { key: 'Branch', value: git.data ? branchOf(git.data) : git.loading ? '…' : '—' },
    {
      key: 'Version',
      value: `v${currentVersion} · ${formatBytes(artifact.sizeBytes ?? current?.sizeBytes)}`,
    },
    { key: 'Run', value: runValue() },
    ...(row.status === 'approved' && approvedAt
      ? [{ key: 'Approved', value: formatDateTime(approvedAt) }]
      : []),
    { key: 'Updated', value: formatDateTime(updatedAt) },
  ]

  return (
    <>
      {row.status === 'needs_review' && <WhatWaits number={number} stages={stages} />}
      <OpenStage row={row} actions={actions} />
      <Part title="Details">
        <KVList items={details.map(detail => ({ ...detail, mono: true }))} />
      </Part>
      <Part
        title="Version history"
        aside={
          currentVersion > 1 && (
            <Button variant="link" onClick={compare(currentVersion)}>
              Changes v{currentVersion - 1} → v{currentVersion}
            </Button>
          )
        }
      >
        {versions.data ? (
          <History
            tone={ARTIFACT_STATUS[row.status].tone}
            items={versions.data.map(each => ({
              key: String(each.version),
              current: each.version === currentVersion,
              text: `v${each.version} · ${noteOf(each)}`,
              at: each.createdAt,
              onCompare: each.version > 1 ? compare(each.version) : undefined,
            }))}
          />
        ) : versions.loading ? (
          <Loading>Loading versions…</Loading>
        ) : (
          <InlineAlert tone="danger">{versions.error}</InlineAlert>
        )}
      </Part>
      {compared !== null && (
        <ArtifactDiffDialog
          artifact={artifact}
          from={compared - 1}
          to={compared}
          downloading={actions.busy === `diff:${id}`}
          onDownload={() => actions.downloadDiff(artifact, compared - 1, compared)}
          onClose={() => setCompared(null)}
        />
      )}
    </>
  )
}

const noteOf = ({ note, producedByRunId, approval }: ArtifactVersion) =>
  note || (producedByRunId ? APPROVAL_PHRASE[approval] : 'uploaded by hand')

function WhatWaits({ number, stages }: { number: number; stages: readonly Stage[] }) {
  const { canApprove } = useStageAccess()
  const next = stageAfter(stages, number)
  if (next) {
    return (
      <ReviewAlert>{`Stage ${pad2(next.number)} can’t start until this artifact is approved.`}</ReviewAlert>
    )
  }
  const name = stages.find(stage => stage.number === number)?.name || `Stage ${pad2(number)}`
  return <ReviewAlert>{`${name} waits for ${canApprove ? 'your' : 'a builder’s'} approval.`}</ReviewAlert>
}
