/** Approves the phase under review, which merges it; or the stage, when every phase is merged. */
import { ExternalLink, GitMerge } from 'lucide-react'
import { useEffect, useEffectEvent, useId } from 'react'
import type { PhaseView, Stage06View } from '../../../../main/stages/build/phases/records'
import { useRemembered } from '../../../ui/data'
import { counted, OS, pad2 } from '../../../ui/format'
import { ButtonLink, Switch } from '../../../ui/kit'
import { ApprovalDialog, useStageAgent } from '../../common'
import { ChecksLine } from '../report/checks-line'
import type { LoadedStage06 } from '../use-stage06'
import { countDone, phaseTitle } from '../words'
import styles from './approval.module.css'

interface ApprovePhaseDialogProps {
  handle: LoadedStage06
  phase: PhaseView
  onClose: () => void
}

/** Some accounts may never see them. */
const UNREAD =
  'Check again, or turn off “Require green checks” in Settings → Repository providers to merge without them.'

export function ApprovePhaseDialog({ handle, phase, onClose }: ApprovePhaseDialogProps) {
  const { state } = handle
  // As the user last chose it in any project.
  const [chosen, choose] = useRemembered('plovin:stage06-continue-next')
  const continueNext = chosen !== 'false'
  const merged = phase.status === 'merged'
  const last = state.phases.every(other => other.id === phase.id || other.status === 'merged')
  const next = state.phases.find(({ number, status }) => number > phase.number && status !== 'merged')
  const { checks } = phase
  const isHeld = checks?.unread || /pending|failure/.test(checks?.state ?? '')
  const held = !merged && state.settings.requireGreenChecks && isHeld

  const refresh = useEffectEvent(() => {
    if (phase.pullRequest && !merged) void handle.refreshChecks()
  })
  useEffect(() => refresh(), [])

  return (
    <ApprovalDialog
      handle={handle}
      title={
        merged ? `Approve stage ${pad2(state.stage.number)}` : `Approve Phase ${phase.number} · ${phase.name}`
      }
      subtitle={subtitleOf(state, phase, last)}
      labels={
        merged
          ? ['Approve stage', 'Approving…']
          : [last ? 'Merge and approve the stage' : 'Merge and approve', 'Merging…']
      }
      icon={GitMerge}
      held={held}
      reason={held && checks?.unread ? UNREAD : undefined}
      approve={(note, mark) => handle.approvePhase({ phase: phase.number, note, continueNext }, mark)}
      placeholder={merged ? 'Goes with the approval' : 'Goes into the merge commit and the approval'}
      onClose={onClose}
    >
      {!merged && <Built handle={handle} phase={phase} />}
      {!merged && phase.exitCriteria.length > 0 && (
        <section>
          <h3 className={styles.heading}>Exit criteria to check</h3>
          <ul className={styles.criteria}>
            {phase.exitCriteria.map(text => (
              <li key={text}>{text}</li>
            ))}
          </ul>
        </section>
      )}
      {!merged && next && <ContinueNext next={next} on={continueNext} onChange={on => choose(String(on))} />}
    </ApprovalDialog>
  )
}

function subtitleOf({ base }: Stage06View, phase: PhaseView, last: boolean): string {
  const { status, pullRequest, branch } = phase
  if (status === 'merged') return 'Every phase is merged. Approving the stage unlocks the next one.'
  if (pullRequest) {
    return `Merges PR #${pullRequest.number} into ${base}${last ? ' and approves the stage' : ''}.`
  }
  const merge = `Merges ${branch ?? 'the phase branch'} into ${base} on ${OS.thisDevice} and pushes it`
  return `${merge}${last ? ', then approves the stage' : ''}.`
}

/** What the phase has come to. */
function Built({ handle, phase }: { handle: LoadedStage06; phase: PhaseView }) {
  const { tasks, commits, pullRequest } = phase
  const skipped = tasks.filter(({ status }) => status === 'canceled').length
  const facts = [
    `${counted(countDone(tasks), 'task')} done`,
    skipped > 0 && `${skipped} skipped`,
    counted(commits.length, 'commit'),
  ]
  return (
    <section>
      <div className={styles.line}>
        <strong className={styles.heading}>{facts.filter(Boolean).join(' · ')}</strong>
        {pullRequest && (
          <ButtonLink variant="link" iconRight={ExternalLink} href={pullRequest.url}>
            PR #{pullRequest.number}
          </ButtonLink>
        )}
      </div>
      <ChecksLine handle={handle} phase={phase} />
    </section>
  )
}

interface ContinueNextProps {
  next: PhaseView
  on: boolean
  onChange: (on: boolean) => void
}

function ContinueNext({ next, on, onChange }: ContinueNextProps) {
  const { product } = useStageAgent()
  const id = useId()
  const label = `Start ${phaseTitle(next)} right after the merge`
  return (
    <section className={styles.choice}>
      <div>
        <h3 className={styles.heading}>{label}</h3>
        <p id={id} className={styles.text}>
          {on
            ? `${product} writes its VASK tasks and starts building as soon as the merge is done.`
            : `The pipeline waits after the merge; start ${phaseTitle(next)} yourself when you’re ready.`}
        </p>
      </div>
      <Switch checked={on} onChange={onChange} label={label} aria-describedby={id} />
    </section>
  )
}
