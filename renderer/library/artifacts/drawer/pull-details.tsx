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
  /** The build’s newest run. */
  run: BuildRun | null
  actions: ArtifactActions
}

export function PullDetails({ row, stages, run, actions }: PullDetailsProps) {
  const { phase, stage: stageNumber } = row
  const { commits, tasks, branch } = phase
  // A phase of an earlier iteration. Its commits aren't loaded.
  const isEarlier = 'iteration' in phase

  const stage = stages.find(({ number }) => number === stageNumber)
  // Counts the files named by the phase's tasks, not by its commits, and each path once: tasks
  // with a.ts, b.ts and b.ts, c.ts make 3 files.
  const files = counted(new Set(tasks.flatMap(task => task.files)).size, 'file')
  // Summed commit by commit, so a line that one commit adds and a later one removes counts on both
  // sides. Commits of +10 −2 and +5 −5 give +15 −7.
  const additions = commits.reduce((total, commit) => total + commit.additions, 0)
  const deletions = commits.reduce((total, commit) => total + commit.deletions, 0)
  const changes = `+${formatCount(additions)} −${formatCount(deletions)} · ${files}`
  // For an earlier iteration the sums would be made without its commits, so its changes name the
  // files alone. Its run is a dash, because the run passed in is the build's newest and not the
  // one that made this phase.
  const facts = [
    { key: 'Stage', value: stageLabel(stageNumber, stage?.name ?? '') },
    { key: 'Produced by', value: row.producedBy },
    { key: 'Branch', value: branch ?? '—' },
    { key: 'Changes', value: isEarlier ? files : changes },
    { key: 'Run', value: run && !isEarlier ? runWords(run) : '—' },
    { key: 'Updated', value: formatDateTime(row.updatedAt) },
  ]
  // Sorts a copy, which leaves the row's own commits as they were. The order makes the first
  // commit the current one, and lets the history drop the oldest when there are too many.
  const newestFirst = commits.toSorted((a, b) => Date.parse(b.at) - Date.parse(a.at))

  return (
    <>
      {row.status === 'needs_review' && <ReviewAlert>{waitingText(row)}</ReviewAlert>}
      <OpenStage row={row} actions={actions} />
      <Part title="Details">
        <KVList items={facts.map(fact => ({ ...fact, mono: true }))} />
      </Part>
      {!isEarlier && (
        <Part title="Commits">
          {newestFirst.length > 0 ? (
            <History
              tone={ARTIFACT_STATUS[row.status].tone}
              items={newestFirst.map(({ sha, subject, at, url }, index) => ({
                key: sha,
                isCurrent: index === 0,
                text: `${sha.slice(0, 7)} · ${subject}`,
                createdAt: at,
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

/**
 * Names what the approval holds up: the next phase if there is one, else the end of the whole
 * stage.
 */
function waitingText({ phase, nextPhase, stage }: PullRow) {
  const waitingWork = nextPhase
    ? `Phase ${nextPhase.number} can’t start until this pull request is approved.`
    : `Stage ${pad2(stage)} finishes when this pull request is approved.`
  // The summary becomes a sentence of its own and gets its full stop here, so it should come
  // without one. A phase without checks, or with an empty summary, adds nothing.
  const checks = phase.checks?.summary
  return checks ? `${waitingWork} ${capitalized(checks)}.` : waitingWork
}
