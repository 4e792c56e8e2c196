/** Approves the phase under review, which merges it; or the stage, when every phase is merged. */
import { ExternalLink, GitMerge } from 'lucide-react'
import { useEffect, useEffectEvent, useId } from 'react'
import { someOf } from '../../../../common/texts'
import type { PhaseView, Stage06View } from '../../../../main/stages/build/phases/records'
import { useRemembered } from '../../../ui/data'
import { counted, OS, pad2 } from '../../../ui/format'
import { ButtonLink, Switch } from '../../../ui/kit'
import { ApprovalDialog, useStageAgent, useStageGit } from '../../common'
import { ChecksLine } from '../report/checks-line'
import type { LoadedStage06 } from '../use-stage06'
import { countDone, phaseTitle } from '../words'
import styles from './approval.module.css'
import { TakeFiles, useUsersFiles } from './take-files'

/**
 * The dialog's own state stays small: `handle` carries the stage and the calls that change it, and
 * `phase` alone decides between merging and approving the stage.
 */
interface ApprovePhaseDialogProps {
  handle: LoadedStage06
  phase: PhaseView
  onClose: () => void
}

/** The way on when GitHub doesn’t let the user’s account read the checks. */
const CHECKS_UNREAD =
  'Check again, or turn off “Require green checks” in Settings → Repository providers to merge without them.'

/**
 * Works in two modes. For a phase that isn't merged it sums up the work, offers the user's own
 * files, lists the exit criteria and merges on approval. For a merged phase all of that falls
 * away, and only the stage's approval is left. Both modes send the same `handle.approvePhase`
 * request; texts and conditions here merely follow `isMerged`.
 */
export function ApprovePhaseDialog({ handle, phase, onClose }: ApprovePhaseDialogProps) {
  const { state } = handle
  // While this hasn't been read yet, the subtitle counts on a remote, because only a set
  // `isOnlyHere` takes the words about pushing away.
  const { state: git } = useStageGit(state.projectId, state.stage.number)
  // The last choice is remembered, and holds for all projects.
  const [continueChoice, setContinueChoice] = useRemembered('plovin:stage06-continue-next')
  // Only a stored "false" means no. With nothing stored yet the switch is on, so the next phase
  // starts by itself unless the user has once declined.
  const continueNext = continueChoice !== 'false'
  const isMerged = phase.status === 'merged'
  // The phase itself is left out of the test, as it is merged only by this approval. With phases 1
  // and 3 merged and 2 under review, 2 is the last one, whatever its number.
  const isLast = state.phases.every(other => other.id === phase.id || other.status === 'merged')
  // Looks only at higher numbers and takes the first match in the list's order. Undefined when
  // nothing unmerged comes later, and then the switch for going on isn't shown.
  const nextPhase = state.phases.find(({ number, status }) => number > phase.number && status !== 'merged')

  // Null as long as no checks are known for the phase.
  const { checks } = phase
  // Checks that couldn't be read count as not green. Missing checks don't: the state becomes an
  // empty text, which matches neither word, so a phase without checks can be merged even when
  // green ones are required.
  const lacksGreenChecks = checks?.unread || /pending|failure/.test(checks?.state ?? '')
  // Holds the button back only where the project's settings ask for green checks. A merged phase
  // is exempt, since its checks no longer decide anything.
  const isHeldUp = !isMerged && state.settings.requireGreenChecks && lacksGreenChecks

  // Called for a merged phase too, because a hook must run on each render. The results are ignored
  // then.
  const usersFiles = useUsersFiles(state.projectId)
  /** Once they are added, the phase has to be checked and looked at once more. */
  const hasFilesToAdd = !isMerged && usersFiles.ticked.length > 0

  // An effect event sees the current `phase` and `handle` without making them dependencies. As
  // dependencies they would ask for the checks again whenever the view changes, which a refresh
  // itself can bring about.
  const refreshOnOpen = useEffectEvent(() => {
    if (phase.pullRequest && !isMerged) void handle.refreshChecks()
  })
  // The empty list ties this to the opening of the dialog.
  useEffect(() => refreshOnOpen(), [])

  // The first label is for the button at rest, the second for the time the request runs.
  function buttonLabels(): [action: string, doing: string] {
    if (isMerged) return ['Approve stage', 'Approving…']
    return [isLast ? 'Merge and approve the stage' : 'Merge and approve', 'Merging…']
  }

  return (
    <ApprovalDialog
      handle={handle}
      title={
        isMerged
          ? `Approve stage ${pad2(state.stage.number)}`
          : `Approve Phase ${phase.number} · ${phase.name}`
      }
      subtitle={subtitleOf(state, phase, { isLast, hasRemote: !git?.isOnlyHere })}
      labels={buttonLabels()}
      icon={GitMerge}
      disabled={isHeldUp || hasFilesToAdd || (!isMerged && usersFiles.isLoading)}
      disabledReason={isHeldUp && checks?.unread ? CHECKS_UNREAD : undefined}
      approve={(note, mark) => handle.approvePhase({ phase: phase.number, note, continueNext }, mark)}
      leaveOut={handle.leaveOutFiles}
      placeholder={isMerged ? 'Goes with the approval' : 'Goes into the merge commit and the approval'}
      onClose={onClose}
    >
      {!isMerged && <PhaseSummary handle={handle} phase={phase} />}
      {!isMerged && (
        <TakeFiles handle={handle} usersFiles={usersFiles} label="Add to this phase">
          {usersFiles.agentsFiles.length
            ? `The product seems to need ${someOf(usersFiles.agentsFiles)}: an agent has worked on it, or the code names it. Files without a tick stay in your folder.`
            : 'They stay in your folder, and nobody else gets them. Tick those that the product needs: the agent may have built on them.'}
        </TakeFiles>
      )}
      {!isMerged && phase.exitCriteria.length > 0 && (
        <section>
          <h3 className={styles.heading}>Exit criteria to check</h3>
          <ul className={styles.criteria}>
            {phase.exitCriteria.map(text => (
              <li key={text}>{text}</li>
            ))}
          </ul>
        </section>
      )}
      {!isMerged && nextPhase && (
        <ContinueNext
          nextPhase={nextPhase}
          on={continueNext}
          onChange={on => setContinueChoice(String(on))}
        />
      )}
    </ApprovalDialog>
  )
}

