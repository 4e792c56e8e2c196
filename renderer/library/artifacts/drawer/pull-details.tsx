/** What is known of the pull request of a build phase. */
import type { Stage } from '../../../../main/session/records'
import { ARTIFACT_STATUS } from '../../../projects/pipeline/artifacts/rows'
import { capitalized, counted, formatCount, formatDateTime, pad2, stageLabel } from '../../../ui/format'
import { KVList } from '../../../ui/kit'
import { Part } from '../../part'
import type { ArtifactActions } from '../actions'
import type { PullRow } from '../rows'
import type { BuildRun } from '../sources'
import styles from './drawer.module.css'
import { History } from './history'
import { OpenStage, ReviewAlert } from './open-stage'
import { runWords } from './words'

interface PullDetailsProps {
  row: PullRow
  stages: readonly Stage[]
  /** The build’s newest. */
  run: BuildRun | null
  actions: ArtifactActions
}

export function PullDetails({ row, stages, run, actions }: PullDetailsProps) {
  const { phase, stage: number } = row
  const { commits, tasks, branch } = phase
  const sum = (what: 'additions' | 'deletions') => commits.reduce((total, commit) => total + commit[what], 0)
  const isEarlier = 'iteration' in phase
  const files = new Set(tasks.flatMap(task => task.files)).size
  const lines = `+${formatCount(sum('additions'))} −${formatCount(sum('deletions'))}`
  const details = [
    { key: 'Stage', value: stageLabel(number, stages.find(each => each.number === number)?.name ?? '') },
    { key: 'Produced by', value: row.producedBy },
    { key: 'Branch', value: branch ?? '—' },
    { key: 'Changes', value: isEarlier ? counted(files, 'file') : `${lines} · ${counted(files, 'file')}` },
    { key: 'Run', value: run && !isEarlier ? runWords(run) : '—' },
    { key: 'Updated', value: formatDateTime(row.updatedAt) },
  ]
  const newestFirst = commits.toSorted((a, b) => Date.parse(b.at) - Date.parse(a.at))
  return (
    <>
      {row.status === 'needs_review' && <ReviewAlert>{waiting(row)}</ReviewAlert>}
      <OpenStage row={row} actions={actions} />
      <Part title="Details">
        <KVList items={details.map(detail => ({ ...detail, mono: true }))} />
      </Part>
      {!isEarlier && (
        <Part title="Commits">
          {newestFirst.length > 0 ? (
            <History
              tone={ARTIFACT_STATUS[row.status].tone}
              items={newestFirst.map(({ sha, subject, at, url }, index) => ({
                key: sha,
                current: index === 0,
                text: `${sha.slice(0, 7)} · ${subject}`,
                at,
                url,
              }))}
            />
          ) : (
            <p className={styles.none}>No commits yet.</p>
          )}
        </Part>
      )}
    </>
  )
}

function waiting({ phase, nextPhase, stage }: PullRow) {
  const what = nextPhase
    ? `Phase ${nextPhase.number} can’t start until this pull request is approved.`
    : `Stage ${pad2(stage)} finishes when this pull request is approved.`
  const checks = phase.checks?.summary
  return checks ? `${what} ${capitalized(checks)}.` : what
}