/**
 * Goes from the most settled case to the least: merged, then with a pull request, then a merge on
 * this device. The order matters, as a merged phase can still have its pull request.
 */
function subtitleOf(
  { base }: Stage06View,
  phase: PhaseView,
  { isLast, hasRemote }: { isLast: boolean; hasRemote: boolean },
): string {
  const { status, pullRequest, branch } = phase
  if (status === 'merged') return 'Every phase is merged. Approving the stage unlocks the next one.'
  if (pullRequest) {
    return `Merges PR #${pullRequest.number} into ${base}${isLast ? ' and approves the stage' : ''}.`
  }
  // With a remote and for the last phase the parts add up to "Merges … into main on …, and pushes
  // it, then approves the stage", each part added on its own condition.
  const merge = `Merges ${branch ?? 'the phase branch'} into ${base} on ${OS.thisDevice}`
  return `${merge}${hasRemote ? ' and pushes it' : ''}${isLast ? ', then approves the stage' : ''}.`
}

/** How much was done in the phase, and whether its checks are green. */
function PhaseSummary({ handle, phase }: { handle: LoadedStage06; phase: PhaseView }) {
  const { tasks, commits, pullRequest } = phase
  // A skipped task has the status `canceled`; it is named apart so that the number of done tasks
  // isn't taken for the whole.
  const skipped = tasks.filter(({ status }) => status === 'canceled').length
  // With nothing skipped the middle entry is `false`, and the filter below drops it, so that no
  // empty place is left between the dots.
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
  nextPhase: PhaseView
  on: boolean
  onChange: (on: boolean) => void
}

/**
 * Shows the choice and what follows from it. The text changes with the switch and describes it to
 * screen readers through the shared `id`.
 */
function ContinueNext({ nextPhase, on, onChange }: ContinueNextProps) {
  const { product } = useStageAgent()
  const id = useId()
  const label = `Start ${phaseTitle(nextPhase)} right after the merge`
  return (
    <section className={styles.choice}>
      <div>
        <h3 className={styles.heading}>{label}</h3>
        <p id={id} className={styles.text}>
          {on
            ? `${product} writes its VASK tasks and starts building as soon as the merge is done.`
            : `The pipeline waits after the merge; start ${phaseTitle(nextPhase)} yourself when you’re ready.`}
        </p>
      </div>
      <Switch checked={on} onChange={onChange} label={label} aria-describedby={id} />
    </section>
  )
}
